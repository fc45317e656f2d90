import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { OUT_OF_STEP } from '@shared/workspace/abridged'
import { expect, test } from 'vitest'

test('only what has changed travels, and all of them again after a request that may not have arrived', async () => {
  const { store, host, bridge } = await startStore(libraryOf(2, 2, 2))
  const loaded = { success: true, bootstrapVersion: 2, cloudSyncGeneration: 1, takesAbridged: true } as const
  host.api.loadWorkspace.mockResolvedValue({ ...loaded, payload: host.coldPayload() })
  host.api.saveWorkspace.mockResolvedValue({ success: true, cloudSyncGeneration: 1 })
  await store.initialize()
  for (const projectId of ['p2', 'p3']) await store.ensureProjectWorkspace(projectId)
  async function projectsSentAfter(change: () => unknown) {
    change()
    await store.persistWorkspace()
    return Object.keys(host.api.saveWorkspace.mock.lastCall?.[0].workspaces ?? {})
  }
  const chaptersSent = () => host.api.saveWorkspace.mock.lastCall?.[0].workspaces.p1?.chapters?.length

  // The open chapter has got its text since the load.
  expect([await projectsSentAfter(store.createChapter), chaptersSent()]).toEqual([['p1'], 2])
  expect([await projectsSentAfter(store.createChapter), chaptersSent()]).toEqual([['p1'], 1])
  expect(await projectsSentAfter(() => store.updateProject('p2', { title: '改名' }))).toEqual([])
  host.api.saveWorkspace.mockRejectedValueOnce(new Error('断开'))
  await projectsSentAfter(store.createChapter)
  expect(await projectsSentAfter(() => {})).toEqual(['p1', 'p2', 'p3'])
  host.api.saveWorkspace.mockResolvedValueOnce({ success: false, error: '', code: OUT_OF_STEP })
  expect(await projectsSentAfter(store.createChapter)).toEqual(['p1', 'p2', 'p3'])
  expect(store.persistenceError).toBeFalsy()

  // A replacement of the workspace does not hold the change that the page keeps.
  await store.initialize()
  store.createPlotThread({}, 'p3')
  host.storage.generation = 2
  const sent = await projectsSentAfter(() => bridge.emit('onWorkspaceSync', host.coldPayload()))
  expect([sent.includes('p2'), sent.includes('p3')]).toEqual([false, true])
})
