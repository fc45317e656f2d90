// What is known here of the library that a team keeps in the cloud.
import type { SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, flag, integer, settled, text, textOr } from '@main/workspace/rows/codec'
import { selectRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { CLOUD_ASSET_STATES, type CloudAssetState, type WorkspaceAssetLibrarySnapshot } from '@shared/images/types'
import { asList, choice, isRecord, parseJson } from '@shared/values'

const MEDIA = { name: 'cloud_asset_media', key: ['project_id', 'id'] }
const CACHE = { name: 'cloud_asset_media_cache', key: ['project_id', 'cloud_media_id'] }

const common = { id: text, projectId: text, revision: integer, deleted: flag, updatedAt: text }

interface Common {
  id: string
  projectId: string
  revision: number
  deleted: boolean
  updatedAt: string
}

interface CloudAssetNode extends Common {
  type: string
  role: string
  parentAssetId: string
  name: string
  description: string
  tagsJson: string
  workspaceBindingJson: string
}

const nodeCodec = defineCodec<CloudAssetNode>({
  ...common,
  type: text,
  role: textOr('root'),
  parentAssetId: text,
  name: text,
  description: text,
  tagsJson: textOr('[]'),
  workspaceBindingJson: text,
})

export interface CloudAssetMedium extends Common {
  assetNodeId: string
  mediaType: string
  purpose: string
  storageKey: string
  sha256: string
  mime: string
  size: number
  mediaOrder: number
  /** Where it lay on the machine that uploaded it. */
  sourceLocalPath: string
  /** A signed address, or a path on the cloud. */
  url: string
}

const mediumCodec = defineCodec<CloudAssetMedium>({
  ...common,
  assetNodeId: text,
  mediaType: text,
  purpose: text,
  storageKey: text,
  sha256: text,
  mime: text,
  size: integer,
  mediaOrder: integer,
  sourceLocalPath: text,
  url: text,
})

interface CloudGraphAssetRef extends Common {
  graphEntityType: string
  graphEntityId: string
  assetNodeId: string
  assetMediaId: string
  variantId: string
  usage: string
  sortOrder: number
  isCover: boolean
}

const refCodec = defineCodec<CloudGraphAssetRef>({
  ...common,
  graphEntityType: text,
  graphEntityId: text,
  assetNodeId: text,
  assetMediaId: text,
  variantId: text,
  usage: text,
  sortOrder: integer,
  isCover: flag,
})

function withParsedFields(node: CloudAssetNode) {
  const binding = parseJson(node.workspaceBindingJson)
  const tags = asList(parseJson(node.tagsJson))
  return { ...node, tags, ...(isRecord(binding) && { workspaceBinding: binding }) }
}

/** Without what has been deleted. */
export function readWorkspaceAssetLibrarySnapshot(
  db: SqliteDatabase,
  localProjectId: string,
): WorkspaceAssetLibrarySnapshot {
  const rows = (table: string, order: string) =>
    statement(db, `SELECT * FROM ${table} WHERE project_id = ? AND deleted = 0 ORDER BY ${order}`).all(localProjectId)
  return {
    nodes: rows('cloud_asset_nodes', 'updated_at, id').map((row) => withParsedFields(nodeCodec.fromRow(row))),
    media: rows('cloud_asset_media', 'asset_node_id, media_order, id').map((row) => ({ ...mediumCodec.fromRow(row) })),
    refs: rows('cloud_graph_asset_refs', 'graph_entity_type, graph_entity_id, sort_order, id').map((row) => ({
      ...refCodec.fromRow(row),
    })),
  }
}

export function readCloudAssetMedium(
  db: SqliteDatabase,
  localProjectId: string,
  cloudMediaId: string,
): CloudAssetMedium | undefined {
  const row = selectRow(db, MEDIA, { project_id: localProjectId, id: cloudMediaId })
  return row && !row.deleted ? mediumCodec.fromRow(row) : undefined
}

/** The library had another type for it than its bytes have. */
export function correctMediumMime(db: SqliteDatabase, { projectId, id }: CloudAssetMedium, mime: string): void {
  updateRow(db, MEDIA, { project_id: projectId, id, mime })
}

/** The copy of a medium on this machine. */
export interface CloudAssetMediaCacheEntry {
  projectId: string
  cloudProjectId: string
  cloudMediaId: string
  sha256: string
  localPath: string
  state: CloudAssetState
  revision: number
  lastError: string
  updatedAt: string
}

const cacheCodec = defineCodec<CloudAssetMediaCacheEntry>({
  projectId: text,
  cloudProjectId: text,
  cloudMediaId: text,
  sha256: text,
  localPath: text,
  state: settled((state) => choice(state, CLOUD_ASSET_STATES, 'unavailable')),
  revision: integer,
  lastError: text,
  updatedAt: text,
})

export function readCloudAssetMediaCache(
  db: SqliteDatabase,
  localProjectId: string,
  cloudMediaId: string,
): CloudAssetMediaCacheEntry | undefined {
  const row = selectRow(db, CACHE, { project_id: localProjectId, cloud_media_id: cloudMediaId })
  return row && cacheCodec.fromRow(row)
}

export const upsertCloudAssetMediaCache = (db: SqliteDatabase, entry: CloudAssetMediaCacheEntry): void =>
  upsertRow(db, CACHE, cacheCodec.toRow(entry))
