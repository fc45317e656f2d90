// A job's asset result in the form that the extraction panels know.
import { type AssetExtractionPayload, emptyExtractionPayload } from '@shared/extraction/candidates'
import type { LongTextIdentity } from '@shared/extraction/review/rows'
import type { AssetExtractionRecord, AssetExtractionType } from '@shared/extraction/types'
import { ASSET_EXTRACTION_MODES, type AssetExtractionStatus, type AssetExtractionView } from '@shared/extraction/view'
import type { CandidateIdentity, PayloadGroup } from '@shared/long-text-decomposition/assets/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { asList, choice, isRecord, recordList, type UnknownRecord } from '@shared/values'
import { isLongTextJobActive } from '../jobs'
import { longTextStateText } from '../labels'

const GROUPS: readonly PayloadGroup[] = ['characters', 'appearances', 'scenes', 'sceneFamilies', 'props']

/** What the projection adds to a row. */
export interface RowIdentity extends LongTextIdentity {
  longTextIdentityId: string
  longTextEvidenceIds: string[]
  /** A scene's family, or a look's character. */
  longTextFamilyIdentityId?: string
  previousAssetId?: string
  previousAssetRevision?: string
}

type LongTextAssetProjection = {
  [Group in PayloadGroup]: (AssetExtractionPayload[Group][number] & RowIdentity)[]
}

type StoredIdentity = CandidateIdentity & Pick<RowIdentity, 'previousAssetId' | 'previousAssetRevision'>

const isText = (value: unknown) => typeof value === 'string'

function isIdentity(entry: UnknownRecord): entry is UnknownRecord & StoredIdentity {
  const { path, entityId, evidenceIds, parentEntityId, knownName, previousAssetId, previousAssetRevision } = entry
  const optional = [parentEntityId, knownName, previousAssetId, previousAssetRevision].filter(
    (value) => value !== undefined,
  )
  return Array.isArray(evidenceIds) && [path, entityId, ...evidenceIds, ...optional].every(isText)
}

function rowIdentity(identity: StoredIdentity | undefined): RowIdentity {
  if (!identity) throw new Error('资产成果缺少稳定身份映射，已保留在任务详情中，尚未送入审核。')
  const { entityId, evidenceIds, parentEntityId, knownName, previousAssetId, previousAssetRevision } = identity
  return {
    longTextIdentityId: entityId,
    longTextEvidenceIds: evidenceIds,
    ...(parentEntityId && { longTextFamilyIdentityId: parentEntityId }),
    ...(knownName && { knownName }),
    ...(previousAssetId && previousAssetRevision && { previousAssetId, previousAssetRevision }),
  }
}

/** The rows were checked by the host before it stored them. */
const byGroup = (rowsOf: (group: PayloadGroup) => unknown[]) =>
  Object.fromEntries(GROUPS.map((group) => [group, rowsOf(group)])) as LongTextAssetProjection

export function readLongTextAssetProjection(data: unknown): LongTextAssetProjection | null {
  if (!isRecord(data) || !isRecord(data.assetPayload)) return null
  const { assetPayload, assetReviewSidecar } = data
  const { candidateIdentities } = isRecord(assetReviewSidecar) ? assetReviewSidecar : data
  const identities = new Map(
    recordList(candidateIdentities)
      .filter(isIdentity)
      .map((identity) => [identity.path, identity]),
  )
  return byGroup((group) =>
    asList(assetPayload[group]).map((row, index) =>
      isRecord(row) ? { ...row, ...rowIdentity(identities.get(`${group}.${index}`)) } : row,
    ),
  )
}

export function selectPendingAssetProjection(projection: LongTextAssetProjection, pendingPaths: readonly string[]) {
  const unmatched = new Set(pendingPaths)
  const pending = byGroup((group) => projection[group].filter((_, index) => unmatched.delete(`${group}.${index}`)))
  if (unmatched.size) throw new Error('自动入库回执包含无效的待审核候选')
  if (GROUPS.some((group) => pending[group].some((row) => !row?.longTextIdentityId)))
    throw new Error('待审核候选缺少稳定身份')
  return pending
}

export interface ProjectedResult {
  projection: LongTextAssetProjection
  processedChapters: AssetExtractionRecord[]
  /** The stretches of text that were read. */
  readCount: number
}

function statusOf(job: LongTextJobSummary): AssetExtractionStatus {
  if (isLongTextJobActive(job)) return 'running'
  return job.status === 'awaiting_review' || job.status === 'completed' ? 'completed' : 'paused'
}

export function createLongTextExtractionView(
  job: LongTextJobSummary,
  assetType: AssetExtractionType,
  result?: ProjectedResult,
): AssetExtractionView {
  const { id, projectId, revision, status, error, counts, configuration } = job
  const progress = result
    ? { total: result.readCount, success: result.readCount, failed: 0, pending: 0 }
    : { total: counts.total, success: counts.saved, failed: counts.failed, pending: counts.pending + counts.active }
  return {
    ...{ id, projectId, revision, assetType, error },
    ...progress,
    mode: choice(configuration.assetExtractionMode, ASSET_EXTRACTION_MODES, 'full'),
    status: statusOf(job),
    description: longTextStateText(job),
    payload: result?.projection ?? emptyExtractionPayload(),
    rawPropCount: result?.projection.props.length ?? 0,
    processedChapters: result?.processedChapters ?? [],
    startedAt: job.createdAt,
    reviewPending: result !== undefined && status !== 'completed',
    blocked: status === 'blocked' || status === 'cancelled',
    autoDescriptionMode: configuration.autoDescriptionMode === true,
  }
}
