// Who names which picture: the records, the cloud's files and the journal of deletions.
import type { SqliteDatabase } from '@main/support/sqlite'
import { columnOf, filesOfRow } from '@shared/images/file-fields'
import { normalizeWorkspaceImagePaths, slashedPath } from '@shared/images/references'
import { asText, parseJson, recordList, scalarText, type UnknownRecord } from '@shared/values'

export const IMAGE_FILE = /\.(?:avif|gif|jpe?g|png|webp)$/i

export interface CloudCopy {
  assetId: string
  assetEntityId: string
  objectKey: string
  cloudSha256: string
  cloudSize: number
  cloudMime: string
}

export interface ImageReference {
  projectId: string
  localPath: string
  targetType: string
  targetId: string
  collectionKey: string
  sourceKinds: Set<string>
  /** The picture was deleted, and its file must not be found again. */
  isProtected: boolean
}

type Place = Omit<ImageReference, 'sourceKinds' | 'isProtected'>

export const placeKey = ({ projectId, localPath, targetType, targetId, collectionKey }: Place): string =>
  [projectId, localPath, targetType, targetId, collectionKey].join('\0')

interface CollectedReferences {
  references: Map<string, ImageReference>
  /** By project and path. */
  cloudCopies: Map<string, CloudCopy>
}

export const fileKey = (projectId: string, localPath: string) => `${projectId}\0${localPath}`

export function addReference(
  { references }: Pick<CollectedReferences, 'references'>,
  place: Place,
  sourceKind: string,
  isProtected = false,
): void {
  const localPath = slashedPath(place.localPath)
  if (!localPath.startsWith('assets/projects/') || !IMAGE_FILE.test(localPath)) return
  const key = placeKey({ ...place, localPath })
  const known = references.get(key) ?? { ...place, localPath, sourceKinds: new Set(), isProtected: false }
  known.sourceKinds.add(sourceKind)
  known.isProtected ||= isProtected
  references.set(key, known)
}

const CARD_TABLES = { character: 'characters', scene_location: 'scene_locations', prop_item: 'prop_items' }

/** Of all projects, or of those given. */
export function collectWorkspaceReferences(
  db: SqliteDatabase,
  projectIds: ReadonlySet<string> | undefined,
): CollectedReferences {
  const collected: CollectedReferences = { references: new Map(), cloudCopies: new Map() }
  const hasTable = db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?")
  function rowsOf(table: string): UnknownRecord[] {
    if (!hasTable.get(table)) return []
    const rows = recordList(db.prepare(`SELECT * FROM ${table}`).all())
    return projectIds ? rows.filter((row) => projectIds.has(asText(row.project_id))) : rows
  }
  const add = (row: UnknownRecord, place: Omit<Place, 'projectId'>, sourceKind: string, isProtected?: boolean) =>
    addReference(collected, { projectId: asText(row.project_id), ...place }, sourceKind, isProtected)

  for (const [targetType, table] of Object.entries(CARD_TABLES)) {
    for (const row of rowsOf(table)) {
      for (const { path, field, entry } of filesOfRow(targetType, row)) {
        const isInLook = field.at.includes('.')
        const collectionKey = isInLook ? `appearance_variant:${scalarText(entry.id)}` : (field.collection ?? field.at)
        const place = { localPath: asText(path), targetType, targetId: asText(row.id), collectionKey }
        add(row, place, `${table}.${columnOf(field).replace('_json', '')}`)
      }
    }
  }
  for (const row of rowsOf('cloud_sync_assets')) {
    const localPath = asText(row.local_path)
    const place = { localPath, targetType: 'unknown', targetId: '', collectionKey: 'cloud_asset' }
    add(row, place, 'cloud_sync_assets')
    collected.cloudCopies.set(fileKey(asText(row.project_id), localPath), {
      assetId: asText(row.asset_id),
      assetEntityId: asText(row.asset_entity_id) || asText(row.asset_id),
      objectKey: asText(row.object_key),
      cloudSha256: asText(row.sha256),
      cloudSize: Number(row.size),
      cloudMime: asText(row.mime),
    })
  }
  for (const row of rowsOf('cloud_sync_image_deletions')) {
    const targetType = asText(row.target_type)
    const target = {
      targetType: Object.hasOwn(CARD_TABLES, targetType) ? targetType : 'unknown',
      targetId: asText(row.target_id),
    }
    const collectionKey = `deletion_journal:${normalizeWorkspaceImagePaths(parseJson(row.image_collections_json)).join(',')}`
    for (const localPath of normalizeWorkspaceImagePaths(parseJson(row.removed_images_json))) {
      const sourceKind = `cloud_sync_image_deletions:${asText(row.state) || 'unknown'}`
      add(row, { ...target, localPath, collectionKey }, sourceKind, true)
    }
  }
  return collected
}
