import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { isAutomaticTeamGraphParentEntityType } from '@shared/cloud-sync/entity-types'

interface PushPlan {
  primary: WorkspaceEntityChange[]
  /** To be sent once the cloud has the primary changes, which may take the last reference to these files away. */
  deferredAssetDeletes: WorkspaceEntityChange[]
}

/**
 * Every machine gives an outline item of a drama an episode if it has none. So the item comes after its episode, and goes
 * before it: another machine may read between two patches.
 */
function aroundEpisodes({ entityType, op }: WorkspaceEntityChange): number {
  if (entityType !== 'outline_item') return 0
  return op === 'delete' ? -1 : 1
}

/** In the cloud a file exists before anything refers to it, and for as long as something does. */
export function partitionWorkspacePatchesForReferenceSafePush(
  changes: readonly WorkspaceEntityChange[],
  { deferAssetDeletes = false } = {},
): PushPlan {
  const isUpload = ({ entityType, op }: WorkspaceEntityChange) => entityType === 'asset' && op === 'upsert'
  const isFileDeletion = ({ entityType, op }: WorkspaceEntityChange) => entityType === 'asset' && op === 'delete'
  const records = changes.filter((change) => !isUpload(change)).sort((a, b) => aroundEpisodes(a) - aroundEpisodes(b))
  const uploadsFirst = [...changes.filter(isUpload), ...records]
  const others = uploadsFirst.filter((change) => !isFileDeletion(change))
  const mayRelease = others.some(({ entityType }) => isAutomaticTeamGraphParentEntityType(entityType))
  if (!mayRelease && !deferAssetDeletes) return { primary: uploadsFirst, deferredAssetDeletes: [] }
  return { primary: others, deferredAssetDeletes: changes.filter(isFileDeletion) }
}
