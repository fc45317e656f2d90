import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import type { LocalCloudOptions } from '@local-cloud/start'
import { AUTHOR, startCloudAndClient } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace, openTestWorkspace } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { aPayload } from '@shared/testing/builders'
import type { CharacterRelationship, WorkspacePayload } from '@shared/workspace/types'
import { onTestFinished } from 'vitest'
import { startCloudSync } from './start'
import { markProjectImported } from './state/settled'
import { recordWorkspaceSyncSnapshot } from './state/snapshots'

export const aTie = (fromCharacterId: string, toCharacterId: string, id = 'tie'): CharacterRelationship => ({
  id,
  fromCharacterId,
  toCharacterId,
  type: '对手',
  description: '',
  intensity: 1,
  createdAt: '',
  updatedAt: '',
})

/** A workspace whose project p1 is in the cloud with all of its records, at revision 1. */
export async function openBoundWorkspace(ownerType: CloudOwnerType, payload: WorkspacePayload = aPayload()) {
  const workspace = await openSeededWorkspace(payload)
  const db = await workspace.store.ensureWorkspaceDb()
  const ownerId = ownerType === 'team' ? 'team-novel' : 'user'
  const binding = { cloudProjectId: 'cloud-1', ownerType, ownerId, revision: 1, cursor: '1' }
  markProjectImported(db, 'p1', binding, recordWorkspaceSyncSnapshot(db, 'p1'))
  return { ...workspace, db }
}

type TestWorkspace = ReturnType<typeof openTestWorkspace>

/** A cloud and machines that share it, each with the synchronization over a real workspace. All end with the running test. */
export async function startSharedCloud(options?: LocalCloudOptions) {
  const { cloud, startClient } = await startCloudAndClient(options)

  /** The synchronization over a workspace that is open. */
  async function connect(username: string, { channels, store }: Pick<TestWorkspace, 'channels' | 'store'>) {
    const client = startClient({ directory: temporaryDirectory(), credentials: createMemoryCredentials() })
    await client.loginDuskmere({ ...AUTHOR, username })
    const sync = startCloudSync({
      channels,
      workspace: store,
      cloud: client,
      backups: {
        createUserDataBackup: async () => ({ path: '', skipped: false, copiedEntries: [], failedEntries: [] }),
        createWorkspaceDatabaseSafetyBackup: async () => '',
      },
    })
    onTestFinished(sync.lifecycle.stop)
    return sync
  }

  async function addMachine(username: string, payload?: WorkspacePayload) {
    const workspace = payload ? await openSeededWorkspace(payload) : openTestWorkspace()
    const sync = await connect(username, workspace)
    // On a busy machine a run takes longer than the studio waits for one when it quits.
    const flush = (projectId: string) => sync.context.flush(projectId, 60_000)
    return { ...sync.context, ...workspace, sync, flush, db: await workspace.store.ensureWorkspaceDb() }
  }

  return { cloud, connect, addMachine }
}

export type Machine = Awaited<ReturnType<Awaited<ReturnType<typeof startSharedCloud>>['addMachine']>>

/** Changes the workspace as a page would. */
export async function edit({ load, save }: Machine, change: (page: WorkspacePayload) => unknown): Promise<void> {
  const page = await load()
  change(page)
  await save(page)
}

/** What the user's retry does; the answer comes when the run is over. */
export async function retrySync({ channels }: Machine) {
  const answer = await channels.invoke('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })
  if (!answer.success) throw new Error(answer.error)
  const { overview, ...summary } = answer.result
  return { ...summary, state: overview.projects[0] }
}

/** Two machines that have project p1: one has put it into the cloud, the other has opened it. */
export async function openOnTwoMachines(
  ownerType: CloudOwnerType,
  payload: WorkspacePayload,
  options?: LocalCloudOptions,
) {
  const { cloud, addMachine } = await startSharedCloud(options)
  const a = await addMachine('甲', payload)
  const request = { projectId: 'p1', userConfirmed: true, ownerType }
  const imported = await a.channels.invoke('importLocalCloudProject', request)
  const b = await addMachine(ownerType === 'team' ? '乙' : '甲')
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  const opened = await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
  await a.flush('p1')
  return { cloud, addMachine, a, b, imported, opened, cloudProjectId }
}
