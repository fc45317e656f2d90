// The report as a file that a writers' room can read: decisions first, bookkeeping last.
import { formatKnowledgeDateTime } from '@shared/knowledge/labels'
import type {
  ChapterReviewSession,
  ShortDramaReviewBatchReport,
  ShortDramaReviewDiagnostic,
  ShortDramaReviewFinding,
} from '@shared/review/types'
import { REPAIR_BUNDLE_STATUS_LABELS, repairRoleLabel } from '@shared/review/vocabulary'
import { collapseWhitespace } from '@shared/text/plain-text'
import * as labels from '../labels'
import * as overview from './overview'

type Report = ShortDramaReviewBatchReport
type Block = string | false | undefined

const bullets = (lines: Block[]) => lines.flatMap((line) => (line ? `- ${collapseWhitespace(line)}` : [])).join('\n')
const section = (heading: string, blocks: Block[]) => (blocks.some(Boolean) ? [heading, ...blocks] : [])

function table(head: string[], rows: (string | number)[][]): string {
  const line = (cells: (string | number)[]) =>
    `| ${cells.map((cell) => collapseWhitespace(String(cell)).replaceAll('|', '\\|')).join(' | ')} |`
  return rows.length ? [head, head.map(() => '---'), ...rows].map(line).join('\n') : ''
}

function diagnosticBlocks(report: Report, one: ShortDramaReviewDiagnostic, names: overview.EpisodeNames): Block[] {
  const { disposition, status } = one
  const dismissal = status === 'dismissed' && disposition
  const proposals = report.creativeProposals.filter(({ diagnosticId }) => diagnosticId === one.id)
  const bundles = report.repairBundles.filter(({ diagnosticId }) => diagnosticId === one.id)
  return [
    `### 【${labels.SEVERITY_LABELS[one.severity]}】${one.title}`,
    one.explanation,
    bullets([
      `状态：${labels.DIAGNOSTIC_STATUS_LABELS[status]}`,
      dismissal && `理由：${labels.DISMISS_REASON_LABELS[dismissal.reason] ?? dismissal.reason} ${dismissal.comment}`,
      `涉及：${names(...one.chapterIds)}（${labels.specialtyLabel(one.specialtyId)}）`,
      one.rootCause !== one.explanation && `根源：${one.rootCause}`,
      one.impact !== one.explanation && `影响：${one.impact}`,
      ...one.evidence.map(
        ({ chapterId, evidence }) => `证据 · ${chapterId ? names(chapterId) : '关联分集'}：“${evidence}”`,
      ),
      ...one.repairTargets.map((to) => `修复 · ${names(to.chapterId)}（${repairRoleLabel(to.role)}）：${to.purpose}`),
      ...bundles.map(
        (bundle) => `修复包：${REPAIR_BUNDLE_STATUS_LABELS[bundle.status]}，${bundle.childFindingIds.length} 张子卡`,
      ),
    ]),
    ...proposals.flatMap((proposal) => [
      `#### 创意补设方案 · ${labels.PROPOSAL_STATUS_LABELS[proposal.status]}`,
      proposal.objective,
      proposal.rationale,
      ...overview.proposalPartsOf(proposal, names).flatMap(([title, lines]) => [`**${title}**`, bullets(lines)]),
    ]),
  ]
}

const cardBlocks = (card: ShortDramaReviewFinding): Block[] => [
  `**${card.title}**（${labels.cardLabel(card)}${card.status === 'stale' ? '，正文已改，无法定位' : ''}）`,
  card.explanation,
  bullets([
    card.sourceText && `原文：“${card.sourceText}”`,
    card.kind === 'replace'
      ? `改为：${card.replacementText ? `“${card.replacementText}”` : '删去这一处'}`
      : card.replacementText && `参考写法：“${card.replacementText}”`,
  ]),
]

/** An episode that was reviewed again has other cards since, and a deleted one none. */
function describeLostCards({ actionableFindingIdsByChapter: ids }: Report, held: readonly ShortDramaReviewFinding[]) {
  const known = new Set(held.map(({ id }) => id))
  const lost = new Set(
    Object.values(ids)
      .flat()
      .filter((id) => !known.has(id)),
  ).size
  return lost > 0 && `另有 ${lost} 张修改卡没有列出：它们所在的分集后来重新审阅过，或者已删除。`
}

function emotionBlocks({ emotionRhythm }: Report, names: overview.EpisodeNames): Block[] {
  const rows = emotionRhythm?.ledger.map((one) => [
    names(one.chapterId),
    labels.PHASE_LABELS[one.phase],
    `${one.intensity}/10`,
    `${one.rewardKind || '无明确回报'} · ${labels.REWARD_LABELS[one.rewardStrength]}`,
    `${one.entryState} → ${one.endingState}`,
  ])
  return [bullets(emotionRhythm?.alerts ?? []), table(['分集', '阶段', '强度', '回报', '处境变化'], rows ?? [])]
}

function checkBlocks(report: Report): Block[] {
  const rows = report.checks.map((check) => [
    check.label,
    labels.checkStatusLabel(check, report.schemaVersion),
    `${check.checkedChapterIds.length}/${report.chapterIds.length} 集`,
    [`候选 ${check.candidateCount}`, ...overview.checkMetrics(check)].join(' / '),
  ])
  const troubles = report.checks.flatMap((check) =>
    'taskId' in check
      ? [check.error, check.truncated && overview.CHECK_TRUNCATED].map((text) => text && `${check.label}：${text}`)
      : [],
  )
  return [table(['检查', '状态', '覆盖', '候选去向'], rows), bullets(troubles)]
}

/** `sessions` hold the cards of the episodes. */
export function buildReadableReport(
  report: Report,
  sessions: readonly Pick<ChapterReviewSession, 'chapterId' | 'findings'>[],
  projectTitle: string,
  names: overview.EpisodeNames,
): string {
  const { scope, state, createdAt, retention } = report
  const waitingCards = sessions.flatMap(({ findings }) => findings).filter(({ status }) => status === 'pending').length
  const episodes = overview.episodeRowsOf(report).map((row) => [names(row.chapterId), row.result, row.coverage])
  const audit = overview
    .auditGroupsOf(report)
    .flatMap(([reason, events]) => [
      `### ${labels.AUDIT_REASON_LABELS[reason]}（${events.length}）`,
      bullets(
        events.map((one) => `${one.chapterId ? names(one.chapterId) : '当前分集'} · ${one.title}：${one.detail}`),
      ),
    ])
  const blocks = [
    `# 《${projectTitle}》短剧 AI 审阅检查报告`,
    bullets([
      `${labels.reviewTypeLabel(report)} · ${labels.SCOPE_LABELS[scope]} · ${labels.BATCH_STATE_LABELS[state]}`,
      `开始于 ${formatKnowledgeDateTime(createdAt)}`,
      overview.summaryLineOf(report),
      `下一步：${overview.nextStepOf(report, waitingCards)}`,
    ]),
    ...section(
      '## 跨集问题',
      overview.diagnosticsOf(report).flatMap((one) => diagnosticBlocks(report, one, names)),
    ),
    ...section('## 修改卡', [
      ...sessions.flatMap(({ chapterId, findings }) =>
        section(`### ${names(chapterId)}`, findings.flatMap(cardBlocks)),
      ),
      describeLostCards(
        report,
        sessions.flatMap(({ findings }) => findings),
      ),
    ]),
    ...section('## 情绪节奏', emotionBlocks(report, names)),
    ...section('## 各集结果', [table(['分集', '结果', '覆盖'], episodes)]),
    ...section('## 检查记录', checkBlocks(report)),
    ...section('## 没有做成修改卡的建议与运行记录', audit),
    retention.detailTruncated && `另有 ${retention.omittedAuditEventCount} 条较早的记录因保存上限没有保留。`,
  ]
  return `${blocks.filter(Boolean).join('\n\n')}\n`
}
