import type { ChapterRecord } from '@shared/chapters/types'
import { aChapter, aCharacter, aKnowledgeDocument, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { abridge, OUT_OF_STEP } from '@shared/workspace/abridged'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, test } from 'vitest'
import { editChapter, openSeededWorkspace } from './testing'

const IDS = ['p1', 'p2', 'p3']

function library() {
  const workspaces = IDS.map((id) => [
    id,
    aWorkspace({ chapters: [aChapter({ id: `${id}-c`, content: `<p>${id}</p>` })] }),
  ])
  const projects = IDS.map((id) => aProject({ id }))
  return aPayload(
    {},
    { projects, workspaces: Object.fromEntries(workspaces), knowledgeDocuments: [aKnowledgeDocument()] },
  )
}

function retitled(payload: WorkspacePayload, projectId: string, title: string): WorkspacePayload {
  const workspace = payload.workspaces[projectId]!
  const chapters = workspace.chapters.map((chapter) => ({ ...chapter, title }))
  return { ...payload, workspaces: { ...payload.workspaces, [projectId]: { ...workspace, chapters } } }
}

function withChapters(payload: WorkspacePayload, projectId: string, chapters: ChapterRecord[]): WorkspacePayload {
  const workspace = { ...payload.workspaces[projectId]!, chapters }
  return { ...payload, workspaces: { ...payload.workspaces, [projectId]: workspace } }
}

const chaptersOf = ({ workspaces }: WorkspacePayload) =>
  IDS.map((id) => workspaces[id]?.chapters.map(({ title, content }) => title + content).join())

test('a save that only names a project stores what an earlier publication carried of it, and loses nothing else', async () => {
  const { load, save, stored, channels } = await openSeededWorkspace(library())
  const loaded = await load()
  const published = retitled(loaded, 'p1', '甲')
  await channels.invoke('publishWorkspaceSync', abridge(published, loaded))
  const sent = abridge(retitled(published, 'p2', '乙'), published)
  await save(sent)

  expect([Object.keys(sent.workspaces), sent.knowledgeDocuments]).toEqual([['p2'], []])
  expect(Object.keys(channels.events('onWorkspaceSync')[0]!.workspaces)).toEqual(['p1'])
  expect(chaptersOf(await stored())).toEqual(['甲<p>p1</p>', '乙<p>p2</p>', '第1章：开篇<p>p3</p>'])
  expect((await stored()).knowledgeDocuments).toHaveLength(1)
})

test('after the host has replaced the workspace, neither the old one nor a stale save comes back by being named', async () => {
  const { load, save, stored, store, channels } = await openSeededWorkspace(library())
  const loaded = await load()
  await store.rewriteWorkspace((snapshot) => retitled(snapshot, 'p1', '导入'))
  expect(await save(abridge(retitled(loaded, 'p2', '过期'), loaded))).toMatchObject({ skipped: true })
  const [replaced] = channels.events('onWorkspaceSync')
  await save(abridge(retitled(replaced!, 'p3', '丙'), replaced!))

  expect(chaptersOf(await stored())).toEqual(['导入<p>p1</p>', '第1章：开篇<p>p2</p>', '丙<p>p3</p>'])
})

test('of a changed project only the changed records travel, and it is stored in their order', async () => {
  const chapters = ['a', 'b', 'c'].map((id) => aChapter({ id, title: id, content: `<p>${id}</p>` }))
  const workspace = aWorkspace({ chapters, characters: [aCharacter({ id: 'r' })] })
  const { load, save, stored } = await openSeededWorkspace(
    aPayload({}, { projects: [aProject({ id: 'p1' })], workspaces: { p1: workspace } }),
  )
  const loaded = await load()
  const [a, b, c] = loaded.workspaces.p1!.chapters
  const added = aChapter({ id: 'd', title: 'd', content: '<p>d</p>' })
  const changed = withChapters(loaded, 'p1', [c!, added, { ...a!, title: 'A' }])
  const sent = abridge(changed, loaded)
  await save({ ...sent, __explicitCloudDeletes: [{ projectId: 'p1', entityType: 'chapter', entityId: b!.id }] })

  expect([Object.keys(sent.workspaces.p1!), sent.workspaces.p1?.chapters.map(({ id }) => id)]).toEqual([
    ['chapters'],
    ['d', 'a'],
  ])
  const { p1 } = (await stored()).workspaces
  expect(p1?.chapters.map(({ title, content }) => title + content)).toEqual(['c<p>c</p>', 'd<p>d</p>', 'A<p>a</p>'])
  expect(p1?.characters).toHaveLength(1)
})

test('of the list of projects only the changed ones travel, and all keep their places', async () => {
  const { load, save, stored, channels } = await openSeededWorkspace(library())
  const loaded = await load()
  const [p1, p2, p3] = loaded.projects
  const listed = { ...loaded, projects: [p3!, aProject({ id: 'new' }), { ...p2!, title: '改名' }, p1!] }
  const sent = abridge(listed, loaded)
  await channels.invoke('publishWorkspaceSync', sent)
  await save(abridge(listed, listed))

  expect(sent.projects.map(({ id }) => id)).toEqual(['new', 'p2'])
  expect(channels.events('onWorkspaceSync')[0]!.projects.map(({ id }) => id)).toEqual(['p3', 'new', 'p2', 'p1'])
  const titles = (await stored()).projects.map(({ id, title }) => [id, title])
  expect(Object.fromEntries(titles)).toEqual({ p1: p1!.title, p2: '改名', p3: p3!.title, new: p1!.title })
})

test('a save that follows one which never arrived is refused, and puts nothing older in its place', async () => {
  const { load, save, stored, channels } = await openSeededWorkspace(library())
  const loaded = await load()
  const lost = { ...retitled(loaded, 'p1', '甲'), __number: 1 }
  const next = { ...retitled(lost, 'p2', '乙'), __number: 2 }

  expect(await channels.invoke('saveWorkspace', abridge(next, lost))).toMatchObject({
    success: false,
    code: OUT_OF_STEP,
  })
  expect(chaptersOf(await stored())[1]).toBe('第1章：开篇<p>p2</p>')
  await save(next)
  await save(abridge({ ...retitled(next, 'p3', '丙'), __number: 3 }, next))
  expect(chaptersOf(await stored())).toEqual(['甲<p>p1</p>', '乙<p>p2</p>', '丙<p>p3</p>'])
})

test('a change in a book that came while an earlier save was on its way is written, and takes no record with it', async () => {
  const { load, stored, channels } = await openSeededWorkspace(library())
  const loaded = await load()
  const typed = structuredClone(loaded)
  editChapter(typed, 'p1-c', { content: '<p>刚写的</p>' }, 'p1')
  const { p3, ...others } = typed.workspaces
  const earlier = { ...typed, workspaces: others, __number: 1 }
  await channels.invoke('publishWorkspaceSync', earlier)
  const added = aChapter({ id: 'new', content: '<p>新</p>' })
  const next = { ...withChapters(typed, 'p3', [...p3!.chapters, added]), __number: 2 }

  // The last word of a page that reloads: it could not send it again.
  await channels.invoke('publishWorkspaceSync', abridge(next, earlier, loaded.workspaces))
  await load()
  const { p1, p3: written } = (await stored()).workspaces
  expect([p1, written].map((book) => book?.chapters.map(({ content }) => content))).toEqual([
    ['<p>刚写的</p>'],
    ['<p>p3</p>', '<p>新</p>'],
  ])
})
