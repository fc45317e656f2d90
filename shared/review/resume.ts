// What a run freezes at its start, and how a run that did not end is found, described and taken up again.
import type { SourceMark } from '@shared/chapters/source-mark'
import { isRecord, timeAfter, trimmedText } from '@shared/values'
import type { ShortDramaReviewContextSnapshot } from './basis'
import { executionChecksOf, isUnderWay } from './batch-report'
import { RANGE_SPECIALTIES } from './checks'
import type { ShortDramaReviewBatchReport, ShortDramaReviewCheckpoint, StoredReviewBatchReport } from './types'

type Report = ShortDramaReviewBatchReport

export interface ChapterReviewConfiguration extends Pick<Report, 'scope' | 'mode' | 'specialty' | 'chapterIds'> {
  contextSnapshot: ShortDramaReviewContextSnapshot
}

export interface FrozenEpisode {
  chapterId: string
  title: string
  summary: string
  /** Plain text, never empty. */
  sourceText: string
  sourceContentHash: SourceMark
}

export interface ReviewBatchSnapshot {
  schemaVersion: 1
  configuration: ChapterReviewConfiguration
  chapters: FrozenEpisode[]
}

const isFrozenEpisode = (value: unknown) =>
  isRecord(value) && [value.chapterId, value.sourceText, value.sourceContentHash].every((text) => trimmedText(text))

function isReviewBatchSnapshot(value: unknown): value is ReviewBatchSnapshot {
  if (!isRecord(value) || value.schemaVersion !== 1 || !isRecord(value.configuration)) return false
  return Array.isArray(value.chapters) && value.chapters.every(isFrozenEpisode)
}

export function snapshotAmong(checkpoints: readonly ShortDramaReviewCheckpoint[]): ReviewBatchSnapshot | undefined {
  const payload = checkpoints.find(({ stage }) => stage === 'batch:snapshot')?.payload
  return isReviewBatchSnapshot(payload) ? payload : undefined
}

export const isUnfinished = ({ schemaVersion, state }: Report) => schemaVersion === 2 && state !== 'completed'

/** Of reports from the newest to the oldest. A newer run over all of its episodes has taken a run's place. */
function findStanding<Kept extends StoredReviewBatchReport>(
  reports: readonly Kept[],
  isWanted: (report: Kept) => boolean,
): Kept | undefined {
  return reports.find((report, index) => {
    const isRepeatedBy = (newer: Kept) => report.chapterIds.every((id) => newer.chapterIds.includes(id))
    return isWanted(report) && !reports.slice(0, index).some(isRepeatedBy)
  })
}

export const unfinishedAmong = <Kept extends StoredReviewBatchReport>(reports: readonly Kept[]): Kept | undefined =>
  findStanding(reports, ({ schemaVersion, state }) => schemaVersion === 2 && state !== 'completed')

/** The completed run whose findings across episodes still wait for the author. */
export const undecidedAmong = <Kept extends StoredReviewBatchReport>(reports: readonly Kept[]): Kept | undefined =>
  findStanding(
    reports.filter(({ state }) => state === 'completed'),
    ({ diagnostics = [] }) => diagnostics.some(({ status }) => status === 'open'),
  )

/** An unfinished run over the episode comes first, so that it can be continued; then the run that made its review. */
export function selectChapterReviewBatchForLoad(
  chapterId: string,
  sessionBatchId: string | undefined,
  latest: Pick<Report, 'batchId' | 'state' | 'chapterIds'> | null,
): string | undefined {
  const holding = latest?.chapterIds.includes(chapterId) ? latest : undefined
  return holding && holding.state !== 'completed' ? holding.batchId : sessionBatchId || holding?.batchId
}

export function describeResume(report: Report, checkpoints: readonly ShortDramaReviewCheckpoint[]) {
  if (!snapshotAmong(checkpoints)) {
    return { canResume: false, text: '已完成结果仍保留，但旧批次没有完整冻结快照，不能安全续跑。' }
  }
  const count = (...stages: string[]) => checkpoints.filter(({ stage }) => stages.includes(stage)).length
  const specialties = count(...RANGE_SPECIALTIES.map(({ id }) => `range:${id}`))
  const finished = `${report.completedChapterIds.length} 集最终结果`
  const saved = report.specialty
    ? ` ${finished}、${count('episode:dialogue-doctor')} 集台词语义结果；本地卡片编译会从最近安全检查点继续。`
    : ` ${specialties} 个范围专项、${finished}、${count('episode:story')} 集剧情阶段、${count('episode:language')} 集语言阶段。`
  return { canResume: true, text: `可从本地继续：已保存${saved}` }
}

export function wasInterrupted({ state, repairBundles }: Report): boolean {
  return state === 'running' || repairBundles.some(({ status }) => status === 'generating-findings')
}

/** For a report that says work is under way while nothing works on it. */
export function settleInterruptedWork(report: Report): void {
  for (const bundle of report.repairBundles.filter(({ status }) => status === 'generating-findings')) {
    bundle.status = bundle.childFindingIds.length ? 'partially-applied' : 'planning'
    bundle.error = '应用已退出，旧请求无法继续；已完成子卡仍保留，可继续生成缺失子卡。'
    bundle.updatedAt = timeAfter(bundle.updatedAt)
  }
  if (report.state !== 'running') return
  report.state = 'partial-failure'
  for (const check of executionChecksOf(report).filter(isUnderWay)) {
    check.status = 'recovering'
    check.error = '应用已重启；本地检查点已保留，点击“继续未完成审阅”将从最近完成阶段续跑。'
    check.completedAt = undefined
  }
}

/** The store lets a check fall back from failed or cancelled only under a new task id. */
export function reopenForResume(report: Report, taskId: string): void {
  report.state = 'running'
  for (const check of executionChecksOf(report)) {
    if (check.status === 'completed' || check.status === 'pending') continue
    Object.assign(check, { status: 'running', taskId, error: undefined, completedAt: undefined })
  }
}
