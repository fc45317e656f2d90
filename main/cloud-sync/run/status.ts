import type { HostChannels } from '@main/channels/types'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { readWorkspaceCloudSyncProject } from '../state/overview'

/** How a project stands against the cloud; nothing when this machine has no such project. */
function readSyncStateOf(db: SqliteDatabase, projectId: string): WorkspaceCloudSyncProject | undefined {
  const title = readProjectTitle(db, projectId)
  return title === undefined ? undefined : readWorkspaceCloudSyncProject(db, { id: projectId, title })
}

/** Between "started" and any other phase the pages show the project as being synchronized. */
export function emitProjectSyncStatus(
  channels: Pick<HostChannels, 'broadcast'>,
  db: SqliteDatabase,
  { projectId, phase, error }: { projectId: string; phase: 'started' | 'finished' | 'failed'; error?: string },
): void {
  const project = readSyncStateOf(db, projectId)
  channels.broadcast('onWorkspaceCloudSyncStatus', {
    projectId,
    phase,
    ...(project && { project }),
    ...(error && { error }),
  })
}
