// The words that all screens of long-text jobs share.
import type { LongTextUsage } from '@shared/long-text-decomposition/records'
import type { LongTextJobStatus, LongTextUnitStatus } from '@shared/long-text-decomposition/vocabulary'

const LONG_TEXT_PHASES = [
  { key: 'reading', label: '并行阅读' },
  { key: 'registry', label: '身份核对' },
  { key: 'integration', label: '专题整合' },
  { key: 'coverage', label: '覆盖检查' },
] as const

const OTHER_PHASES: Record<string, string> = {
  read: '并行阅读',
  prepare: '准备来源',
  preparing: '准备来源',
  done: '自动处理完成',
  review: '审核采纳',
  adaptation: '改编整合',
  characters: '角色整合',
  scenes: '场景整合',
  props: '道具整合',
}

export const LONG_TEXT_JOB_LABELS: Record<LongTextJobStatus, string> = {
  queued: '排队中',
  running: '执行中',
  pausing: '正在暂停',
  paused: '已暂停',
  awaiting_review: '等待审核',
  completed: '已完成',
  blocked: '需要处理',
  failed: '失败',
  cancelled: '已取消',
}

/** Of attempts, too. */
export const LONG_TEXT_UNIT_LABELS: Record<LongTextUnitStatus, string> = {
  pending: '待执行',
  running: '执行中',
  receiving: '接收中',
  validating: '校验中',
  saving: '保存中',
  done: '已完成',
  failed: '失败',
  interrupted: '已中断',
  submission_unknown: '待核实',
  cancelled: '已取消',
  superseded: '已拆分',
}

export function longTextPhaseLabel(phase: string): string {
  return LONG_TEXT_PHASES.find(({ key }) => key === phase)?.label ?? OTHER_PHASES[phase] ?? phase
}

export function longTextStateText({ status, phase }: { status: LongTextJobStatus; phase: string }): string {
  return `${LONG_TEXT_JOB_LABELS[status]} · ${longTextPhaseLabel(phase)}`
}

export function longTextUsageLabel(usage: LongTextUsage): string {
  const part = (before: string, value: number | undefined, after = '') =>
    value === undefined ? '' : `${before} ${value.toLocaleString()} ${after}`.trim()
  const parts = [
    part('输入', usage.inputTokens),
    part('输出', usage.outputTokens),
    part('缓存', usage.cachedInputTokens),
    part('思考', usage.reasoningTokens),
    part('', usage.cost, usage.currency),
  ]
  return parts.filter(Boolean).join(' · ') || '用量尚未返回'
}
