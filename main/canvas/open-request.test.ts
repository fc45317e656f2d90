import { listOutdated } from '@main/workspace/outdated'
import { openSeededWorkspace } from '@main/workspace/testing'
import { vqCanvasOpenRequestSchema } from '@shared/canvas/requests'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { buildCanvasOpenRequest } from './open-request'

it('keeps to the de-AI version of an episode that only got another title, under that title', async () => {
  const [content, humanizedContent] = ['初稿', '定稿'].map((text) => `<p>第3集：夜渡</p><p>${text}</p>`)
  const { store } = await openSeededWorkspace(aPayload({ chapters: [aChapter({ content, humanizedContent })] }))
  const db = await store.ensureWorkspaceDb()
  await store.writeChapter('p1', 'c1', { content: '<p>第3集：归来</p><p>初稿</p>' })
  const library = { db, snapshot: undefined, getManagedAssets: () => [] }
  expect(buildCanvasOpenRequest({ projectId: 'p1', chapterId: 'c1' }, library).scriptSnapshot?.text).toBe(
    '<p>第3集：归来</p><p>定稿</p>',
  )
})

it('hands the canvas the newest text of the author, and a de-AI version only of that', async () => {
  const { store } = await openSeededWorkspace(
    aPayload({ chapters: [aChapter({ content: '<p>初稿</p>', humanizedContent: '<p>定稿</p>' })] }),
  )
  const db = await store.ensureWorkspaceDb()
  const handed = () => {
    const library = { db, snapshot: undefined, getManagedAssets: () => [] }
    return buildCanvasOpenRequest({ projectId: 'p1', chapterId: 'c1' }, library).scriptSnapshot?.text
  }
  const texts = []
  const outdated = []
  for (const fields of [
    { content: '<p>初稿，改了一句</p>' },
    { content: '<p>初稿，又改了一句</p>' },
    { content: '<p><strong>初稿</strong></p>' },
    { content: '<p>初，稿。</p>' },
    { content: '<p>二稿</p>' },
    { humanizedContent: '<p>二稿的定稿</p>' },
  ]) {
    await store.writeChapter('p1', 'c1', fields)
    texts.push(handed())
    outdated.push(listOutdated(db, 'p1').humanized.length)
  }
  expect(texts).toEqual([
    '<p>初稿，改了一句</p>',
    '<p>初稿，又改了一句</p>',
    '<p>定稿</p>',
    '<p>定稿</p>',
    '<p>二稿</p>',
    '<p>二稿的定稿</p>',
  ])
  expect(outdated).toEqual([1, 1, 0, 0, 1, 0])
})

it('tells the canvas of the chapter as it is stored, in its de-AI version where there is one', async () => {
  const chapters = [
    aChapter({ id: 'c1', title: '重逢', content: '<p>初稿</p>' }),
    aChapter({ id: 'c2', content: '<p>初稿</p>', humanizedContent: '<p>定稿</p>' }),
  ]
  const { store } = await openSeededWorkspace(aPayload({ chapters }))
  const db = await store.ensureWorkspaceDb()
  const build = (chapterId: string, mode?: string) => {
    const library = { db, snapshot: store.getLatestWorkspaceSnapshot(), getManagedAssets: () => [] }
    return vqCanvasOpenRequestSchema.parse(buildCanvasOpenRequest({ projectId: ' p1 ', chapterId, mode }, library))
  }

  expect(build('c1')).toMatchObject({
    scope: { projectId: 'p1', chapterId: 'c1' },
    projectTitle: '雾港来信',
    chapterTitle: '重逢',
    scriptSnapshot: { text: '<p>初稿</p>' },
    mode: 'editable',
    permissions: ['read', 'edit', 'generate', 'import-asset'],
  })
  expect(build('c2', 'readonly')).toMatchObject({
    scriptSnapshot: { text: '<p>定稿</p>' },
    permissions: ['read'],
  })
  const unknown = build('c9')
  expect([unknown.chapterTitle, unknown.scriptSnapshot]).toEqual(['c9', undefined])
  expect(() => build('')).toThrow('砚舟画布 需要项目和章节')
  expect(() => build('../c1')).toThrow()
  expect(() => build('c1', 'owner')).toThrow()
})
