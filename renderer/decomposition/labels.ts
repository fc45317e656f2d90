import { formatElapsed } from '@renderer/platform/elapsed'
import type {
  DecompositionJob,
  DecompositionJobSummary,
  DecompositionUnit,
  JobPhase,
} from '@shared/decomposition/types'
import { isActive, isRepairing, REPAIR_MARK, TOPIC_LABEL, unitsOf } from '@shared/decomposition/units'

const PHASE_NAMES: Record<JobPhase, string> = {
  prepare_target: '准备目标',
  read: '通读',
  registry: '名册',
  registry_review: '名册确认',
  integrate: '整合',
  review: '恢复已有成果',
  finalize: '交付',
  done: '已交付',
}

const UNIT_MARKS = {
  pending: { fill: 'empty', tone: 'neutral' },
  running: { fill: 'busy', tone: 'primary' },
  writing: { fill: 'busy', tone: 'primary' },
  done: { fill: 'full', tone: 'success' },
  failed: { fill: 'failed', tone: 'danger' },
  skipped: { fill: 'open', tone: 'neutral' },
} as const

const countDone = (units: DecompositionUnit[]) => units.filter(({ status }) => status === 'done').length

export function decompositionProgress(job: DecompositionJob) {
  const units = unitsOf(job)
  const ofPhase = unitsOf(job, job.phase).filter(({ managedBy }) => !managedBy)
  const counted = isRepairing(job) ? units.filter(({ inputRevision }) => inputRevision.includes(REPAIR_MARK)) : ofPhase
  return {
    saved: units.filter(({ status, receiptIds }) => status === 'done' || receiptIds.length > 0).length,
    total: units.length,
    phaseDone: countDone(ofPhase),
    phaseTotal: ofPhase.length,
    percent: job.status === 'completed' ? 100 : Math.floor((100 * countDone(counted)) / (counted.length || 1)),
  }
}

export function phaseLabel(job: DecompositionJob): string {
  if (job.status === 'completed') return '已完成交付'
  const { phaseDone, phaseTotal } = decompositionProgress(job)
  return `${PHASE_NAMES[job.phase]} · 本阶段 ${phaseDone}/${phaseTotal}`
}

/** What is told to an author who is elsewhere when the job comes to rest. */
export const restText = (job: DecompositionJob): string =>
  job.phase === 'registry_review' ? '名册已整理好，等你确认后写卡' : phaseLabel(job)

type JobState = Pick<DecompositionJobSummary, 'status' | 'phase'>

/** The studio may have ended in the midst of a job, which goes on only when the author says so. */
export function jobStateText({ status, phase }: JobState, isDriven: boolean): string {
  if (status === 'failed') return '有失败项'
  if (status === 'running' && !isDriven && phase !== 'registry_review') return '已中断'
  return status === 'stopped' ? '已暂停' : PHASE_NAMES[phase]
}

export function roleName({ id, kind, topic }: DecompositionUnit): string {
  if (kind === 'reading') return id.startsWith('chunk:') ? '通读块收口' : '通读员'
  if (kind === 'assets') return topic ? `${TOPIC_LABEL[topic]}档案师` : '通用拆解员'
  return { registry: '名册员', review: '审校员', coverage: '覆盖校验' }[kind]
}

export function actionText({ status, kind, lastError }: DecompositionUnit): string {
  return {
    running: '调用模型中…',
    writing: '写入回执中…',
    pending: '排队等待',
    done: '已完成',
    failed: lastError ? `失败：${lastError.slice(0, 60)}` : '失败',
    skipped: kind === 'review' ? '已省略自动审校' : '已跳过',
  }[status]
}

export function unitMark(unit: DecompositionUnit, isDriven: boolean) {
  if (isActive(unit) && !isDriven) return { ...UNIT_MARKS.pending, label: '已中断，可以继续' }
  return { ...UNIT_MARKS[unit.status], label: actionText(unit) }
}

/** Without `now`, what is still open takes no time. */
export function elapsedText(unit: DecompositionUnit, now = Number.NaN): string {
  const end = isActive(unit) ? now : Date.parse(unit.finishedAt ?? '')
  const seconds = Math.max(0, Math.round((end - Date.parse(unit.startedAt ?? '')) / 1000))
  return Number.isNaN(seconds) ? '—' : formatElapsed(seconds)
}
