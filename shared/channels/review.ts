import type { ScreenplayArtifact } from '@shared/ai/screenplay-artifacts'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import type {
  ChapterReviewSession,
  ReviewCheckpointStage,
  ShortDramaReviewBatchReport,
  ShortDramaReviewCheckpoint,
  ShortDramaReviewDiagnostic,
} from '@shared/review/types'
import { hostEvent, type OfProject, request } from './define'

export type SavedReview = ChapterAddress & Pick<ChapterReviewSession, 'updatedAt'>

interface BatchKey extends OfProject {
  batchId: string
}

interface CheckpointKey extends BatchKey {
  /** Given for an episode's stage, and for no other. */
  chapterId?: string
  stage: ReviewCheckpointStage
}

type CheckpointDeletion =
  CheckpointKey | (BatchKey & ({ allForBatch: true } | { allForChapter: true; chapterId: string }))

export interface DiagnosticUpdate
  extends BatchKey,
    Pick<ShortDramaReviewDiagnostic, 'status' | 'disposition'>,
    Partial<Pick<ShortDramaReviewDiagnostic, 'convertedFindingIds'>> {
  diagnosticId: string
}

type Report = { result: ShortDramaReviewBatchReport }
type ReportIfAny = { result: ShortDramaReviewBatchReport | null }

export const reviewRequests = {
  getLocalChapterReview: request<ChapterAddress, { result: ChapterReviewSession | null }>(
    'plotvane:chapter-review-get',
    '读取本地审阅记录失败',
  ),
  /**
   * A review that names a batch also removes the reports that nothing needs any more. `replaces` is the time of the review
   * that it was built on, or empty without one; a save that would replace any other is refused.
   */
  saveLocalChapterReview: request<
    ChapterAddress & { session: ChapterReviewSession; replaces?: string },
    { result: ChapterReviewSession }
  >('plotvane:chapter-review-save', '保存本地审阅记录失败'),
  deleteLocalChapterReview: request<ChapterAddress, { deleted: boolean }>(
    'plotvane:chapter-review-delete',
    '删除本地审阅记录失败',
  ),
  getLocalChapterReviewBatch: request<BatchKey, ReportIfAny>(
    'plotvane:chapter-review-batch-get',
    '读取审阅批次报告失败',
  ),
  getLatestLocalChapterReviewBatch: request<OfProject, ReportIfAny>(
    'plotvane:chapter-review-batch-latest',
    '读取最近审阅批次失败',
  ),
  /** Leaves out the runs of the dialogue doctor. */
  getLatestLocalDeepChapterReviewBatch: request<OfProject, ReportIfAny>(
    'plotvane:chapter-review-batch-latest-deep',
    '读取最近深度审阅批次失败',
  ),
  /** The deep run that can still be continued, whatever other reviews have run since. */
  getUnfinishedLocalDeepChapterReviewBatch: request<OfProject, ReportIfAny>(
    'plotvane:chapter-review-batch-unfinished-deep',
    '读取未完成的深度审阅失败',
  ),
  /** The deep run that still asks the author something, whatever other reviews have run since. */
  getUndecidedLocalDeepChapterReviewBatch: request<OfProject, ReportIfAny>(
    'plotvane:chapter-review-batch-undecided-deep',
    '读取待处理的深度审阅失败',
  ),
  /**
   * Answers the report as it is stored: merged with the earlier saves, and cut to its limit. `stateBefore` is the state that
   * the page last read or saved; where its report still has it, the stored one stays.
   */
  saveLocalChapterReviewBatch: request<
    OfProject & { report: ShortDramaReviewBatchReport; stateBefore?: ShortDramaReviewBatchReport['state'] },
    Report
  >('plotvane:chapter-review-batch-save', '保存审阅批次报告失败'),
  getLocalChapterReviewCheckpoint: request<CheckpointKey, { result: ShortDramaReviewCheckpoint | null }>(
    'plotvane:chapter-review-checkpoint-get',
    '读取审阅检查点失败',
  ),
  listLocalChapterReviewCheckpoints: request<BatchKey, { result: ShortDramaReviewCheckpoint[] }>(
    'plotvane:chapter-review-checkpoint-list',
    '列出审阅检查点失败',
  ),
  saveLocalChapterReviewCheckpoint: request<
    CheckpointKey & { sourceContentHash?: string; checkpointPayload: unknown },
    { result: ShortDramaReviewCheckpoint }
  >('plotvane:chapter-review-checkpoint-save', '保存审阅检查点失败'),
  deleteLocalChapterReviewCheckpoint: request<CheckpointDeletion, { deleted: boolean } | { deletedCount: number }>(
    'plotvane:chapter-review-checkpoint-delete',
    '删除审阅检查点失败',
  ),
  updateLocalChapterReviewDiagnostic: request<DiagnosticUpdate, Report>(
    'plotvane:chapter-review-diagnostic-update',
    '更新跨集问题失败',
  ),
  /** The one updated last comes first. */
  listScreenplayArtifacts: request<OfProject & { kind?: ScreenplayArtifact['kind'] }, { result: ScreenplayArtifact[] }>(
    'plotvane:screenplay-artifact-list',
    '读取剧本产物失败',
  ),
  deleteScreenplayArtifact: request<OfProject & { artifactId: string }, { deleted: boolean }>(
    'plotvane:screenplay-artifact-delete',
    '删除剧本产物失败',
  ),
}

export const reviewEvents = {
  /** It comes to every page, also to the one that has saved the review. */
  onChapterReviewSaved: hostEvent<SavedReview>('plotvane:chapter-review-saved'),
}
