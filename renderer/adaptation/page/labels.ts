import type {
  AdaptationCharacter,
  AdaptationLeadRole,
  AdaptationMergeSuggestion,
  AdaptationPlotCard,
  AdaptationReuseMode,
  AdaptationRun,
  AdaptationStageId,
  AdaptationStageStatus,
} from '@shared/adaptation/run-types'
import { stageStatusOf } from '../steps/stage-states'

export const LEAD_ROLE_LABELS: Readonly<Record<AdaptationLeadRole, string>> = {
  'male-lead': '男主',
  'female-lead': '女主',
  'dual-lead': '双主角之一',
  other: '其他主角',
  custom: '不限定',
}

export const REUSE_MODE_LABELS: Readonly<Record<AdaptationReuseMode, string>> = {
  keep: '保留',
  optional: '可选',
  transform: '改写后使用',
  omit: '不使用',
  merge: '已并入其他卡',
}

export const RISK_LABELS: Readonly<Record<AdaptationMergeSuggestion['risk'], string>> = {
  low: '低风险',
  medium: '中等风险',
  high: '高风险',
}

export const DECISIONS = [
  { value: 'keep', label: '保留' },
  { value: 'merge', label: '合并' },
  { value: 'omit', label: '不使用' },
] as const

export const chaptersOf = ({ sourceChapterStart: start, sourceChapterEnd: end }: AdaptationPlotCard): string =>
  `第${start === end ? start : `${start}～${end}`}章`

/** Whoever is neither merged nor left out is kept. */
export const shownDecision = ({ userDecision }: AdaptationCharacter) =>
  userDecision === 'merge' || userDecision === 'omit' ? userDecision : 'keep'

export const STEPS = [
  { id: 'lead', label: '主角' },
  { id: 'stages', label: '阶段与基调' },
  { id: 'plot-cards', label: '剧情卡' },
  { id: 'characters', label: '角色与关系' },
] as const satisfies readonly { id: AdaptationStageId; label: string }[]

export type AdaptationTab = AdaptationStageId | 'completion'

const STATUS_LABELS: Readonly<Record<AdaptationStageStatus, string>> = {
  locked: '未开始',
  running: '分析中',
  'waiting-user': '待确认',
  confirmed: '已确认',
  stale: '需重新确认',
  failed: '失败，可恢复',
}

export const STATUS_MARKS = {
  locked: { fill: 'empty', tone: 'neutral' },
  running: { fill: 'busy', tone: 'primary' },
  'waiting-user': { fill: 'half', tone: 'warning' },
  confirmed: { fill: 'full', tone: 'success' },
  stale: { fill: 'half', tone: 'warning' },
  failed: { fill: 'failed', tone: 'danger' },
} as const

export function stageStatus(run: AdaptationRun, step: AdaptationStageId): string {
  const candidateId = run.leadSelection?.candidateId ?? ''
  if (step === 'lead' && candidateId === 'ai-inferred-pending') return '识别中，可修改'
  if (step === 'lead' && candidateId.startsWith('ai-')) return 'AI识别，可修改'
  const status = stageStatusOf(run, step)
  return STATUS_LABELS[status] ?? status
}
