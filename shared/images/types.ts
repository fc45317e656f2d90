import type { UnknownRecord } from '@shared/values'

export const ASSET_ENTITY_TYPES = ['character', 'scene', 'prop'] as const
export type AssetEntityType = (typeof ASSET_ENTITY_TYPES)[number]

export interface CloudAssetMediaReference {
  /** The local project whose team binding owns the library. */
  projectId: string
  mediaId: string
}

export interface EpisodeTemporaryImage {
  id: string
  name: string
  path: string
  createdAt: string
}

export const CLOUD_ASSET_STATES = ['ready', 'downloading', 'stale', 'unavailable'] as const
export type CloudAssetState = (typeof CLOUD_ASSET_STATES)[number]

export interface ChapterCloudAssetRef {
  cloudProjectId: string
  cloudNodeId: string
  cloudMediaId: string
  sha256: string
  revision: number
  /** This and `state` belong to this machine and are not synced. */
  localCachePath?: string
  state?: CloudAssetState
  graphEntityType?: AssetEntityType
  graphEntityId?: string
  label?: string
}

export interface EpisodeImageOverride {
  /** `character:<id>`, `scene:<id>` or `prop:<id>`. */
  assetKey: string
  imagePath: string
  /** Only together with `documentId`; without both, the choice holds for the whole episode. */
  segmentText?: string
  documentId?: string
}

/** Stored, hashed and compared as JSON text: the order of the fields matters, and so does an absent `imageOverrides`. */
export const CHAPTER_ASSET_ID_KEYS = [
  'includedCharacterIds',
  'excludedCharacterIds',
  'includedSceneLocationIds',
  'excludedSceneLocationIds',
  'includedPropItemIds',
  'excludedPropItemIds',
] as const

export interface ChapterAssetAssociationOverrides extends Record<(typeof CHAPTER_ASSET_ID_KEYS)[number], string[]> {
  temporaryImages: EpisodeTemporaryImage[]
  cloudAssetRefs: ChapterCloudAssetRef[]
  imageOverrides?: EpisodeImageOverride[]
}

export interface PropCharacterLinks {
  /** The first of `characterIds`, or empty. */
  characterId: string
  characterIds: string[]
}

export interface WebEpisodeCloudImages {
  projectId: string
  chapterId: string
  cloudAssetRefs: ChapterCloudAssetRef[]
  associationRevision: number
  webEnabled: boolean
}

/** Null takes the medium out of the episode. */
export interface EpisodeCloudImageChange {
  mediaId: string
  reference: ChapterCloudAssetRef | null
}

export interface WorkspaceAssetLibrarySnapshot {
  nodes: UnknownRecord[]
  media: UnknownRecord[]
  refs: UnknownRecord[]
}

export const IMAGE_ENTITY_TYPES = ['character', 'scene_location', 'scene_family', 'prop_item'] as const
export type ImageEntityType = (typeof IMAGE_ENTITY_TYPES)[number]

export interface ImageOwner {
  projectId: string
  entityType: ImageEntityType
  entityId: string
}

export type AssetImageVariant = 'thumbnail' | 'full'

/** A stored image in a form that a page can show: one of `url` and `dataUrl`. */
export interface AssetImageRead {
  url?: string
  dataUrl?: string
  /** Until when the page may keep it. */
  expiresAt?: string
  /** What it weighs in the page's cache, where its address is short. */
  cacheBytes?: number
}

export interface ImageExportOutcome {
  directoryPath: string
  exportedCount: number
  failedCount: number
  filePaths: string[]
  failures: { name: string; error: string }[]
}

export interface CharacterAssetFailure {
  name: string
  type: 'image' | 'voice'
  error: string
}

export interface CharacterExportOutcome extends Omit<ImageExportOutcome, 'filePaths' | 'failures'> {
  exportedImageCount: number
  exportedVoiceCount: number
  failures: CharacterAssetFailure[]
}

export type CloudMediaHistoryItem = {
  id: string
  projectId: string
  model: string
  createdAt: string
  completedAt: string | null
  previewUrl: string
} & (
  | { kind: 'image'; targetType: string; targetId: string; requestKind: string | null }
  | { kind: 'video'; provider: string }
)
