import type { AssetEntityType } from '@shared/images/types'

export interface FeishuAuthSession {
  status: string
  connected: boolean
  /** "missing_permission" makes the next authorisation ask for everything again. */
  permissionStatus: string
  message: string
}

export interface FeishuAuthResult {
  /** "success", "failed", "cancelled" or "expired"; anything else while the user has not finished. */
  status: string
  authSession?: FeishuAuthSession
  message: string
}

export const PUBLISH_COUNTS = ['created', 'updated', 'skipped', 'softDeleted', 'imageFailed'] as const
export type FeishuPublishCounts = Record<(typeof PUBLISH_COUNTS)[number], number>

export interface FeishuPublishJob {
  id: string
  status: string
  stage: string
  errorMessage?: string
  result?: { tables: FeishuPublishCounts[] }
}

/** Told to every page, of which each shows one project. */
export interface FeishuPublishProgress extends FeishuPublishJob {
  projectId: string
}

export const isFeishuJobRunning = (job: FeishuPublishJob | null) =>
  ['preparing', 'awaiting_assets', 'queued', 'publishing'].includes(job?.status ?? '')

export const hasFeishuJobEnded = ({ status }: FeishuPublishJob) => ['succeeded', 'partial', 'failed'].includes(status)

export interface FeishuPublishingBinding {
  id: string
  baseUrl: string
}

export interface FeishuPublishingStatus {
  enabled: boolean
  message: string
  binding: FeishuPublishingBinding | null
  latestJob: FeishuPublishJob | null
}

export interface FeishuImportCounts {
  processedRows: number
  totalRows: number
  processedImages: number
  totalImages: number
  /** Downloaded or reused. */
  succeededImages: number
  skippedImages: number
  failedImages: number
  unmatchedRows: number
}

export const NO_IMPORT_COUNTS: Readonly<FeishuImportCounts> = {
  processedRows: 0,
  totalRows: 0,
  processedImages: 0,
  totalImages: 0,
  succeededImages: 0,
  skippedImages: 0,
  failedImages: 0,
  unmatchedRows: 0,
}

export interface FeishuAssetImportTableProgress extends FeishuImportCounts {
  libraryType: AssetEntityType
  tableName: string
  status: 'pending' | 'running' | 'completed' | 'needs_review'
}

export interface FeishuAssetImportProgress extends FeishuImportCounts {
  projectId: string
  phase: 'resolving' | 'reading' | 'importing' | 'completed' | 'failed'
  status: 'running' | 'succeeded' | 'partial' | 'failed'
  message: string
  tables: FeishuAssetImportTableProgress[]
  currentTable?: AssetEntityType
  currentAssetName?: string
}

export function firstImportProgress(projectId: string): FeishuAssetImportProgress {
  const message = '正在解析飞书资产来源链接…'
  return { ...NO_IMPORT_COUNTS, projectId, phase: 'resolving', status: 'running', message, tables: [] }
}

export type FeishuTableSummary = Record<
  'rows' | 'created' | 'updated' | 'images' | 'skippedImages' | 'failedImages',
  number
>

export interface FeishuRemovals {
  removedCharacters: number
  removedCharacterVariants: number
  removedCharacterRelationships: number
  removedOrganizationMemberships: number
  removedScenes: number
  removedProps: number
  removedSceneFamilies: number
  removedEmptySceneFamilies: number
}

export interface FeishuAssetImportSummary extends FeishuRemovals {
  tables: Record<AssetEntityType, FeishuTableSummary>
  unmatchedRows: { table: string; name: string }[]
  /** The rows that were left out since the author has deleted what they bring. */
  deletedRows: string[]
  warnings: string[]
}

export function isImportIncomplete({ tables, unmatchedRows, warnings }: FeishuAssetImportSummary): boolean {
  return unmatchedRows.length + warnings.length > 0 || Object.values(tables).some(({ failedImages }) => failedImages)
}
