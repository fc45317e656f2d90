import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { mergeRegistryEntries, splitRegistryEntry, withNameIndex } from '@shared/decomposition/registry-edits'
import { AssetRegistrySchema } from '@shared/decomposition/schemas'
import { expect, test } from 'vitest'
import { forgetNameList, keepNameList, withKeptEdits } from './kept-name-lists'

const entryOf = (name: string) => ({
  ...{ id: name, name, aliases: [], firstChapterOrder: 1, chunkCount: 2 },
  mentions: [1, 2].map((chapterOrder) => ({ id: `${name}-${chapterOrder}`, chapterId: 'c', chapterOrder })),
})

/** As the host answers it: new objects each time. */
const savedList = (version = 3) =>
  withNameIndex(
    AssetRegistrySchema.parse({
      ...{ version, updatedAt: '', editedByUser: false, nameIndex: {} },
      characters: ['林晚', '老张', '张船夫', '示例路人'].map(entryOf),
      scenes: [entryOf('渡口')],
      props: [entryOf('铜镜'), entryOf('提灯')],
    }),
  )

test('an edited name list is there again after a reload, until the job has a new one or is gone', async () => {
  const { store } = await startStore(libraryOf(1, 1))
  const saved = savedList()
  const [lamp, ...props] = saved.props.toReversed()
  const edited = withNameIndex({
    ...saved,
    characters: mergeRegistryEntries(saved.characters, ['老张', '张船夫']),
    props: [...props, ...splitRegistryEntry('props', { ...lamp!, ignored: true }, () => [])],
  })
  keepNameList('p1', 'job', saved, edited)
  keepNameList('p2', 'other', saved, saved)

  expect(withKeptEdits('job', savedList())).toEqual(edited)
  expect(withKeptEdits('job', savedList(4))).toEqual(savedList(4))
  const stored = JSON.stringify(localStorage)
  expect(['老张', '示例路人'].map((name) => stored.includes(`${name}-1`))).toEqual([true, false])
  forgetNameList('other')
  expect(withKeptEdits('job', savedList())).toEqual(edited)
  store.$patch({ projects: [] })
  expect(withKeptEdits('job', savedList())).toEqual(saved)
})
