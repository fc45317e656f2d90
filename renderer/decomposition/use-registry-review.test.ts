import { withNameIndex } from '@shared/decomposition/registry-edits'
import { AssetRegistrySchema } from '@shared/decomposition/schemas'
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { useRegistryReview } from './use-registry-review'

test('two who were merged by mistake, and one who was split, are there again', () => {
  const people = ['林晚', '王强'].map((name) => ({
    ...{ id: name, name, aliases: [], firstChapterOrder: 1, chunkCount: 2 },
    mentions: [1, 2].map((chapterOrder) => ({ id: `${name}-${chapterOrder}`, chapterId: 'c', chapterOrder })),
  }))
  const list = AssetRegistrySchema.parse({
    ...{ version: 1, updatedAt: '', editedByUser: false, nameIndex: {} },
    ...{ characters: people, scenes: [], props: [] },
  })
  const registry = shallowRef(withNameIndex(list))
  const saved = registry.value
  const { rows, select, merge, split, undo, canUndo } = useRegistryReview(registry)
  for (const { id } of people) select(id, true)
  merge()
  split(rows.value[0]!)
  expect(rows.value).toHaveLength(4)
  undo()
  expect(rows.value.map(({ entry }) => entry.aliases)).toEqual([['王强']])
  undo()
  expect([registry.value, canUndo.value]).toEqual([saved, false])
})
