import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryHistory } from 'vue-router'
import { useAppNavigationSync } from './navigation-sync'
import { createVqRouter } from './routes'

/** Of the projects only p1 is in memory, and p3 is foreign. */
async function openAt(address?: string, mayLeave?: () => boolean) {
  const started = await startStore(libraryOf(2, 1, 1))
  const { store } = started
  const router = createVqRouter(createMemoryHistory())
  if (address) await router.push(address)
  const sync = useAppNavigationSync(store, { router, isProjectAuthorized: (id) => id !== 'p3', mayLeave })
  onTestFinished(sync.stop)
  const arrive = (path: string, view: string) =>
    waitFor(() => expect([router.currentRoute.value.fullPath, store.currentView]).toEqual([path, view]))
  return { ...started, ...sync, router, arrive }
}

test.each([
  [undefined, '/projects', 'projects'],
  ['/?from=mail', '/projects?from=mail', 'projects'],
  ['/projects/unknown/workbench', '/projects', 'projects'],
  ['/projects/p3/workbench/outline', '/projects', 'projects'],
  ['/projects/p1/chapters/p2-c1', '/projects', 'projects'],
  ['/projects/p2/chapters', '/projects/p2/chapters/p2-c1', 'chapter-studio'],
  ['/projects/p2/workbench/nonsense', '/projects/p2/workbench/overview', 'workbench'],
  ['/projects/p2/workbench/chapters', '/projects/p2/chapters/p2-c1', 'chapter-studio'],
  ['/projects/p1/workbench/deconstruction', '/deconstruction', 'deconstruction-library'],
  ['/fusion/studio?projectId=p1', '/fusion/setup', 'fusion-setup'],
])('%s ends at %s', async (opened, path, view) => {
  await (await openAt(opened)).arrive(path, view)
})

test('moves of the store enter the history, and going back moves the store', async () => {
  const { store, router, arrive } = await openAt('/projects/p1/workbench/outline')
  await arrive('/projects/p1/workbench/outline', 'workbench')
  store.openChapterStudio('p1-c1')
  await arrive('/projects/p1/chapters/p1-c1', 'chapter-studio')
  router.back()
  await arrive('/projects/p1/workbench/outline', 'workbench')

  store.backToProjects('p2')
  await arrive('/projects', 'projects')
  await waitFor(() => expect(store.selectedProjectId).toBe('p2'))
})

const PANEL = '/projects/p1/workbench/threads'
const CHAPTER = '/projects/p1/chapters/p1-c1'

test.each([
  [PANEL, '/projects/p1/workbench/characters', true],
  [PANEL, '/projects/p2/workbench/threads', true],
  [PANEL, '/projects/p2/chapters/p2-c1', true],
  [PANEL, '/projects', true],
  [PANEL, CHAPTER, false],
  [PANEL, '/wizard', false],
  [CHAPTER, '/projects/p1/chapters/p1-c2', true],
  [CHAPTER, PANEL, true],
])('a step from %s to %s asks first if it ends what holds a form: %s', async (from, to, isAsked) => {
  const mayLeave = vi.fn(() => false)
  const { store, router, arrive } = await openAt(from, mayLeave)
  const { path } = router.resolve(from)
  await arrive(path, store.currentView)
  await router.push(to)
  expect([mayLeave.mock.calls.length > 0, router.currentRoute.value.path === path]).toEqual([isAsked, isAsked])

  mayLeave.mockClear()
  store.showView('bgm-guide')
  await arrive('/bgm-guide', 'bgm-guide')
  expect(mayLeave).not.toHaveBeenCalled()
})

test('an address that waits for its book gives way to an author who goes elsewhere meanwhile', async () => {
  const { store, host, router, arrive, isPlaced } = await openAt('/projects/p1/workbench/outline')
  await arrive('/projects/p1/workbench/outline', 'workbench')
  expect(isPlaced.value).toBe(true)
  let answer = () => {}
  const asked = new Promise<void>((resolve) => (answer = resolve))
  const load = host.api.loadWorkspace.getMockImplementation()!
  host.api.loadWorkspace.mockImplementation((request) => asked.then(() => load(request)))

  await router.push('/projects/p2/chapters/p2-c1')
  expect([store.selectedProjectId, store.currentView]).toEqual(['p1', 'workbench'])
  store.showView('wizard')
  answer()
  await arrive('/wizard', 'wizard')
  expect(store.selectedProjectId).toBe('p1')
})

test('a book that cannot be read leaves the author where he is, with a notice', async () => {
  const { host, notices, router, arrive } = await openAt('/wizard')
  host.api.loadWorkspace.mockRejectedValueOnce(new Error('磁盘错误'))
  await router.push('/projects/p2/workbench/outline')
  await arrive('/wizard', 'wizard')
  expect(notices).toEqual([expect.stringContaining('磁盘错误')])
})
