// A pull passes over a record that cannot be read, takes all others, and says which it was. Another release may read it, so
// it is asked for again once the program has been started anew.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { deleteRow, insertFreeRow, statement } from '@main/workspace/rows/statements'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { asText, isRecord } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { WorkspaceSyncClient } from '../client'
import { rowKeyOf } from '../state/agreed'
import type { PullNews } from './news'

const UNREAD = { name: 'cloud_sync_unread', key: ['project_id', 'entity_type', 'entity_id'] }

export const isReadable = ({ deleted, payload }: WorkspaceCloudEntity) => deleted || isRecord(payload)

/** Answers what is new. */
export function noteUnread(db: SqliteDatabase, remote: readonly WorkspaceCloudEntity[]): PullNews[] {
  return remote.flatMap((entity) => {
    if (isReadable(entity)) deleteRow(db, UNREAD, rowKeyOf(entity))
    else if (insertFreeRow(db, UNREAD, rowKeyOf(entity)))
      return [{ kind: 'unread', payload: { name: asText(entity.payload) || entity.entityId } }]
    return []
  })
}

type Client = Pick<WorkspaceSyncClient, 'fetchCloudWorkspaceProjectChanges'>

/** By the client, which is made at the start of the program, the projects whose records were asked for again. */
const asked = new WeakMap<Client, Set<string>>()

export async function withUnread(
  client: Client,
  db: SqliteDatabase,
  { cloudProjectId, localProjectId, ownerType }: WorkspaceCloudProjectBinding,
  changes: CloudWorkspaceProjectChanges,
): Promise<CloudWorkspaceProjectChanges> {
  const projects = asked.get(client) ?? new Set()
  asked.set(client, projects)
  if (projects.has(localProjectId)) return changes
  const rows = statement(db, 'SELECT * FROM cloud_sync_unread WHERE project_id = ?').all(localProjectId)
  const targetedEntities = rows.map((row) => ({
    entityType: cellText(row.entity_type),
    entityId: cellText(row.entity_id),
  }))
  const told = new Set(changes.entities.map(entityKey))
  const { entities } =
    rows.length > 0
      ? await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType, targetedEntities })
      : { entities: [] }
  projects.add(localProjectId)
  return { ...changes, entities: [...changes.entities, ...entities.filter((entity) => !told.has(entityKey(entity)))] }
}
