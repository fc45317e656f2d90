/*
 * Keeps a table that ties the paths of each work to file contents, and turns its rows into the
 * records that go over the wire. A save writes one row under the work and the asset id. That id
 * includes the hash, so a path gathers a row for each content saved under it, and the newest row
 * tells its present state. Lookups and deletion notices start from these rows and share one way to
 * describe a deletion, which asks the change records what kind of scene a picture belongs to.
 */
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement, upsertRow } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { CloudImageDeletion, CloudProjectRecord, ResolvedAsset, SignUploadRequest } from '@shared/cloud-sync/wire'
import { fileFieldsOf } from '@shared/images/file-fields'
import { nowIso } from '@shared/values'
import type { Changes } from './changes'

const TABLE = { name: 'assets', key: ['work_id', 'asset_id'] }

/** One content under one path has one id, whoever sends it. */
export function assetIdOf({ projectId, localPath, sha256 }: SignUploadRequest): string {
  // The zero character keeps the parts apart: without it, project a with path bc and project ab
  // with path c would get the same id.
  const place = sha256Of([projectId, localPath, sha256].join('\0'))
  return `media-${place.slice(0, 40)}`
}

export const objectKeyOf = ({ sha256 }: { sha256: string }) => `objects/${sha256}`

/** What the works know of their files. The files themselves are stored once, under their hash. */
export function createAssets(db: SqliteDatabase, changes: Changes) {
  // An empty result means that the kind is not one of the pictures handled here, and deletionOf
  // then returns nothing.
  function targetTypeOf(work: CloudProjectRecord, kind: string, ownerId: string): string {
    if (kind === 'character-image' || kind === 'character-avatar') return 'character'
    if (kind === 'prop-image') return 'prop_item'
    if (kind !== 'scene-image') return ''
    return changes.latest(work, { entityType: 'scene_family', entityId: ownerId }) ? 'scene_family' : 'scene_location'
  }

  function deletionOf(work: CloudProjectRecord, row: Row): Omit<CloudImageDeletion, 'status'> | undefined {
    const targetId = cellText(row.owner_id)
    const targetType = targetTypeOf(work, cellText(row.kind), targetId)
    if (!targetType) return undefined
    // The id joins the entity and the time of deletion, so reading one deletion twice gives the
    // same id, and a later deletion gets a new one.
    return {
      operationId: `${cellText(row.entity_id)}:${cellText(row.deleted_at)}`,
      assetId: cellText(row.asset_id),
      localPath: cellText(row.local_path),
      targetType,
      targetId,
      imageCollections: fileFieldsOf(targetType).flatMap(({ collection }) => collection ?? []),
    }
  }

  /** The newest first. */
  function rowsOfPath({ cloudProjectId }: CloudProjectRecord, localPath: string): Row[] {
    // The times are ISO texts, so their order as text is their order in time.
    const sql = 'SELECT * FROM assets WHERE work_id = ? AND local_path = ? ORDER BY updated_at DESC'
    return statement(db, sql).all(cloudProjectId, localPath)
  }

  function resolvedOf(work: CloudProjectRecord, row: Row): ResolvedAsset {
    const sha256 = cellText(row.sha256)
    const asset = {
      id: cellText(row.entity_id),
      projectId: work.localProjectId,
      kind: cellText(row.kind),
      localPath: cellText(row.local_path),
      entityId: cellText(row.owner_id),
      assetId: cellText(row.asset_id),
      objectKey: objectKeyOf({ sha256 }),
      sha256,
      size: Number(row.size),
      mime: cellText(row.mime),
      updatedAt: cellText(row.updated_at),
    }
    if (!row.deleted) return { ...asset, status: 'active' }
    // For other kinds deletionOf gives undefined, which spreads to nothing, and only the status
    // tells of the deletion.
    return { ...asset, ...deletionOf(work, row), status: 'deleted' }
  }

  return {
    save(work: CloudProjectRecord, asset: SignUploadRequest): string {
      const updatedAt = nowIso()
      // Saving the same content under the same path again renews its row and clears the deleted
      // mark.
      upsertRow(db, TABLE, {
        work_id: work.cloudProjectId,
        asset_id: assetIdOf(asset),
        entity_id: asset.id,
        kind: asset.kind,
        owner_id: asset.entityId,
        local_path: asset.localPath,
        sha256: asset.sha256,
        size: asset.size,
        mime: asset.mime,
        updated_at: updatedAt,
        deleted: 0,
      })
      return updatedAt
    },

    find(work: CloudProjectRecord, assetId: string): ResolvedAsset | undefined {
      const row = statement(db, 'SELECT * FROM assets WHERE work_id = ? AND asset_id = ?').get(
        work.cloudProjectId,
        assetId,
      )
      return row && resolvedOf(work, row)
    },

    /** What stands under a path now. */
    resolve(work: CloudProjectRecord, localPath: string): ResolvedAsset | undefined {
      // The newest row counts even when it is deleted, so an older content does not come back in
      // its place.
      const [newest] = rowsOfPath(work, localPath)
      return newest && resolvedOf(work, newest)
    },

    /** Pictures that the machines must drop, or may show again, after they have read these records. */
    imageDeletions(work: CloudProjectRecord, entities: readonly WorkspaceCloudEntity[]): CloudImageDeletion[] {
      const sql = 'SELECT local_path FROM assets WHERE work_id = ? AND entity_id = ?'
      // An entity is found by its own id, but judged by all rows of its path, since a newer
      // picture may have arrived there under another id.
      return entities.flatMap(({ entityType, entityId }) => {
        const known = entityType === 'asset' && statement(db, sql).get(work.cloudProjectId, entityId)
        const rows = known ? rowsOfPath(work, cellText(known.local_path)) : []
        const [newest] = rows
        // A path that never had a deletion gives no notice. With an earlier deletion and a newest
        // row that is active, the status is restored.
        const deletion = newest && rows.some((row) => row.deleted_at) && deletionOf(work, newest)
        return deletion ? [{ ...deletion, status: newest.deleted ? 'deleted' : 'restored' }] : []
      })
    },
  }
}
