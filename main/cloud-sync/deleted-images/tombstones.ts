// A record can list a picture whose file the cloud has long deleted, as after a deletion that was cut short. It leaves the
// record after the first load, and the change travels like any other.
import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { readStoredAssets } from '@main/workspace/snapshot/read'
import { CARD_LISTS, filesNamedBy } from '@shared/images/file-fields'
import { isManagedImagePath, slashedPath } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES, type ImageEntityType } from '@shared/images/types'
import { asRecord, asText, groupBy, isRecord } from '@shared/values'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from '../entities/tables'
import { readSyncRow } from '../state/dirty'
import { upsertWorkspaceImageDeletionJournal } from './journal'

/**
 * One place where a card lists a deleted picture. A path that stands in two lists of a card gives
 * two of these.
 */
export interface DeletedImageReference {
  projectId: string
  targetType: ImageEntityType
  targetId: string
  collectionKey: string
  /** The variant of a character. */
  collectionId?: string
  position: number
  localPath: string
  /** Of the file, in the cloud. */
  assetEntityId: string
}

/** The paths whose files the cloud has deleted and nobody has uploaded since. */
export function readDeletedFiles(
  db: SqliteDatabase,
): { projectId: string; localPath: string; assetEntityId: string }[] {
  // The versions still know the path of a file whose asset record is gone. `dirty = 0` leaves out
  // deletions that have yet to be sent, and `NOT EXISTS` leaves out a path that has an asset
  // record again, under whatever id.
  const sql = `SELECT DISTINCT project_id, local_path, asset_entity_id FROM cloud_sync_asset_versions AS version
    WHERE (project_id, asset_entity_id) IN (SELECT project_id, entity_id FROM cloud_sync_entities
        WHERE entity_type = 'asset' AND deleted = 1 AND dirty = 0)
      AND NOT EXISTS (SELECT 1 FROM cloud_sync_assets AS asset
        WHERE asset.project_id = version.project_id AND asset.local_path = version.local_path)`
  return statement(db, sql)
    .all()
    .map((row) => ({
      projectId: cellText(row.project_id),
      localPath: cellText(row.local_path),
      assetEntityId: cellText(row.asset_entity_id),
    }))
}

export function inferWorkspaceImageDeletionsFromAssetTombstones(db: SqliteDatabase): DeletedImageReference[] {
  // Only projects with deleted files are read from here on. With none, the result is empty.
  const filesByProject = groupBy(readDeletedFiles(db), ({ projectId }) => projectId)
  const workspaces = readStoredAssets(db, [...filesByProject.keys()])
  return [...filesByProject].flatMap(([projectId, files]) => {
    // Should two deleted files have had the same path, the last row gives the asset id.
    const deleted = new Map(files.map(({ localPath, assetEntityId }) => [localPath, assetEntityId]))
    function deletionsIn(targetType: ImageEntityType, card: { id: string }): DeletedImageReference[] {
      const listed = filesNamedBy(targetType, card).flatMap(({ path, field: { collection }, entry, position }) => {
        const localPath = slashedPath(path)
        const assetEntityId = deleted.get(localPath)
        // Skips what is named outside a collection, what the cloud has not deleted, and paths that
        // are not managed images.
        if (!collection || !assetEntityId || !isManagedImagePath(localPath)) return []
        // An entry other than the card itself is a variant within it, and its id tells the lists
        // of several variants apart.
        const collectionId = entry === card ? undefined : asText(entry.id)
        return { collectionKey: collection, collectionId, position, localPath, assetEntityId }
      })
      // What is not sent yet may have been added anew.
      const isSent =
        listed.length > 0 && !readSyncRow(db, projectId, { entityType: targetType, entityId: card.id })?.dirty
      // A card goes as a whole: one unsent change keeps all its pictures listed, also those that
      // were there before. A card without a sync row counts as sent.
      return isSent ? listed.map((one) => ({ projectId, targetType, targetId: card.id, ...one })) : []
    }
    return IMAGE_ENTITY_TYPES.flatMap((type) =>
      (workspaces[projectId]?.[CARD_LISTS[type]] ?? []).flatMap((card) => deletionsIn(type, card)),
    )
  })
}

/**
 * The id follows from the place and the file alone, so a repeated pass over the same reference
 * meets its own journal row. The position is included because a list may name one path twice.
 */
function operationIdOf(reference: DeletedImageReference): string {
  const { targetType, targetId, collectionKey, collectionId = '', position, assetEntityId } = reference
  // The separator keeps neighbouring parts distinct: without it, `a` and `bc` would hash like `ab`
  // and `c`.
  const place = [targetType, targetId, collectionKey, collectionId, position].join('\0')
  return `legacy:${assetEntityId}:${sha256Of(place).slice(0, 16)}`
}

/** Takes the path out of every list within. */
function withoutPath(value: unknown, path: string): unknown {
  if (Array.isArray(value)) {
    // The entries that stay are searched in turn, so lists nested in a variant lose the path as
    // well.
    return value.filter((entry) => slashedPath(entry) !== path).map((entry) => withoutPath(entry, path))
  }
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutPath(member, path)]))
}

/** Belongs into a transaction. */
export function persistWorkspaceImageTombstoneReconciliation(
  db: SqliteDatabase,
  references: readonly DeletedImageReference[],
): void {
  // Each round reads the row afresh, so a second reference to the same card builds on what the
  // first has written and does not undo it.
  for (const { targetType, targetId, collectionKey, collectionId, ...reference } of references) {
    const { projectId, localPath, assetEntityId } = reference
    const operationId = operationIdOf({ targetType, targetId, collectionKey, collectionId, ...reference })
    const target = { targetType, targetId, imageCollections: [collectionKey], collectionId }
    upsertWorkspaceImageDeletionJournal(db, { operationId, projectId, ...target, assetId: assetEntityId, localPath })

    const kind = WORKSPACE_ENTITY_SQLITE_TABLE[targetType]
    const key: Row = { project_id: projectId, id: targetId }
    const row = selectRow(db, kind.target, key)
    // The deletion stays in the journal even if the card is gone by now.
    if (!row) continue
    // The path leaves all lists of the record and not just the collection of this reference. A
    // further reference to the same path then finds nothing to remove, but still gets its journal
    // row.
    const record = asRecord(withoutPath(kind.fromRow(row), localPath))
    // The key is spread last, so the row that was read is the one that is written, whatever ids
    // the record yields.
    updateRow(db, kind.target, { ...kind.toRow(record), ...key })
  }
}
