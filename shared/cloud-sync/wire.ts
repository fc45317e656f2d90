// What host and cloud say to each other under /api/desktop/workspace-sync/. The host reads every answer defensively; the
// cloud builds its answers from these types.
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { WorkspaceCloudEntity, WorkspaceEntityChange } from './entities'
import type { TeamWorkspaceWriteScope } from './scopes'

/** List name to the ids of its records: `chapters`, `outlineVolumes`, `plotThreads` … It stands outside every hash. */
export type CloudListOrder = Record<string, string[]>

/** The names of a team's volumes by id. They go with the published chapters that lie in them. */
export type VolumeTitles = Record<string, string>

export interface CloudProjectRecord {
  cloudProjectId: string
  localProjectId: string
  ownerType: CloudOwnerType
  ownerId: string
  publisherUserId: string
  lastPushedById: string
  title: string
  projectKind: string
  revision: number
  updatedAt: string
  /** Set while the project is in the recycle bin. */
  deletedAt?: string | null
  /** The last one that a machine has sent. */
  listOrder?: CloudListOrder
  volumeTitles?: VolumeTitles
}

export interface BootstrapAnswer {
  projects: CloudProjectRecord[]
}

/** An image deletion that the cloud reports to every machine. */
export interface CloudImageDeletion {
  operationId: string
  assetId: string
  localPath: string
  targetType: string
  targetId: string
  imageCollections: string[]
  status: string
}

/** One page of changes, or all pages merged. */
export interface CloudWorkspaceProjectChanges {
  projects: CloudProjectRecord[]
  entities: WorkspaceCloudEntity[]
  imageDeletions: CloudImageDeletion[]
  cursor: string
  nextCursor: string
  nextRevision: number
  hasMore: boolean
  /** The cloud came back from a copy, and has lost what the position in the request was told by. */
  isRestored?: boolean
}

export interface ImportLocalProjectRequest {
  schemaVersion: number
  ownerType: CloudOwnerType
  localProjectId: string
  title: string
  projectKind: string
  entities: WorkspaceCloudEntity[]
  listOrder?: CloudListOrder
  clientTime: string
}

export interface ImportLocalProjectAnswer {
  cloudProjectId: string
  ownerType: CloudOwnerType
  ownerId: string
  revision: number
  cursor: string
  /** The cloud already holds an import of this local project. */
  alreadyExists?: boolean
}

export interface PatchRequest {
  schemaVersion: number
  baseRevision: number
  /** The cloud answers a repeated operation as it did the first time. */
  operationId: string
  changes: WorkspaceEntityChange[]
  listOrder?: CloudListOrder
  volumeTitles?: VolumeTitles
  clientTime: string
  ownerType: CloudOwnerType
  /** For team projects only. */
  writeScope?: TeamWorkspaceWriteScope
}

/** Two versions of one record, neither of which was made from the other. */
export interface CloudReportedConflict {
  conflictId: string
  entityType: string
  entityId: string
  /** The revision that the refused change was based on. */
  baseRevision: number
  localPayload: unknown
  remotePayload: unknown
  localDeleted: boolean
  remoteDeleted: boolean
}

export interface PatchAnswer {
  accepted: Pick<WorkspaceEntityChange, 'entityType' | 'entityId' | 'payloadHash'>[]
  conflicts: CloudReportedConflict[]
  /** After the patch. */
  revision: number
  cloudProjectId: string
  cursor: string
}

export interface ResolveConflictRequest {
  resolution: 'local' | 'remote'
}

export interface ResolveConflictAnswer {
  /** When the cloud's version has changed again. */
  conflicts?: CloudReportedConflict[]
  entity?: WorkspaceCloudEntity
  cloudProjectId: string
  revision: number
}

/** One version of a team's work that can be brought back. */
export interface CloudProjectHistory {
  id: string
  revision: number
  createdAt: string
  createdByName: string
  /** How many records it changed. */
  entityCount: number
  /** Of the chapters among them. An older cloud does not tell. */
  chapterTitles?: string[]
  chapterIds?: string[]
}

export interface HistoriesAnswer {
  histories: CloudProjectHistory[]
}

/** One file of a project; the cloud keeps one record per project and path. */
export interface WorkspaceAssetCandidate {
  /** The id of the `asset` entity. */
  id: string
  projectId: string
  kind: string
  localPath: string
  entityId: string
}

export interface AssetContent {
  sha256: string
  size: number
  mime: string
}

export type SignUploadRequest = WorkspaceAssetCandidate & AssetContent

export interface SignUploadAnswer {
  /** The object is in storage already. */
  alreadyUploaded?: boolean
  uploadUrl?: string
  method?: string
  headers?: Record<string, string>
  assetId: string
  objectKey: string
}

export interface CommitAssetRequest extends SignUploadRequest {
  assetId: string
  objectKey: string
}

export interface CommitAssetAnswer extends AssetContent {
  assetId: string
  objectKey: string
  objectVersionId: string
  updatedAt: string
}

export interface ResolvedAsset extends WorkspaceAssetCandidate, AssetContent {
  /** "active", "deleted", "purged" … */
  status: string
  assetId: string
  objectKey: string
  updatedAt: string
  /** For a deleted one. */
  operationId?: string
  targetType?: string
  targetId?: string
  imageCollections?: string[]
}

export interface ResolveAssetsAnswer {
  assets: ResolvedAsset[]
}

export interface AssetDownloadAnswer extends Partial<AssetContent> {
  signedUrl?: string
  mimeType?: string
  /** Seconds. */
  expiresIn?: number
}

export const TEAM_PRODUCTION_EVENT_TYPES = [
  'collaboration_role_changed',
  'work_item_changed',
  'lease_changed',
  'revision_published',
  'comment_changed',
  'final_review_changed',
] as const

/** One event of the realtime stream, sent as a "data:" line. */
export interface WorkspaceRealtimeEvent {
  eventId: string
  /** The stream position after it. */
  cursor: string
  type: 'workspace_patch_available' | (typeof TEAM_PRODUCTION_EVENT_TYPES)[number]
  /** Whose action caused it. */
  deviceId?: string
  cloudProjectId: string
  payload?: {
    archived?: boolean
    changedEntities?: Pick<WorkspaceEntityChange, 'entityType' | 'entityId'>[]
    [field: string]: unknown
  }
}
