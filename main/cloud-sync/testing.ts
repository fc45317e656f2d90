import { openSeededWorkspace } from '@main/workspace/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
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
