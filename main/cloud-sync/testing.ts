import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import type { LocalCloudOptions } from '@local-cloud/start'
import { AUTHOR, startCloudAndClient } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace, openTestWorkspace } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
import { onTestFinished } from 'vitest'
import { startCloudSync } from './start'
import { markProjectImported } from './state/settled'
import { recordWorkspaceSyncSnapshot } from './state/snapshots'

/** A workspace whose project p1 is in the cloud with all of its records, at revision 1. */
export async function openBoundWorkspace(ownerType: CloudOwnerType, payload: WorkspacePayload = aPayload()) {
  const workspace = await openSeededWorkspace(payload)
  const db = await workspace.store.ensureWorkspaceDb()
  const ownerId = ownerType === 'team' ? 'team-novel' : 'user'
  const binding = { cloudProjectId: 'cloud-1', ownerType, ownerId, revision: 1, cursor: '1' }
  markProjectImported(db, 'p1', binding, recordWorkspaceSyncSnapshot(db, 'p1'))
  return { ...workspace, db }
}

/** A cloud and machines that share it, each with the synchronization over a real workspace. All end with the running test. */
export async function startSharedCloud(options?: LocalCloudOptions) {
  const { cloud, startClient } = await startCloudAndClient(options)

  async function addMachine(username: string, payload?: WorkspacePayload) {
    const client = startClient({ directory: temporaryDirectory(), credentials: createMemoryCredentials() })
    await client.loginDuskmere({ ...AUTHOR, username })
    const workspace = payload ? await openSeededWorkspace(payload) : openTestWorkspace()
    const sync = startCloudSync({
      channels: workspace.channels,
      workspace: workspace.store,
      cloud: client,
      backups: {
        createUserDataBackup: async () => ({ path: '', skipped: false, copiedEntries: [], failedEntries: [] }),
        createWorkspaceDatabaseSafetyBackup: async () => '',
      },
    })
    onTestFinished(sync.lifecycle.stop)
    return { ...sync.context, ...workspace, sync, db: await workspace.store.ensureWorkspaceDb() }
  }

  return { cloud, addMachine }
}
