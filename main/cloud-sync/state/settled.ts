// After an import, a pull or a push: what is in step with the cloud, and up to which revision.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { insertRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { normalizeCloudWorkspaceOwnerType } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { ImportLocalProjectAnswer } from '@shared/cloud-sync/wire'
import { nowIso } from '@shared/values'
import { semanticHashOf } from '../entities/model'
import { noteAgreedPayloads, rowKeyOf } from './agreed'
import { SYNC_ENTITIES } from './dirty'
import { forgetSent } from './sent'

const SYNC_PROJECTS = { name: 'cloud_sync_projects', key: ['local_project_id'] }

type Binding = Pick<ImportLocalProjectAnswer, 'cloudProjectId' | 'ownerType' | 'ownerId' | 'revision' | 'cursor'>

/**
 * Notes the records that the cloud has taken, and cleans their rows. A row whose hash has changed since, by an edit made
 * meanwhile, stays dirty; the cloud has the older version all the same, and what was sent from here is never news.
 */
export function markWorkspaceEntitiesSynced(
  db: SqliteDatabase,
  projectId: string,
  revision: number,
  entities: readonly WorkspaceCloudEntity[],
  now: string,
): void {
  const sql = `UPDATE cloud_sync_entities SET dirty = 0, cloud_revision = ?, last_seen_revision = ?,
      last_remote_hash = ?, semantic_hash = ?, last_synced_at = ?, updated_at = ?
    WHERE project_id = ? AND entity_type = ? AND entity_id = ? AND payload_hash = ? AND deleted = ?`
  for (const entity of entities) {
    const { entityType, entityId, payloadHash, deleted } = entity
    updateRow(db, SYNC_ENTITIES, {
      ...rowKeyOf({ ...entity, projectId }),
      cloud_revision: revision,
      last_seen_revision: revision,
      last_remote_hash: payloadHash,
      last_synced_at: now,
      updated_at: now,
    })
    const written = [revision, revision, payloadHash, semanticHashOf(entity), now, now]
    statement(db, sql).run(...written, projectId, entityType, entityId, payloadHash, Number(deleted))
  }
  noteAgreedPayloads(db, projectId, entities)
  forgetSent(db, projectId, entities)
}

/** The mode stays; a new row is active. */
function bindProject(db: SqliteDatabase, projectId: string, binding: Binding, now: string, isPushed: boolean): void {
  const row = {
    local_project_id: projectId,
    cloud_project_id: binding.cloudProjectId,
    owner_type: normalizeCloudWorkspaceOwnerType(binding.ownerType),
    owner_id: binding.ownerId,
    sync_status: 'synced',
    cloud_revision: binding.revision,
    last_pulled_cursor: binding.cursor || '',
    ...(isPushed && { last_pushed_at: now }),
    last_error: '',
    updated_at: now,
  }
  if (!updateRow(db, SYNC_PROJECTS, row)) insertRow(db, SYNC_PROJECTS, { ...row, created_at: now })
}

/** After the cloud has accepted a local project. */
export function markProjectImported(
  db: SqliteDatabase,
  localProjectId: string,
  result: Binding,
  syncedEntities: readonly WorkspaceCloudEntity[] = [],
): void {
  const now = nowIso()
  inTransaction(db, () => {
    bindProject(db, localProjectId, result, now, true)
    markWorkspaceEntitiesSynced(db, localProjectId, result.revision, syncedEntities, now)
  })
}

/** Writes the whole row of a record that came from the cloud. */
function writePulledRow(
  db: SqliteDatabase,
  revision: number,
  entity: WorkspaceCloudEntity,
  dirty: boolean,
  now: string,
) {
  const { payloadHash, remotePayloadHash, deleted } = entity
  upsertRow(db, SYNC_ENTITIES, {
    ...rowKeyOf(entity),
    payload_hash: payloadHash,
    semantic_hash: semanticHashOf(entity),
    last_remote_hash: remotePayloadHash || payloadHash,
    cloud_revision: revision,
    last_seen_revision: revision,
    dirty: Number(dirty),
    deleted: Number(deleted),
    deletion_intent: '',
    ...(!dirty && { last_synced_at: now }),
    updated_at: now,
  })
}

interface ProjectPull extends Binding {
  localProjectId: string
  /** As the database gives them back, each with the cloud's hash as `remotePayloadHash`. */
  syncedEntities: readonly WorkspaceCloudEntity[]
}

/** After a cloud project was read whole into a local one, which is bound to it from now on. */
export function markProjectPulled(db: SqliteDatabase, pull: ProjectPull): void {
  const { localProjectId, revision, syncedEntities } = pull
  const now = nowIso()
  inTransaction(db, () => {
    bindProject(db, localProjectId, pull, now, false)
    const sql = `UPDATE cloud_sync_entities SET dirty = 0, cloud_revision = ?, last_synced_at = ?, updated_at = ?
      WHERE project_id = ?`
    statement(db, sql).run(revision, now, now, localProjectId)
    for (const entity of syncedEntities) {
      if (entity.projectId === localProjectId) writePulledRow(db, revision, entity, false, now)
    }
    noteAgreedPayloads(db, localProjectId, syncedEntities)
  })
}

interface BoundProjectPull extends Pick<Binding, 'cloudProjectId' | 'revision' | 'cursor'> {
  localProjectId: string
  /** As the database gives them back, each with the cloud's hash as `remotePayloadHash`. */
  appliedEntities: readonly WorkspaceCloudEntity[]
  /** Local drafts that were left as they are. */
  preserveDirtyEntityKeys?: ReadonlySet<string>
  /** The cloud's records with a local change on top. */
  keepLocalDirtyEntityKeys?: ReadonlySet<string>
  /** False for a pull of named records: their siblings of the same revision are still to come. */
  advanceProjectRevision?: boolean
}

/** The draft stays, and is sent later. False when the record has no row. */
function noteRemoteSide(db: SqliteDatabase, revision: number, entity: WorkspaceCloudEntity, now: string): boolean {
  return updateRow(db, SYNC_ENTITIES, {
    ...rowKeyOf(entity),
    cloud_revision: revision,
    last_seen_revision: revision,
    last_remote_hash: entity.remotePayloadHash || entity.payloadHash,
    // The version that was in step with the cloud no longer is: going back to it is an edit, too.
    semantic_hash: '',
    dirty: 1,
    updated_at: now,
  })
}

export function markBoundProjectPulled(db: SqliteDatabase, pull: BoundProjectPull): void {
  const { localProjectId, cloudProjectId, revision, cursor, advanceProjectRevision = true } = pull
  const now = nowIso()
  inTransaction(db, () => {
    updateRow(
      db,
      { name: SYNC_PROJECTS.name, key: ['local_project_id', 'cloud_project_id'] },
      {
        local_project_id: localProjectId,
        cloud_project_id: cloudProjectId,
        sync_status: 'synced',
        ...(advanceProjectRevision && { cloud_revision: revision, ...(cursor && { last_pulled_cursor: cursor }) }),
        last_error: '',
        updated_at: now,
      },
    )
    const own = pull.appliedEntities.filter(({ projectId }) => projectId === localProjectId)
    const isKept = (entity: WorkspaceCloudEntity) => pull.keepLocalDirtyEntityKeys?.has(entityKey(entity)) ?? false
    const isDraft = (entity: WorkspaceCloudEntity) =>
      isKept(entity) || pull.preserveDirtyEntityKeys?.has(entityKey(entity))
    for (const entity of own)
      if (!isDraft(entity) || !noteRemoteSide(db, revision, entity, now))
        writePulledRow(db, revision, entity, isKept(entity), now)
    const agreed = own.filter((entity) => !isDraft(entity))
    noteAgreedPayloads(db, localProjectId, agreed)
  })
}

export interface ProjectPush extends Pick<Binding, 'cloudProjectId' | 'revision' | 'cursor'> {
  localProjectId: string
  /** As they were sent. */
  syncedEntities: readonly WorkspaceCloudEntity[]
  /** Only when nobody else's change can lie between the last pull and this revision. */
  advanceProjectRevision?: boolean
}

/** After the cloud has accepted records of a bound project. */
export function markProjectPushed(db: SqliteDatabase, push: ProjectPush): void {
  const { localProjectId, cloudProjectId, revision, cursor, syncedEntities } = push
  const now = nowIso()
  inTransaction(db, () => {
    updateRow(db, SYNC_PROJECTS, {
      local_project_id: localProjectId,
      sync_status: 'synced',
      ...(push.advanceProjectRevision && { cloud_revision: revision, ...(cursor && { last_pulled_cursor: cursor }) }),
      last_pushed_at: now,
      last_error: '',
      updated_at: now,
    })
    const bind =
      "UPDATE cloud_sync_projects SET cloud_project_id = ? WHERE local_project_id = ? AND cloud_project_id = ''"
    statement(db, bind).run(cloudProjectId, localProjectId)
    markWorkspaceEntitiesSynced(db, localProjectId, revision, syncedEntities, now)
  })
}
