import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { useKnownChapters } from './use-known-chapters'

vi.mock('@renderer/design/confirm', () => ({ useConfirm: () => async () => true }))

const TOLD = ['茶', '雨', '信', '狗', '船', '灯', '药', '钟', '火', '雪'].map((thing) =>
  ['她把', '谁也没想到', '后来所有人都说', '天亮以前他才明白']
    .map((begin) => `${begin}${thing}在那一夜的去处`)
    .join('，'),
)

test('an import that replaces episodes by number names the storyboards that lose their text', async () => {
  const library = libraryOf(8)
  const book = library.workspaces.p1!
  const { store } = await startStore({
    ...library,
    projects: library.projects.map((project) => ({ ...project, projectKind: 'short-drama' as const })),
    workspaces: {
      p1: {
        ...book,
        chapters: book.chapters.map((chapter, at) => ({
          ...chapter,
          title: `第${at + 1}集：导入正文`,
          content: `<p>${TOLD[at]}</p>`,
        })),
        chapterParallelDocuments: [1, 2, 4].map((number) =>
          aParallelDocument({ id: `d${number}`, chapterId: `p1-c${number}` }),
        ),
      },
    },
  })
  expect(store.chapters).toHaveLength(8)
  const { lookFor, overwriteNote, isRevision } = useKnownChapters()
  // The first is as it was, the fourth tells what the third did, and the others are new.
  const texts = [
    TOLD[0],
    '新的第二集，说的是完全不同的一件事',
    '新的第三集，也是从来没有写过的事情',
    TOLD[2],
    ...'五六七',
  ].map((text, at) => ({ id: `n${at}`, volumeId: '', title: `第${at + 1}集`, content: text! }))
  await lookFor({ chapters: texts, outlineVolumes: [] } as never)
  expect(isRevision.value).toBe(false)
  expect(overwriteNote.value).toContain('“第2集：导入正文”、“第4集：导入正文”已有分镜')
})
