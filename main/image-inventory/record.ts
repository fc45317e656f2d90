import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { nowIso } from '@shared/values'
import type { WorkspaceImageInventory } from './inventory'
import { placeKey } from './references'

/** Keeps an inventory in the workspace's database. Repeated under one id, it adds nothing. */
export function recordWorkspaceImageInventory(
  db: SqliteDatabase,
  { entries, projectIds, createdAt }: WorkspaceImageInventory,
  runId: string,
): void {
  const insertInto = (table: string, row: Record<string, string | number>) =>
    db
      .prepare(
        `INSERT INTO ${table} (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row).map(() => '?')}) ON CONFLICT DO NOTHING`,
      )
      .run(Object.values(row))
  inTransaction(db, () => {
    const projectId = projectIds.length === 1 ? projectIds[0]! : '*'
    insertInto('workspace_image_migration_runs', { run_id: runId, project_id: projectId, created_at: createdAt })
    for (const entry of entries) {
      const file = { project_id: entry.projectId, local_path: entry.localPath }
      const place = {
        ...file,
        target_type: entry.targetType,
        target_id: entry.targetId,
        collection_key: entry.collectionKey,
      }
      const assetId = entry.assetId || `local_${sha256Of([entry.projectId, entry.localPath, entry.sha256].join('\0'))}`
      const content = {
        object_key: entry.objectKey,
        sha256: entry.sha256,
        size: entry.size,
        mime: entry.mime,
        cloud_sha256: entry.cloudSha256,
        cloud_size: entry.cloudSize,
        cloud_mime: entry.cloudMime,
        status: entry.status,
        created_at: createdAt,
      }
      insertInto('workspace_image_migration_entries', {
        run_id: runId,
        ...place,
        asset_id: entry.assetId,
        asset_entity_id: entry.assetEntityId,
        ...content,
        source_kinds_json: JSON.stringify(entry.sourceKinds),
        error: entry.error,
      })
      insertInto('workspace_image_assets', { asset_id: assetId, ...file, ...content })
      insertInto('workspace_image_references', {
        reference_key: sha256Of(placeKey(entry)),
        asset_id: assetId,
        ...place,
        status: entry.status,
        first_seen_at: createdAt,
        last_seen_at: createdAt,
      })
    }
    db.prepare('UPDATE workspace_image_migration_runs SET entry_count = ?, completed_at = ? WHERE run_id = ?').run(
      entries.length,
      nowIso(),
      runId,
    )
  })
}
