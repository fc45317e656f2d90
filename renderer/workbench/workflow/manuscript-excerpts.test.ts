import { noteWritingLines } from '@renderer/ai/context/rooms'
import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { afterEach, expect, test } from 'vitest'
import { readManuscriptExcerpts, withoutUntold } from './manuscript-excerpts'

afterEach(() => noteWritingLines([]))

test('an imported manuscript is told by its text around the author, within the window, and nothing is made up of the rest', async () => {
  const chapters = Array.from({ length: 120 }, (_, index) =>
    aChapter({
      id: `c${index + 1}`,
      title: `第${index + 1}章：旧稿${index + 1}`,
      summary: index === 59 ? '作者写的剧情' : '从《旧稿.txt》导入，约 3,000 字。',
      content: `<p>开头${index + 1}${'雨'.repeat(3000)}结尾${index + 1}</p>`,
    }),
  )
  const { store } = await startStore(aPayload({ chapters, outlineItems: [] }, { projects: [aProject()] }))
  const read = () => readManuscriptExcerpts(store, store.selectedProjectId, 60)
  const { texts } = await read()
  const around = [54, 55, 56, 57, 58, 59, 61, 62, 63, 64, 65, 66, 67]
  expect([...texts.keys()].sort()).toEqual(around.map((number) => `c${number}`))
  expect(texts.get('c61')?.text).toBe(`开头61${'雨'.repeat(3000)}结尾61`)

  noteWritingLines([{ value: 'm', label: '', writing: { protocol: 'chat-completions', contextWindow: 32_000 } }])
  const small = await read()
  expect([...small.texts.keys()]).toEqual(['c61'])
  const offered = (title: string) => ({
    title,
    outlineTitle: title,
    volumeTitle: '',
    conflict: '',
    wordTarget: '',
    summary: '编',
  })
  const list = ['第61章：旧稿61', '第3章', '第4章：旧稿4', '第121章：新章'].map(offered)
  const opening = { chapters: list, outlineItems: list } as unknown as Parameters<typeof withoutUntold>[0]
  const kept = withoutUntold(opening, store.chapters, small)
  expect(kept.chapters.map(({ title }) => title)).toEqual(['第61章：旧稿61', '第121章：新章'])
  expect(kept.outlineItems).toEqual(kept.chapters)
})
