import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { WaitingDocument } from '@shared/cloud-sync/document-status'
import { waitFor } from '@tests/waits'
import { expect, it } from 'vitest'

it('follows the sync of the open project, and drops what was read for another', async () => {
  const pending = new Map<string, (result: WaitingDocument[]) => void>()
  const listWaitingDocuments = ({ projectId }: { projectId: string }) =>
    new Promise<{ success: true; result: WaitingDocument[] }>((resolve) =>
      pending.set(projectId, (result) => resolve({ success: true, result })),
    )
  const { store, bridge } = await startStore(libraryOf(1, 1), { listWaitingDocuments })
  await waitFor(() => expect(pending.has('p1')).toBe(true))
  store.openProject('p2')
  await waitFor(() => expect(pending.has('p2')).toBe(true))
  pending.get('p2')!([{ documentId: 'd2', state: 'publish-failed' }])
  pending.get('p1')!([{ documentId: 'd1', state: 'publishing' }])
  await waitFor(() => expect([...store.waitingDocuments]).toEqual([['d2', 'publish-failed']]))

  bridge.emit('onWorkspaceCloudSyncStatus', { projectId: 'p1', phase: 'success' })
  bridge.emit('onWorkspaceCloudSyncStatus', { projectId: 'p2', phase: 'success' })
  pending.get('p2')!([])
  await waitFor(() => expect(store.waitingDocuments.size).toBe(0))
})
