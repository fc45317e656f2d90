import { SHA256 } from '@shared/images/associations'
import { ASSET_ENTITY_TYPES, type AssetEntityType, type WorkspaceAssetLibrarySnapshot } from '@shared/images/types'
import { asText, isOneOf, type UnknownRecord, uniqueBy } from '@shared/values'

/** A picture of the project's cloud library that an episode can take as a reference. */
export interface EpisodeCloudLibraryRow {
  /** Of the media. */
  id: string
  linkId: string
  nodeId: string
  /** The character, scene or prop that it belongs to. */
  entityId: string
  kind: AssetEntityType
  sha256: string
  revision: number
  kindLabel: string
  name: string
  /** Empty when the media has no address of the studio's own. */
  preview: string
}

const KIND_LABELS: Record<AssetEntityType, string> = { character: '角色', scene: '场景', prop: '道具' }
const MEDIA_PATH = /^\/m\/[\w-]{1,191}(?:\?ticket=[\w.]+)?$/

const byId = (records: readonly UnknownRecord[]) => new Map(records.map((record) => [asText(record.id), record]))

/** Links that cannot be used give no row. */
export function episodeCloudLibraryRows(snapshot?: WorkspaceAssetLibrarySnapshot | null): EpisodeCloudLibraryRow[] {
  if (!snapshot) return []
  const [nodes, media] = [byId(snapshot.nodes), byId(snapshot.media)]
  const rows = snapshot.refs.flatMap((link): EpisodeCloudLibraryRow[] => {
    const [id, linkId, nodeId] = [asText(link.assetMediaId), asText(link.id), asText(link.assetNodeId)]
    const [entityId, kind] = [asText(link.graphEntityId), link.graphEntityType]
    const picture = media.get(id)
    if (!isOneOf(kind, ASSET_ENTITY_TYPES) || !id || !linkId || !nodeId || !entityId) return []
    if (picture?.mediaType !== 'image' || picture.deleted === true) return []
    const sha256 = asText(picture.sha256).toLowerCase()
    const revision = Number(picture.revision ?? 0)
    if (!SHA256.test(sha256) || !Number.isSafeInteger(revision) || revision < 0) return []
    const name = asText(nodes.get(nodeId)?.name) || id
    const preview = MEDIA_PATH.exec(asText(picture.url))?.[0] ?? ''
    return [{ id, linkId, nodeId, entityId, kind, sha256, revision, kindLabel: KIND_LABELS[kind], name, preview }]
  })
  return uniqueBy(rows, ({ id, nodeId }) => JSON.stringify([id, nodeId]))
}
