import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { expect, test } from 'vitest'

test('only changed projects travel, and all of them again after a request that may not have arrived', async () => {
  const { store, host } = await startStore(libraryOf(2, 2, 2))
  const loaded = { success: true, bootstrapVersion: 2, cloudSyncGeneration: 1, takesAbridged: true } as const
  host.api.loadWorkspace.mockResolvedValue({ ...loaded, payload: host.coldPayload() })
  host.api.saveWorkspace.mockResolvedValue({ success: true, cloudSyncGeneration: 1 })
  await store.initialize()
  async function projectsSentAfter(change: () => unknown) {
    change()
    await store.persistWorkspace()
    return Object.keys(host.api.saveWorkspace.mock.lastCall?.[0].workspaces ?? {})
  }

  expect(await projectsSentAfter(store.createChapter)).toEqual(['p1'])
  expect(await projectsSentAfter(() => store.updateProject('p2', { title: '改名' }))).toEqual([])
  host.api.saveWorkspace.mockRejectedValueOnce(new Error('断开'))
  await projectsSentAfter(store.createChapter)
  expect(await projectsSentAfter(() => {})).toEqual(['p1', 'p2', 'p3'])
})
