/*
 * Runs the whole web adapter against a fake backend and a fake event stream to check when works
 * are read again. `signIn` builds both and returns the adapter, a log of the books named in each
 * read, and a way to send stream events. The tests then place saves, patches and change counts
 * before, during or after a read. What they compare is the log, the events that listeners hear and
 * what stays in localStorage.
 */
import { CHANGES_BEFORE, WORKSPACE_CHANGES } from '@shared/web-edition/stream-events'
import { waitFor } from '@tests/waits'
import { expect, test } from 'vitest'
import { createWebPlatformAdapter } from './adapter'

/**
 * The hero is named after the book, so a test can tell what was read from what a patch has put
 * over it.
 */
const aBook = (id: string) => ({ [id]: { characters: [{ id: 'hero', name: id }], chapters: [] } })

/** A backend with the works p1 to p5, of which the first is the selected one. */
async function signIn(
  headers: () => HeadersInit | Promise<HeadersInit> = () => ({}),
  saved: object = { skipped: true },
) {
  // One entry for each read of the workspace, its books joined by spaces.
  const loads: string[] = []
  // Ready state 1 means open, so the adapter finds a stream that is already connected.
  const stream = Object.assign(new EventTarget(), { readyState: 1, close() {} })
  const tell = (name: string, data: object) =>
    stream.dispatchEvent(new MessageEvent(name, { data: JSON.stringify(data) }))

  function answer(path: string, method: string): object {
    if (!path.includes('/workspace')) return { success: true, result: { session: { user: { id: 'u' } } } }
    if (method === 'POST') return { success: true, ...saved }
    const query = new URL(path, 'http://studio').searchParams
    const named = query.get('projectId')
    // A read of one project brings just that. Otherwise p1 comes first, followed by the named
    // books, so p1 appears twice when the page names it too.
    const ids: string[] = named ? [named] : ['p1', ...JSON.parse(query.get('books') ?? '[]')]
    loads.push(ids.join(' '))
    const projects = ['p1', 'p2', 'p3', 'p4', 'p5'].map((id) => ({ id }))
    // The list names all five works, but only those read have content. The count of 5 is what the
    // page holds after its first full load.
    return {
      success: true,
      workspaceChanges: 5,
      payload: { projects, workspaces: Object.assign({}, ...ids.map(aBook)) },
    }
  }
  const api = createWebPlatformAdapter({
    fetchImpl: async (path, { method = 'GET' }) => Response.json(answer(path, method), { headers: await headers() }),
    createEventSource: () => stream as unknown as EventSource,
  })
  // Drafts are kept by identity, so the session has to be known before anything is loaded.
  await api.getDuskmereSession?.()
  return { api, loads, tell }
}

test('works with something unsaved come with the shelf, and all that the page holds come again', async () => {
  const { api, loads } = await signIn()
  const [base, own] = ['旧名', '新名'].map((name) => ({
    projects: [],
    workspaces: { p3: { characters: [{ id: 'hero', name }] } },
  }))
  // An unsaved change to p3, which the first load must then bring along although it names no
  // books.
  api.stageRecords?.({ base, own } as never)
  await api.loadWorkspace?.({ books: [] })
  await api.loadWorkspace?.({ partial: true, projectId: 'p2', opens: true })
  await api.saveWorkspace?.({ workspaces: aBook('p4') } as never)
  // The last read names the books in the order in which the page got to know them: p1, p3, p2 and
  // the just saved p4, after the p1 that the backend puts first.
  expect(loads).toEqual(['p1 p3', 'p2', 'p1 p1 p3 p2 p4'])
  // The backend skipped the save, so the unsaved record must still be there.
  expect(localStorage).toHaveLength(1)
})

test('whoever misses what could not be saved, and still cannot, hears where it is', async () => {
  const { api } = await signIn(undefined, { success: false, error: '磁盘可用空间不足' })
  const works = (name: string) => ({ projects: [], workspaces: { p3: { characters: [{ id: 'hero', name }] } } })
  api.stageRecords?.({ base: works('旧名'), own: works('新名') } as never)
  // The notice has to say both that the changes are still in this browser and why saving failed.
  expect(await api.loadWorkspace?.({ books: [] })).toMatchObject({
    notice: expect.stringMatching(/还在这个浏览器里.*磁盘可用空间不足/),
  })
  expect(localStorage).toHaveLength(1)
})

test('a page that has heard of one change reads what it has missed before', async () => {
  const { api, loads, tell } = await signIn()
  await api.loadWorkspace?.({ books: [] })
  await api.startWorkspaceCloudRealtime?.({ projectId: 'p1' })
  // The stream was still opening when the host told of the sixth.
  tell('workspace-patch', { payload: {}, workspaceChanges: 7 })
  // The page holds 5, so 7 shows a gap. All three events come before the new read starts and share
  // it, hence one more entry and not three.
  tell(WORKSPACE_CHANGES, { workspaceChanges: 7 })
  tell('workspace-patch', { payload: {}, workspaceChanges: 8 })
  await waitFor(() => expect(loads).toEqual(['p1', 'p1 p1']))
})

test('what a page is told while it reads everything anew stands over what it reads', async () => {
  let answering = () => {}
  // The headers are asked for after the body has been built, so whatever happens here falls
  // between the reading and the arrival of the answer.
  const { api, tell } = await signIn(() => {
    answering()
    return {}
  })
  await api.loadWorkspace?.({ books: [] })
  await api.startWorkspaceCloudRealtime?.({ projectId: 'p1' })
  const names: (string | undefined)[] = []
  api.onWorkspaceSync?.(({ workspaces }) => names.push(workspaces.p1?.characters[0]?.name))
  answering = () => {
    const change = { op: 'upsert', entityType: 'character', entityId: 'hero', payload: { id: 'hero', name: '林晚' } }
    // Serial 1 is above the answer's, which has none and counts as 0, so this change is laid over
    // what was read.
    tell('workspace-patch', { payload: { projectId: 'p1', changes: [change], serial: 1 }, workspaceChanges: 8 })
  }
  tell(WORKSPACE_CHANGES, { workspaceChanges: 7 })
  // Without the patch the name would be 'p1', as the backend still tells it.
  await waitFor(() => expect(names).toEqual(['林晚']))
})

test('what was read before the page has saved a chapter change is read once more', async () => {
  let answering = async () => {}
  const receipt = { durableSequence: 1, acknowledgedMutationIds: [] }
  const { api, loads, tell } = await signIn(() => answering().then(() => ({})), { receipt })
  await api.loadWorkspace?.({ books: [] })
  await api.startWorkspaceCloudRealtime?.({ projectId: 'p1' })
  const heard: number[] = []
  api.onWorkspaceSync?.(() => heard.push(loads.length))
  answering = async () => {
    // Cleared first, because the save below asks for headers too and would otherwise start itself
    // again without end.
    answering = async () => {}
    const chapter = { mutationId: 'm1', projectId: 'p1', entityType: 'chapter', entityId: 'c1' }
    await api.mutateWorkspaceBatch?.({ mutations: [{ ...chapter, payload: { title: '新题' } } as never] })
  }
  tell(WORKSPACE_CHANGES, { workspaceChanges: 7 })
  // Read 1 is the first load, read 2 is overtaken by the save and dropped, and read 3 is the one
  // the page hears of.
  await waitFor(() => expect(heard).toEqual([3]))
})

test('an answer waits for what the host has said before it', async () => {
  let changes = 5
  // The header tells how many changes the host had made before this answer.
  const { api, tell } = await signIn(() => ({ [CHANGES_BEFORE]: String(changes) }))
  const heard: string[] = []
  api.onWorkspacePatch?.(() => heard.push('patch'))
  await api.startWorkspaceCloudRealtime?.({ projectId: 'p1' })
  // Equal to what the page holds, so this starts no new read.
  tell(WORKSPACE_CHANGES, { workspaceChanges: 5 })

  changes = 6
  const loading = api.loadWorkspace?.({ partial: true, projectId: 'p2', opens: true }).then(() => heard.push('book'))
  // Gives the load time to receive its answer, which must still be held back because change 6 has
  // not been heard.
  await new Promise((resolve) => setTimeout(resolve))
  tell('workspace-patch', { payload: {}, workspaceChanges: 6 })
  await loading
  // The patch comes first although the answer was there earlier.
  expect(heard).toEqual(['patch', 'book'])
})
