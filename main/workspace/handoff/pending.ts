// An asset that decomposition wrote is pending until a page has saved it back; no save removes it meanwhile.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { AssetEntityType } from '@shared/mutations/types'
import { nowIso } from '@shared/values'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import type { Row } from '../rows/codec'
import { statement } from '../rows/statements'
import { TABLES, type Table } from '../rows/tables'
import { ASSET_TABLES } from './fingerprint'

interface PendingAsset {
  entityType: AssetEntityType
  entityId: string
  projectId: string
  mutationId: string
  jobId?: string
}

/** `familyId` is that of a stored scene. */
type PendingMark = Pick<PendingAsset, 'entityType' | 'entityId'> & { familyId: string | null }

export function pendingAssetKey(table: Table, id: unknown): string {
  return `${table.name}:${id}`
}

export function markPendingAsset(db: SqliteDatabase, asset: PendingAsset): void {
  statement(
    db,
    `INSERT INTO decomposition_pending_assets (entity_type, entity_id, project_id, mutation_id, job_id, created_at)
    VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (entity_type, entity_id)
    DO UPDATE SET mutation_id = excluded.mutation_id, job_id = excluded.job_id, created_at = excluded.created_at`,
  ).run(asset.entityType, asset.entityId, asset.projectId, asset.mutationId, asset.jobId ?? '', nowIso())
}

function readPendingMarks(db: SqliteDatabase): PendingMark[] {
  return db
    .prepare<[], PendingMark>(
      `SELECT entity_type AS entityType, entity_id AS entityId, scene.family_id AS familyId
      FROM decomposition_pending_assets AS pending LEFT JOIN scene_locations AS scene
        ON entity_type = 'scene_location' AND scene.id = entity_id AND scene.project_id = pending.project_id`,
    )
    .all()
}

/** The pending assets and the families of the pending scenes. */
export function pendingAssetKeys(db: SqliteDatabase): Set<string> {
  return new Set(
    readPendingMarks(db).flatMap(({ entityType, entityId, familyId }) => [
      pendingAssetKey(ASSET_TABLES[entityType], entityId),
      ...(familyId ? [pendingAssetKey(TABLES.sceneFamilies, familyId)] : []),
    ]),
  )
}

function delivers(workspace: ProjectWorkspace, { entityType, entityId, familyId }: PendingMark): boolean {
  if (entityType === 'character') return workspace.characters.some(({ id }) => id === entityId)
  if (entityType === 'prop_item') return workspace.propItems.some(({ id }) => id === entityId)
  const scene = workspace.sceneLocations.find(({ id }) => id === entityId)
  if (!scene || !familyId) return scene !== undefined
  return scene.familyId === familyId && workspace.sceneFamilies.some(({ id }) => id === familyId)
}

function deleteMark(db: SqliteDatabase, entityType: unknown, entityId: unknown): void {
  statement(db, 'DELETE FROM decomposition_pending_assets WHERE entity_type = ? AND entity_id = ?').run(
    entityType,
    entityId,
  )
}

export function clearDeliveredPendingAssets(db: SqliteDatabase, payload: WorkspacePayload): void {
  const workspaces = Object.values(payload.workspaces)
  for (const mark of readPendingMarks(db)) {
    if (workspaces.some((workspace) => delivers(workspace, mark))) deleteMark(db, mark.entityType, mark.entityId)
  }
}

/** For a row that was deleted; rows of other tables have no mark. */
export function clearPendingAsset(db: SqliteDatabase, table: Table, row: Row): void {
  if (Object.values(ASSET_TABLES).includes(table)) deleteMark(db, table.entityType, row.id)
}

export function clearPendingAssetsForJob(db: SqliteDatabase, jobId: string): void {
  statement(db, 'DELETE FROM decomposition_pending_assets WHERE job_id = ?').run(jobId)
}
