/*
 * Merges the media that a workspace lists into one record for each kind and stored path, and keeps
 * the latest index of each project. A read compares the revision, a JSON text of media fields, and
 * hands back the known index while the text is equal. Otherwise the candidates are walked in order
 * and merged by asset id, and entity ids and aliases are added at the end. The list and the map
 * share their reference objects, so a change through one is seen through the other.
 */
import { sha256Of } from '@main/support/file-digests'
import {
  type CanvasAssetReference,
  type CanvasCharacterAppearance,
  MAX_ASSET_ENTITY_IDS,
  MAX_ASSET_LABEL_LENGTH,
  MAX_MANAGED_ASSETS,
} from '@shared/canvas/asset-reference'
import { cachedFor, pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type AssetCandidate, candidatesForWorkspace } from './candidates'
import { searchAliasesFor } from './search-aliases'

export interface ManagedAsset {
  /** As the file is stored. */
  source: string
  /** All that use the file. Its record names only so many of them. */
  entityIds: ReadonlySet<string>
  reference: CanvasAssetReference
}

/** The media of a project, each file once. */
export interface ManagedAssetIndex {
  /** Says all that the index was made from. */
  revision: string
  /**
   * In the order in which the files were first listed, up to MAX_MANAGED_ASSETS.
   */
  assets: CanvasAssetReference[]
  /** By asset id, those included for which the list has no room. */
  byId: ReadonlyMap<string, ManagedAsset>
}

/** The same on every start: canvases keep these ids. */
export const managedAssetId = (projectId: string, kind: AssetCandidate['kind'], source: string) =>
  `asset-${sha256Of([projectId, kind, source].join('\0')).slice(0, 34)}`

/**
 * Chapters without added images leave no trace in the text. The project id is not in it, so
 * revisions can be compared only within one project.
 */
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

/**
 * Category and label come from the first candidate of a file; later ones add only users and
 * appearances. The digest is that of the stored source string, not of the file's bytes.
 */
function newAsset(assetId: string, { kind, category, label, source }: AssetCandidate) {
  const reference: CanvasAssetReference = {
    assetId,
    kind,
    category,
    label: label.slice(0, MAX_ASSET_LABEL_LENGTH),
    referenceUrl: `/api/vq/assets/${encodeURIComponent(assetId)}`,
    sha256: sha256Of(source),
  }
  return { source, entityIds: new Set<string>(), reference }
}

function addAppearance(reference: CanvasAssetReference, added: CanvasCharacterAppearance): void {
  const appearances = (reference.characterAppearances ??= [])
  // Names are not compared, so the first one stays. The role is, so a picture can be both a look
  // and the avatar of one character.
  const isKnown = appearances.some(
    ({ characterId, appearanceId, role }) =>
      characterId === added.characterId && appearanceId === added.appearanceId && role === added.role,
  )
  if (!isKnown) appearances.push(added)
}

function buildManagedAssetIndex(projectId: string, workspace: ProjectWorkspace): ManagedAssetIndex {
  const byId = new Map<string, ReturnType<typeof newAsset>>()
  for (const listed of candidatesForWorkspace(projectId, workspace)) {
    // Trimmed before hashing, or a stray space would give the same file a second id.
    const candidate = { ...listed, source: listed.source.trim() }
    if (!candidate.source) continue
    const assetId = managedAssetId(projectId, candidate.kind, candidate.source)
    const asset = byId.get(assetId) ?? newAsset(assetId, candidate)
    byId.set(assetId, asset)
    if (candidate.entityId) asset.entityIds.add(candidate.entityId)
    if (candidate.appearance) addAppearance(asset.reference, candidate.appearance)
  }

  // Assets past the limit stay in the map, but without graph ids and aliases.
  const assets = [...byId.values()].slice(0, MAX_MANAGED_ASSETS).map(({ entityIds, reference }) => {
    if (entityIds.size) reference.graphEntityIds = [...entityIds].slice(0, MAX_ASSET_ENTITY_IDS)
    // Aliases come last, when all appearances of the asset have been gathered.
    reference.searchAliases = searchAliasesFor(reference)
    return reference
  })
  return { revision: managedAssetRevision(workspace), assets, byId }
}

/** Every save makes a new workspace, but few of them touch its media. */
export function createManagedAssetIndexes() {
  // One index for each project: a newer one replaces the older, so saves do not pile up.
  const latest = new Map<string, ManagedAssetIndex>()
  return function managedAssetIndexForProject(projectId: string, workspace: ProjectWorkspace): ManagedAssetIndex {
    const known = latest.get(projectId)
    if (known?.revision === managedAssetRevision(workspace)) return known
    const index = buildManagedAssetIndex(projectId, workspace)
    latest.set(projectId, index)
    return index
  }
}
