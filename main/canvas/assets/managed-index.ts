import { createHash } from 'node:crypto'
import {
  type CanvasAssetReference,
  MAX_ASSET_ENTITY_IDS,
  MAX_ASSET_LABEL_LENGTH,
  MAX_MANAGED_ASSETS,
} from '@shared/canvas/asset-reference'
import { cachedFor, groupBy, pickFields, uniqueBy } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type AssetCandidate, candidatesForWorkspace } from './candidates'
import { searchAliasesFor } from './search-aliases'

/** The media of a project, each file once. */
export interface ManagedAssetIndex {
  /** Says all that the index was made from. */
  revision: string
  assets: CanvasAssetReference[]
  /** As the files are stored, those included for which the list has no room. */
  sourceByAssetId: ReadonlyMap<string, string>
  /** All that use a file. Its record names only so many of them. */
  entityIdsByAssetId: ReadonlyMap<string, ReadonlySet<string>>
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** The same on every start: canvases keep these ids. */
const assetIdOf = (projectId: string, { kind, source }: AssetCandidate) =>
  `asset-${sha256([projectId, kind, source].join('\0')).slice(0, 34)}`

const managedAssetRevision = cachedFor((workspace: ProjectWorkspace): string =>
  JSON.stringify({
    characters: pickFields(
      workspace.characters,
      'id',
      'name',
      'characterImages',
      'appearanceVariants',
      'avatar',
      'voiceReference',
      'voiceReferenceHistory',
    ),
    scenes: pickFields(workspace.sceneLocations, 'id', 'name', 'sceneImages'),
    props: pickFields(workspace.propItems, 'id', 'name', 'propImages'),
    chapters: workspace.chapters.flatMap(({ id, assetAssociationOverrides: { temporaryImages } }) =>
      temporaryImages.length ? { id, images: pickFields(temporaryImages, 'id', 'name', 'path') } : [],
    ),
  }),
)

function buildManagedAssetIndex(projectId: string, workspace: ProjectWorkspace): ManagedAssetIndex {
  const found = groupBy(candidatesForWorkspace(projectId, workspace), (candidate) => assetIdOf(projectId, candidate))
  const entityIdsByAssetId = new Map(
    [...found].map(([assetId, uses]) => [assetId, new Set(uses.flatMap(({ entityId }) => entityId || []))]),
  )

  function toAsset([assetId, uses]: [string, AssetCandidate[]]): CanvasAssetReference {
    const { kind, category, label, source } = uses[0]!
    const entityIds = [...entityIdsByAssetId.get(assetId)!]
    const appearances = uniqueBy(
      uses.flatMap(({ appearance }) => appearance ?? []),
      ({ characterId, appearanceId, role }) => [characterId, appearanceId, role].join('\0'),
    )
    const asset: CanvasAssetReference = {
      assetId,
      kind,
      category,
      label: label.slice(0, MAX_ASSET_LABEL_LENGTH),
      referenceUrl: `/api/vq/assets/${encodeURIComponent(assetId)}`,
      sha256: sha256(source),
      ...(entityIds.length && { graphEntityIds: entityIds.slice(0, MAX_ASSET_ENTITY_IDS) }),
      ...(appearances.length && { characterAppearances: appearances }),
    }
    return { ...asset, searchAliases: searchAliasesFor(asset) }
  }

  return {
    revision: managedAssetRevision(workspace),
    assets: [...found].slice(0, MAX_MANAGED_ASSETS).map(toAsset),
    sourceByAssetId: new Map([...found].map(([assetId, [first]]) => [assetId, first!.source])),
    entityIdsByAssetId,
  }
}

/** Every save makes a new workspace, but few of them touch its media. */
export function createManagedAssetIndexes() {
  const latest = new Map<string, ManagedAssetIndex>()
  return function managedAssetIndexForProject(projectId: string, workspace: ProjectWorkspace): ManagedAssetIndex {
    const known = latest.get(projectId)
    if (known?.revision === managedAssetRevision(workspace)) return known
    const index = buildManagedAssetIndex(projectId, workspace)
    latest.set(projectId, index)
    return index
  }
}
