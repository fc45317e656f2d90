// The words of the review's pages and of its readable report.
import { SEVERITY_LABELS } from '@renderer/chapter-studio/first-draft/audit-view'
import { RANGE_SPECIALTIES } from '@shared/review/checks'
import type { ShortDramaReviewBatchReport, ShortDramaReviewCheck, ShortDramaReviewFinding } from '@shared/review/types'
import type * as words from '@shared/review/vocabulary'

export { SEVERITY_LABELS }

export const QUALITY_LABELS = { pass: '通过', 'needs-revision': '建议修改', fail: '需要重点修改' }

const CATEGORY_LABELS: Record<words.ReviewCategory, string> = {
  'event-closure': '事件闭环',
  'emotional-reward': '情绪回报',
  'information-or-relationship': '信息与关系',
  hook: '钩子',
  'type-fit': '题材契合',
  continuity: '连续性',
  'project-constraint': '项目约束',
  typo: '错别字',
  wording: '用词',
  punctuation: '标点',
  grammar: '语法',
  dialogue: '台词',
  format: '格式',
  filmable: '可拍性',
}

/** What became of a card, or how much it matters. */
export function cardLabel({ status, severity, category }: ShortDramaReviewFinding): string {
  if (status === 'accepted' || status === 'ignored') return status === 'accepted' ? '已采纳' : '已忽略'
  return `${SEVERITY_LABELS[severity]} · ${CATEGORY_LABELS[category]}`
}

export const SCOPE_LABELS: Record<words.ReviewScope, string> = {
  chapter: '本集',
  'ten-chapters': '连续多集',
  'full-book': '全本',
}

export function reviewTypeLabel({ mode, specialty }: Pick<ShortDramaReviewBatchReport, 'mode' | 'specialty'>): string {
  if (specialty) return '台词医生'
  return mode === 'deep' ? '深度审阅' : '轻量审阅'
}

export const BATCH_STATE_LABELS: Record<words.ReviewBatchState, string> = {
  running: '进行中',
  completed: '已完成',
  'partial-failure': '部分未完成',
  stopped: '已停止',
  failed: '失败',
}

const CHECK_STATUS_LABELS: Record<ShortDramaReviewCheck['status'], string> = {
  completed: '专项已执行、校验并持久化',
  running: '正在执行',
  recovering: '上游异常，正在恢复',
  pending: '等待执行',
  cancelled: '已取消',
  failed: '执行失败',
  complete: '旧版模型自报完成',
  partial: '部分完成',
  'not-applicable': '不适用于本项目',
}

export function checkStatusLabel({ status, method }: ShortDramaReviewCheck, schemaVersion: number): string {
  if (method === 'ai') return schemaVersion === 1 ? '旧版结果，覆盖状态未经独立任务验证' : CHECK_STATUS_LABELS[status]
  if (status === 'completed') return '本地规则已扫描并持久化'
  return status === 'complete' ? '本地规则已扫描' : CHECK_STATUS_LABELS[status]
}

export const specialtyLabel = (id?: string) => RANGE_SPECIALTIES.find((one) => one.id === id)?.label ?? '综合审阅'

export const DIAGNOSTIC_STATUS_LABELS: Record<words.ReviewDiagnosticStatus, string> = {
  open: '待决定',
  acknowledged: '已确认',
  deferred: '暂不处理',
  dismissed: '不是问题',
  converted: '已生成修改卡',
}

export const DISMISS_REASON_LABELS: Record<string, string> = {
  intentional: '这是有意的创作安排',
  'explained-elsewhere': '范围之外的分集已有交代',
  'genre-convention': '题材惯例，观众能够接受',
  misread: 'AI 误读了正文',
  other: '其他理由',
}

export const PROPOSAL_STATUS_LABELS: Record<words.CreativeProposalStatus, string> = {
  pending: '等待批准',
  approved: '已批准',
  rejected: '已拒绝',
}

export const ANCHOR_NOTES: Record<string, string> = {
  ambiguous: '相同原文出现多次，只能定位到本集',
  missing: '只能定位到本集，不能定位到具体文本',
  stale: '正文已变化，需要重新审阅后定位',
}

export const PHASE_LABELS: Record<words.EmotionPhase, string> = {
  setup: '铺垫',
  escalation: '升级',
  payoff: '兑现',
  'new-pressure': '新压力',
  plateau: '平台',
}

export const REWARD_LABELS: Record<words.RewardStrength, string> = {
  none: '无',
  small: '小',
  medium: '中',
  major: '大',
}

export const AUDIT_REASON_LABELS: Record<words.ReviewAuditReason, string> = {
  duplicate: '与已有建议重复',
  merged: '已并入其他卡片',
  overlap: '与其他卡片改到同一处',
  'budget-limit': '超出单集卡片上限',
  'ambiguous-anchor': '原文出现多次，无法定位',
  'invalid-anchor': '正文中找不到所引原文',
  'non-actionable-format': '只涉及排版，不影响拍摄',
  'invalid-output': '建议不完整，无法采纳',
  'specialty-failed': '专项执行失败',
  'reasoning-only': '只有思考过程，已自动重试',
  'empty-final-output': '回答为空，已自动重试',
  'cache-warmup-failed': '缓存预热未完成',
  'synthesis-skipped': '没有跨段汇总',
}

/** Without the number of the rule that it breaks, which stands in the exported report. */
export const diagnosticTitle = ({ title }: { title: string }) => title.replace(/^R\d{3}[\s：:]*(?=\S)/, '')
