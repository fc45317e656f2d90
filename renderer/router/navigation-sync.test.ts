import { useAppStore } from '@renderer/store'
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { aChapter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { waitFor } from '@tests/waits'
import { createPinia, disposePinia } from 'pinia'
import { expect, onTestFinished, test } from 'vitest'
import { createMemoryHistory } from 'vue-router'
import { useAppNavigationSync } from './navigation-sync'
import { createVqRouter } from './routes'

async function openAt(address?: string) {
  installFakeBridge()
  const pinia = createPinia()
  onTestFinished(() => disposePinia(pinia))
  const store = useAppStore(pinia)
  const withChapter = (id: string) => aWorkspace({ chapters: [aChapter({ id })] })
  const workspaces = { p1: withChapter('c1'), p2: withChapter('c2'), foreign: withChapter('c3') }
  store.applyWorkspaceState(
    aPayload({}, { workspaces, projects: Object.keys(workspaces).map((id) => aProject({ id })) }),
  )
  const router = createVqRouter(createMemoryHistory())
  if (address) await router.push(address)
  onTestFinished(useAppNavigationSync(store, { router, isProjectAuthorized: (id) => id !== 'foreign' }).stop)
  store.hasHydrated = true
  const arrive = (path: string, view: string) =>
    waitFor(() => expect([router.currentRoute.value.fullPath, store.currentView]).toEqual([path, view]))
  return { store, router, arrive }
}

test.each([
  [undefined, '/projects', 'projects'],
  ['/?from=mail', '/projects?from=mail', 'projects'],
  ['/projects/unknown/workbench', '/projects', 'projects'],
  ['/projects/foreign/workbench/outline', '/projects', 'projects'],
  ['/projects/p1/chapters/c2', '/projects', 'projects'],
  ['/projects/p2/chapters', '/projects/p2/chapters/c2', 'chapter-studio'],
  ['/projects/p2/workbench/nonsense', '/projects/p2/workbench/overview', 'workbench'],
  ['/projects/p2/workbench/chapters', '/projects/p2/chapters/c2', 'chapter-studio'],
  ['/projects/p1/workbench/deconstruction', '/deconstruction', 'deconstruction-library'],
  ['/fusion/studio?projectId=p1', '/fusion/setup', 'fusion-setup'],
])('%s ends at %s', async (opened, path, view) => {
  await (await openAt(opened)).arrive(path, view)
})

test('moves of the store enter the history, and going back moves the store', async () => {
  const { store, router, arrive } = await openAt('/projects/p1/workbench/outline')
  await arrive('/projects/p1/workbench/outline', 'workbench')
  store.openChapterStudio('c1')
  await arrive('/projects/p1/chapters/c1', 'chapter-studio')
  router.back()
  await arrive('/projects/p1/workbench/outline', 'workbench')

  store.backToProjects('p2')
  await arrive('/projects', 'projects')
  expect(store.selectedProjectId).toBe('p2')
})
