// The host's review store. Every call fails with the host's sentence.
import { platformApi } from '@renderer/platform/api'
import type { Envelope } from '@shared/channels/define'
import type { DiagnosticUpdate } from '@shared/channels/review'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import type {
  ChapterReviewSession,
  ShortDramaReviewBatchReport,
  ShortDramaReviewCheckpoint,
} from '@shared/review/types'

export type BatchKey = Pick<ShortDramaReviewBatchReport, 'projectId' | 'batchId'>
export type StageKey = Pick<ShortDramaReviewCheckpoint, 'stage'> &
  Partial<Pick<ShortDramaReviewCheckpoint, 'chapterId' | 'sourceContentHash'>>

async function resultOf<Result>(request: Promise<Envelope<{ result: Result }>>, fallback: string): Promise<Result> {
  const answer = await request
  if (!answer.success) throw Object.assign(new Error(answer.error || fallback), { code: answer.code })
  return answer.result
}

export const readSession = ({ projectId, chapterId }: ChapterAddress) =>
  resultOf(platformApi.getLocalChapterReview({ projectId, chapterId }), '读取本地审阅记录失败')

/** `held` is what the review was built on. */
export function saveSession(session: ChapterReviewSession, held: ChapterReviewSession | null) {
  const { projectId, chapterId } = session
  const request = { projectId, chapterId, session, replaces: held?.updatedAt ?? '' }
  return resultOf(platformApi.saveLocalChapterReview(request), '保存本地审阅记录失败')
}

export const readReport = (key: BatchKey) =>
  resultOf(platformApi.getLocalChapterReviewBatch(key), '读取审阅批次报告失败')

export const readLatestReport = (projectId: string) =>
  resultOf(platformApi.getLatestLocalChapterReviewBatch({ projectId }), '读取最近审阅批次失败')

export const readLatestDeepReport = (projectId: string) =>
  resultOf(platformApi.getLatestLocalDeepChapterReviewBatch({ projectId }), '读取最近深度审阅批次失败')

export const readUnfinishedDeepReport = (projectId: string) =>
  resultOf(platformApi.getUnfinishedLocalDeepChapterReviewBatch({ projectId }), '读取未完成的深度审阅失败')

export const readUndecidedDeepReport = (projectId: string) =>
  resultOf(platformApi.getUndecidedLocalDeepChapterReviewBatch({ projectId }), '读取待处理的深度审阅失败')

/** `stateBefore` is the one from which the page has gone on. */
export function saveReport(report: ShortDramaReviewBatchReport, stateBefore: ShortDramaReviewBatchReport['state']) {
  const request = { projectId: report.projectId, report, stateBefore }
  return resultOf(platformApi.saveLocalChapterReviewBatch(request), '保存审阅批次报告失败')
}

export const saveDiagnosticStatus = (update: DiagnosticUpdate) =>
  resultOf(platformApi.updateLocalChapterReviewDiagnostic(update), '更新跨集问题失败')

export const listCheckpoints = (key: BatchKey) =>
  resultOf(platformApi.listLocalChapterReviewCheckpoints(key), '读取审阅恢复点失败')

export const saveCheckpoint = (key: BatchKey, stage: StageKey, checkpointPayload: unknown) =>
  resultOf(platformApi.saveLocalChapterReviewCheckpoint({ ...key, ...stage, checkpointPayload }), '保存审阅检查点失败')

export async function deleteEpisodeCheckpoints(key: BatchKey, chapterId: string): Promise<void> {
  const answer = await platformApi.deleteLocalChapterReviewCheckpoint({ ...key, chapterId, allForChapter: true })
  if (!answer.success) throw new Error(answer.error || '清理分集审阅检查点失败')
}
