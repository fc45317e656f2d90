import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { aChapter, aCharacter, aParallelDocument } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import { useKnownChapters } from './use-known-chapters'

vi.mock('@renderer/design/confirm', () => ({ useConfirm: () => async () => true }))

const TOLD = ['茶', '雨', '信', '狗', '船', '灯', '药', '钟', '火', '雪'].map((thing) =>
  ['她把', '谁也没想到', '后来所有人都说', '天亮以前他才明白']
    .map((begin) => `${begin}${thing}在那一夜的去处`)
    .join('，'),
)

test('an import says which storyboards and other episodes lose their text, and who may only bear another name', async () => {
  const library = libraryOf(8)
  const book = library.workspaces.p1!
  const { store } = await startStore({
    ...library,
    projects: library.projects.map((project) => ({ ...project, projectKind: 'short-drama' as const })),
    workspaces: {
      p1: {
        ...book,
        characters: ['沈念', '管家'].map((name) => aCharacter({ id: name, name })),
        chapters: book.chapters.map((chapter, at) => ({
          ...chapter,
          title: `第${at + 1}集：${at === 5 ? '旧伞' : '导入正文'}`,
          content: `<p>${TOLD[at]}，沈念说。</p><p>管家走了。</p>`,
        })),
        chapterParallelDocuments: [1, 2, 4].map((number) =>
          aParallelDocument({ id: `d${number}`, chapterId: `p1-c${number}` }),
        ),
      },
    },
  })
  expect(store.chapters).toHaveLength(8)
  const { lookFor, overwriteNote, isRevision } = useKnownChapters()
  const lookInto = (texts: readonly string[]) => {
    const chapters = texts.map((content, at) =>
      aChapter({ id: `n${at}`, title: at === 5 ? '第6集：夜渡' : `第${at + 1}集`, content }),
    )
    const project = { title: '', genre: '', projectKind: 'short-drama', novelLength: 'long' } as const
    return lookFor({ project, outlineVolumes: [], chapterVersions: [], chapters })
  }
  // The first is as it was, the fourth tells what the third did, and the others are new.
  const others = ['新的第二集，说的是完全不同的一件事', '新的第三集，也是从来没有写过的事情']
  await lookInto([TOLD[0]!, ...others, TOLD[2]!, '五', '六', '七'])
  expect(isRevision.value).toBe(false)
  expect(overwriteNote.value).toContain('“第2集：导入正文”、“第4集：导入正文”已有分镜')
  expect(overwriteNote.value).toContain('“第6集：旧伞”会换成“第6集：夜渡”')

  await lookInto(TOLD.slice(0, 8).map((text) => `${text}，苏荷说。\n管家走了。`))
  expect(overwriteNote.value).toContain('文件里不再有“沈念”：')
  expect(overwriteNote.value).not.toContain('会换成“')
})
