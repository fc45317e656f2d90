// What a report says, worked out for the panel and for the readable file alike.
import { titleMatchesEpisode } from '@shared/episodes/episode-titles'
import { formatKnowledgeDateTime } from '@shared/knowledge/labels'
import { isExecutionCheck } from '@shared/review/guards'
import type {
  ShortDramaReviewBatchReport,
  ShortDramaReviewCheck,
  ShortDramaReviewDiagnostic,
} from '@shared/review/types'
import { withNamedUnits } from '@shared/text/unit-titles'
import { groupBy } from '@shared/values'

type Report = ShortDramaReviewBatchReport

/** The titles of episodes, joined for a sentence. */
export type EpisodeNames = (...chapterIds: string[]) => string

const SEVERITY_ORDER = ['critical', 'warning', 'hint']

function groupTitleOf(check: ShortDramaReviewCheck): string {
  if (check.method === 'deterministic') return '本地规则'
  return isExecutionCheck(check) && check.group === 'range' ? '范围通读' : '逐集审阅'
}

/** The model's checks first: they are the ones that can be unfinished. */
export const checkGroupsOf = ({ checks }: Report) => [
  ...groupBy(
    checks.toSorted((a, b) => a.method.localeCompare(b.method)),
    groupTitleOf,
  ),
]

export function checkMetrics(check: ShortDramaReviewCheck): string[] {
  const made = [`卡片 ${check.actionableCount}`, `跨集 ${check.diagnosticCount}`]
  const suppressed = `抑制 ${check.suppressedCount}`
  if (!isExecutionCheck(check)) return [...made, suppressed]
  return [`校验 ${check.validatedCount}`, ...made, `合并 ${check.mergedCount}`, suppressed]
}

export const CHECK_TRUNCATED = '本专项达到安全上限，报告存在明确截断；不能把未返回内容视为没有问题。'

export function checkFacts(check: ShortDramaReviewCheck, report: Report, names: EpisodeNames): string[][] {
  const verified = report.schemaVersion === 2 && isExecutionCheck(check) ? check : undefined
  const times = [verified?.startedAt, verified?.completedAt]
  return Object.entries({
    失败或恢复原因: verified?.error,
    安全上限: verified?.truncated && CHECK_TRUNCATED,
    真实覆盖: `${check.checkedChapterIds.length}/${report.chapterIds.length} 集`,
    候选去向: checkMetrics(check).join(' · '),
    已覆盖分集: names(...check.checkedChapterIds),
    未覆盖分集: names(...check.missingChapterIds),
    执行时间: times.some(Boolean) && times.map((time) => (time ? formatKnowledgeDateTime(time) : '…')).join(' → '),
    任务标识: verified?.taskId,
  }).flatMap(([label, value]) => (value ? [[label, value]] : []))
}

export function episodeRowsOf(report: Report) {
  const completed = new Set(report.completedChapterIds)
  const gaps = report.checks.map(({ label, missingChapterIds }) => ({ label, ids: new Set(missingChapterIds) }))
  return report.chapterIds.map((chapterId) => {
    const missing = gaps.filter(({ ids }) => ids.has(chapterId)).map(({ label }) => label)
    const isCompleted = completed.has(chapterId)
    return {
      chapterId,
      isCompleted,
      coverage: missing.length ? `缺少：${missing.join('、')}` : '全部已覆盖',
      result: isCompleted ? `${report.actionableFindingIdsByChapter[chapterId]?.length ?? 0} 张卡` : '未生成结果',
    }
  })
}

/** The gravest first. A decision does not move a diagnostic from under the author's pointer. */
export const diagnosticsOf = ({ diagnostics }: Report) =>
  diagnostics.toSorted((a, b) => SEVERITY_ORDER.indexOf(a.severity) - SEVERITY_ORDER.indexOf(b.severity))

/** Its episodes may have got other numbers and names since. */
export function withPresentEpisodes(
  diagnostic: ShortDramaReviewDiagnostic,
  titleOf: (chapterId: string) => string | undefined,
) {
  const { chapterIds, chapterTitles } = diagnostic
  const presentOf = (title: string) =>
    titleOf(chapterIds[chapterTitles.findIndex((former) => titleMatchesEpisode(former, title))] ?? '') ?? title
  const present = (_: string, value: unknown) => {
    if (typeof value !== 'string') return value
    return chapterTitles.includes(value) ? presentOf(value) : withNamedUnits(value, presentOf)
  }
  return JSON.parse(JSON.stringify(diagnostic, present)) as ShortDramaReviewDiagnostic
}

/** The one thing that the author should do now. `waitingCards` is absent while nobody knows how many are left. */
export function nextStepOf(report: Report, waitingCards?: number): string {
  const { state, summary, diagnostics, creativeProposals } = report
  const waiting = creativeProposals.filter(({ status }) => status === 'pending').length
  const open = diagnostics.filter(({ status }) => status === 'open').length
  if (waiting) return `${waiting} 个补设方案等你批准`
  if (open) return `先决定 ${open} 个跨集问题`
  if (state === 'running') return '已审完的分集现在就可以处理'
  if (summary.incompleteCheckCount) return `还有 ${summary.incompleteCheckCount} 项检查没有完成`
  const hasCards = summary.actionableCount > 0 || diagnostics.some(({ status }) => status === 'converted')
  if (!hasCards) return '本轮没有留下要处理的问题'
  return waitingCards === 0 ? '没有待处理的修改卡了' : '到各集里处理修改卡'
}

export function summaryLineOf({ summary }: Report): string {
  const episodes = `完成 ${summary.completedChapterCount}/${summary.totalChapterCount} 集`
  const diagnostics = summary.diagnosticCount ? ` · ${summary.diagnosticCount} 个跨集问题` : ''
  return `${episodes} · ${summary.actionableCount} 张修改卡${diagnostics}`
}

export function proposalPartsOf(proposal: Report['creativeProposals'][number], names: EpisodeNames) {
  const where = (text: string, ids: string[]) => (ids.length ? `${text} · ${names(...ids)}` : text)
  return Object.entries({
    准备新增的事实: proposal.newFacts.map((one) => where(one.fact, one.affectedChapterIds)),
    准备调整的既有事实: proposal.changedExistingFacts.map((one) =>
      where(`${one.before} → ${one.after}`, one.affectedChapterIds),
    ),
    各集承担的修复作用: proposal.plannedEdits.map(({ chapterId, purpose }) => `${names(chapterId)}：${purpose}`),
    后文冲突风险: proposal.risks,
  }).filter(([, lines]) => lines.length)
}

export const auditGroupsOf = ({ auditEvents }: Report) => [...groupBy(auditEvents, ({ reason }) => reason)]
