// A record can list a picture whose file the cloud has long deleted. It is hidden at the first load after a start, and
// taken out of its row right after.
import { createHash } from 'node:crypto'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertFreeRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { isManagedImagePath, slashedPath } from '@shared/images/references'
import type { ImageEntityType } from '@shared/images/types'
import { asList, nowIso, parseJson } from '@shared/values'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { hasUnsentChanges, upsertWorkspaceImageDeletionJournal } from './journal'
import { setWorkspaceImageDeletionQuarantine, withoutListedImages } from './quarantine'

interface ListedImages {
  targetType: ImageEntityType
  targetId: string
  collectionKey: string
  /** The variant of a character. */
  collectionId?: string
  images: unknown
}

export interface DeletedImageReference extends Omit<ListedImages, 'images'> {
  projectId: string
  position: number
  localPath: string
  /** Of the file, in the cloud. */
  assetEntityId: string
}

const TABLE_OF = {
  character: TABLES.characters,
  scene_location: TABLES.sceneLocations,
  scene_family: TABLES.sceneFamilies,
  prop_item: TABLES.propItems,
}

function* imageListsOf(workspace: ProjectWorkspace): Generator<ListedImages> {
  for (const { id: targetId, characterImages, appearanceVariants } of workspace.characters) {
    const target = { targetType: 'character', targetId } as const
    yield { ...target, collectionKey: 'character_images', images: characterImages }
    for (const { id: collectionId, images } of appearanceVariants) {
      yield { ...target, collectionKey: 'character_appearance_variant_images', collectionId, images }
    }
  }
  for (const { id: targetId, sceneImages, colorPaletteImages } of workspace.sceneLocations) {
    const target = { targetType: 'scene_location', targetId } as const
    yield { ...target, collectionKey: 'scene_images', images: sceneImages }
    yield { ...target, collectionKey: 'scene_color_palette_images', images: colorPaletteImages }
  }
  for (const { id: targetId, spatialBlueprint } of workspace.sceneFamilies) {
    const target = { targetType: 'scene_family', targetId } as const
    const { blueprintImages, cleanBlueprintImages } = spatialBlueprint
    yield { ...target, collectionKey: 'scene_family_blueprint_images', images: blueprintImages }
    yield { ...target, collectionKey: 'scene_family_clean_blueprint_images', images: cleanBlueprintImages }
  }
  for (const { id: targetId, propImages } of workspace.propItems) {
    yield { targetType: 'prop_item', targetId, collectionKey: 'prop_images', images: propImages }
  }
}

/** By project, the paths whose files the cloud has deleted and nobody has uploaded since, with the ids of the files. */
function readDeletedFiles(db: SqliteDatabase): Map<string, Map<string, string>> {
  const rows = statement(
    db,
    `SELECT project_id, local_path, asset_entity_id FROM cloud_sync_asset_versions AS version
      WHERE (project_id, asset_entity_id) IN (SELECT project_id, entity_id FROM cloud_sync_entities
          WHERE entity_type = 'asset' AND deleted = 1 AND dirty = 0)
        AND NOT EXISTS (SELECT 1 FROM cloud_sync_assets AS asset
          WHERE asset.project_id = version.project_id AND asset.local_path = version.local_path)`,
  ).all()
  const projects = new Map<string, Map<string, string>>()
  for (const row of rows) {
    const projectId = cellText(row.project_id)
    const paths = projects.get(projectId) ?? new Map<string, string>()
    projects.set(projectId, paths.set(cellText(row.local_path), cellText(row.asset_entity_id)))
  }
  return projects
}

export const readDeletedFilePaths = (db: SqliteDatabase, projectId: string): string[] => [
  ...(readDeletedFiles(db).get(projectId)?.keys() ?? []),
]

/** Finds the references and hides them. Writes nothing. */
export function inferWorkspaceImageDeletionsFromAssetTombstones(
  db: SqliteDatabase,
  payload: WorkspacePayload,
): DeletedImageReference[] {
  return [...readDeletedFiles(db)].flatMap(([projectId, deleted]) => {
    const workspace = payload.workspaces[projectId]
    const references = [...(workspace ? imageListsOf(workspace) : [])].flatMap(({ images, ...list }) =>
      asList(images).flatMap((image, position) => {
        const localPath = slashedPath(image)
        const assetEntityId = deleted.get(localPath)
        if (!assetEntityId || !isManagedImagePath(localPath)) return []
        return [{ projectId, ...list, position, localPath, assetEntityId }]
      }),
    )
    const found = references.filter(({ targetId }) => !hasUnsentChanges(db, projectId, targetId))
    const imagePaths = found.map(({ localPath }) => localPath)
    setWorkspaceImageDeletionQuarantine(db, { projectId, imagePaths, pending: true })
    return found
  })
}

function operationIdOf(reference: DeletedImageReference): string {
  const { targetType, targetId, collectionKey, collectionId = '', position, assetEntityId } = reference
  const place = [targetType, targetId, collectionKey, collectionId, position].join('\0')
  return `legacy:${assetEntityId}:${createHash('sha256').update(place).digest('hex').slice(0, 16)}`
}

function noteReference(db: SqliteDatabase, reference: DeletedImageReference): void {
  const { projectId, targetType, targetId, collectionKey, collectionId, position, localPath, assetEntityId } = reference
  const operationId = operationIdOf(reference)
  upsertWorkspaceImageDeletionJournal(db, {
    operationId,
    projectId,
    targetType,
    targetId,
    imageCollections: [collectionKey],
    collectionId,
    removedAssets: [{ assetId: assetEntityId, localPath }],
  })
  insertFreeRow(
    db,
    { name: 'cloud_sync_legacy_image_reconciliation', key: ['operation_id'] },
    {
      operation_id: operationId,
      project_id: projectId,
      asset_entity_id: assetEntityId,
      local_path: localPath,
      target_type: targetType,
      target_id: targetId,
      collection_key: collectionKey,
      collection_id: collectionId ?? '',
      position,
      created_at: nowIso(),
      updated_at: nowIso(),
    },
  )
}

/** The change is one like any other, and goes to the cloud with the next run. */
function removeFromRow(db: SqliteDatabase, references: readonly DeletedImageReference[]): void {
  const [{ projectId, targetType, targetId }] = references as [DeletedImageReference]
  const key: Row = { project_id: projectId, id: targetId }
  const removed = new Set(references.map(({ localPath }) => localPath))
  const changed = Object.entries(selectRow(db, TABLE_OF[targetType], key) ?? {}).flatMap(([column, cell]) => {
    const stored = column.endsWith('_json') ? parseJson(cell) : undefined
    const next = withoutListedImages(stored, removed)
    return next === stored ? [] : [[column, JSON.stringify(next)] as const]
  })
  if (changed.length > 0) updateRow(db, TABLE_OF[targetType], { ...key, ...Object.fromEntries(changed) })
}

export function persistWorkspaceImageTombstoneReconciliation(
  db: SqliteDatabase,
  references: readonly DeletedImageReference[],
): void {
  inTransaction(db, () => {
    for (const reference of references) noteReference(db, reference)
    const byRecord = new Map<string, DeletedImageReference[]>()
    for (const reference of references) {
      const key = [reference.projectId, reference.targetType, reference.targetId].join('\0')
      byRecord.set(key, [...(byRecord.get(key) ?? []), reference])
    }
    for (const ofRecord of byRecord.values()) removeFromRow(db, ofRecord)
  })
}
