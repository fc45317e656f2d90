import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { WorkspaceSyncClient } from '../client'
import { ownersOf } from '../entities/rows'
import { readSyncRow } from '../state/dirty'

/**
 * The changes with the relations of the characters and organisations that come back, and the versions and documents of
 * the chapters. These went with the deletion here, and the cloud, where nothing has happened to them, would never send
 * them again.
 */
export async function withTiesOfReturned(
  client: Pick<WorkspaceSyncClient, 'fetchCloudWorkspaceProjectChanges'>,
  db: SqliteDatabase,
  { cloudProjectId, localProjectId, ownerType }: WorkspaceCloudProjectBinding,
  changes: CloudWorkspaceProjectChanges,
): Promise<CloudWorkspaceProjectChanges> {
  const returned = new Set(
    changes.entities
      .filter(({ entityType, deleted }) => !deleted && ['chapter', 'character', 'organization'].includes(entityType))
      .filter((entity) => readSyncRow(db, localProjectId, entity)?.deleted)
      .map(entityKey),
  )
  if (returned.size === 0) return changes
  const told = new Set(changes.entities.map(entityKey))
  const { entities } = await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType })
  const ties = entities.filter(
    (entity) => !told.has(entityKey(entity)) && ownersOf(entity).some((end) => returned.has(entityKey(end))),
  )
  return { ...changes, entities: [...changes.entities, ...ties] }
}
