import type { ShortDramaReviewBatchReport as Report, ShortDramaReviewDiagnostic } from '@shared/review/types'

const TIME = new Date(0).toISOString()

export function aReport(batchId: string, more: Partial<Report> = {}): Report {
  const lists = { diagnostics: [], checks: [], repairBundles: [], creativeProposals: [], auditEvents: [] }
  return {
    createdAt: TIME,
    updatedAt: TIME,
    ...lists,
    schemaVersion: 2,
    batchId,
    projectId: 'p1',
    scope: 'ten-chapters',
    mode: 'standard',
    state: 'completed',
    chapterIds: ['c1'],
    completedChapterIds: [],
    actionableFindingIdsByChapter: {},
    summary: {} as Report['summary'],
    retention: { detailTruncated: false, retainedAuditEventCount: 0, omittedAuditEventCount: 0 },
    ...more,
  }
}

export function anOpenDiagnostic(title: string): ShortDramaReviewDiagnostic {
  const lists = { chapterIds: [], evidence: [], repairTargets: [], convertedFindingIds: [] }
  const judgement = { id: 'd', severity: 'hint', category: 'hook', status: 'open', statusUpdatedAt: TIME }
  return { ...lists, ...judgement, title } as unknown as ShortDramaReviewDiagnostic
}
