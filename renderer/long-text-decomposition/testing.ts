import type { LongTextJobSummary, LongTextUnitRecord } from '@shared/long-text-decomposition/records'
import { EPOCH_ISO } from '@shared/values'

const MODEL = { modelId: 'model', contextWindow: 128_000, maxOutputTokens: 8000 }

export function aJob(members: Partial<LongTextJobSummary> = {}): LongTextJobSummary {
  return {
    ...{ id: 'ltd_1', projectId: 'p1', title: '全部资产提取', status: 'running', phase: 'reading' },
    ...{ engineVersion: 1, generation: 1, revision: 1, lastSequence: 1, maxAttempts: 3 },
    ...{ createdAt: EPOCH_ISO, updatedAt: EPOCH_ISO, usage: {}, configuration: {} },
    source: { id: 'source', revision: '1', hash: 'hash', chapterCount: 1, characterCount: 3 },
    goals: ['characters', 'scenes', 'props'],
    models: { reading: MODEL, integration: MODEL },
    counts: { total: 1, pending: 0, active: 0, saved: 1, failed: 0, interrupted: 0, unknown: 0, cancelled: 0 },
    ...members,
  } as LongTextJobSummary
}

export function aUnit(id: string, members: Partial<LongTextUnitRecord> = {}): LongTextUnitRecord {
  return {
    ...{ id, jobId: 'ltd_1', title: id, inputHash: '', updatedAt: EPOCH_ISO },
    ...{ priority: 0, attemptCount: 1, dependsOn: [], chunkIds: [], resultIds: [] },
    kind: 'reading',
    modelRole: 'reading',
    status: 'done',
    ...members,
  }
}

type Row = [row: object, entityId: string, parentEntityId?: string]

/** The data of a final asset result. */
export function anAssetResult(topic: string, groups: Record<string, Row[]>, unresolved: string[] = []) {
  const entries = Object.entries(groups)
  const candidateIdentities = entries.flatMap(([group, rows]) =>
    rows.map(([, entityId, parentEntityId], at) => ({
      path: `${group}.${at}`,
      entityId,
      parentEntityId,
      evidenceIds: ['e'],
    })),
  )
  return {
    topic,
    assetReviewWriteEligible: true,
    assetPayload: Object.fromEntries(entries.map(([group, rows]) => [group, rows.map(([row]) => row)])),
    assetReviewSidecar: { candidateIdentities, unresolvedClusters: [{ entityIds: unresolved }] },
  }
}
