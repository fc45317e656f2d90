// A job's units and attempts, as the rows of its panel.
import { formatElapsed } from '@renderer/platform/elapsed'
import type {
  LongTextAttemptRecord,
  LongTextJobSummary,
  LongTextSourceIndex,
  LongTextUnitRecord as Unit,
} from '@shared/long-text-decomposition/records'
import {
  ACTIVE_UNIT_STATUSES,
  type LongTextUnitStatus,
  OUTPUT_BUDGET_EXHAUSTED,
} from '@shared/long-text-decomposition/vocabulary'
import { isLongTextJobActive } from './jobs'
import { LONG_TEXT_UNIT_LABELS } from './labels'

const ACTIVE_UNIT_STATES = new Set<LongTextUnitStatus>(ACTIVE_UNIT_STATUSES)
/** Stopped without a saved result. */
const FAILED_UNIT_STATES = new Set<LongTextUnitStatus>(['failed', 'interrupted', 'submission_unknown'])

/** By id. */
export type Units = ReadonlyMap<string, Unit>

export const isUnitActive = (unit?: Unit) => !!unit && ACTIVE_UNIT_STATES.has(unit.status)
export const isUnitFailed = (unit: Unit) => FAILED_UNIT_STATES.has(unit.status)
export const unitStateLabel = ({ isSkipped, status }: Unit) => (isSkipped ? '已跳过' : LONG_TEXT_UNIT_LABELS[status])
const hasRunOutOfOutput = (unit: Unit) => unit.status === 'failed' && unit.errorCode === OUTPUT_BUDGET_EXHAUSTED
const parentOf = (unit: Unit, units: Units) => units.get(unit.input?.managedBy ?? '')

export function orderLongTextUnits(units: Iterable<Unit>): Unit[] {
  const { compare } = new Intl.Collator('zh-CN', { numeric: true })
  const group = (unit: Unit) => (isUnitActive(unit) ? 0 : isUnitFailed(unit) ? 1 : unit.status === 'pending' ? 2 : 3)
  return [...units].sort(
    (a, b) => group(a) - group(b) || a.priority - b.priority || compare(a.title, b.title) || compare(a.id, b.id),
  )
}

const ROLES: Record<string, string> = {
  coordinator: '阶段主控',
  reading: '通读员',
  registry: '身份核对',
  coverage: '覆盖检查',
  characters: '角色整合',
  scenes: '场景整合',
  props: '道具整合',
  adaptation: '改编整合',
  reference: '拆书整合',
}

export function longTextUnitRole({ kind, input }: Unit): string {
  if (kind === 'reading' && input?.managedBy && !input.tansyBlock) return '章节保存'
  return ROLES[kind] ?? ROLES[input?.topic ?? ''] ?? '专题整合'
}

function longTextUnitWaitReason(unit: Unit, units: Units, concurrencyActive = 0): string {
  if (unit.status !== 'pending') return LONG_TEXT_UNIT_LABELS[unit.status]
  const needed = unit.dependsOn.map((id) => units.get(id))
  const unfinished = needed.flatMap((other) => (other && other.status !== 'done' ? other.title : []))
  if (unfinished.length) return `等待：${unfinished.join('、')}`
  if (needed.includes(undefined)) return '等待前序结果（其他页）'
  return concurrencyActive > 0 ? '等待可用并发名额' : '等待程序调度'
}

const ACTIONS: Partial<Record<LongTextUnitStatus, string>> = {
  receiving: '接收结果',
  validating: '校验结果',
  saving: '保存成果',
  done: '成果已保存',
  failed: '调用失败，请查看详情',
  interrupted: '执行中断，可恢复',
  submission_unknown: '请求结果待核实',
  cancelled: '已取消',
}

function pendingAction(unit: Unit, units: Units, job: LongTextJobSummary): string {
  if (!isLongTextJobActive(job)) return '任务已停止，等待继续'
  const parent = parentOf(unit, units)
  if (!parent) return longTextUnitWaitReason(unit, units, job.counts.active)
  if (isUnitActive(parent)) return '所属工作包正在处理，保存后立即更新'
  return isUnitFailed(parent) ? '所属工作包需要恢复，已保存成果保留' : '等待所属工作包派发'
}

/** `attempts` are the unit's own. */
export function longTextUnitAction(
  unit: Unit,
  units: Units,
  job: LongTextJobSummary,
  attempts: readonly LongTextAttemptRecord[] = [],
): string {
  const { status, kind, input, supersededBy, isSkipped } = unit
  if (status === 'pending') return pendingAction(unit, units, job)
  if (isSkipped && job.configuration.referenceWorkId) return '没有读，成果里没有它的内容'
  if (isSkipped) return input?.tansyBlock ? '没读完的章节已逐章重读或跳过' : '没有读，仍可用“新增或改动”提取'
  if (status === 'superseded')
    return `${supersededBy?.length ? `已拆分为 ${supersededBy.length} 个子任务` : '已由拆分子任务接管'}，原调用历史保留`
  if (hasRunOutOfOutput(unit)) {
    if (kind !== 'reading') return '达到输出预算，需调整专题范围后创建新版本'
    return unit.chunkIds.length ? '达到输出预算，可拆分正文范围后继续' : '达到输出预算，需更小范围的新版本'
  }
  if (status === 'running') {
    if (!unit.modelRole) return '正在处理'
    const latest = attempts.at(-1)
    return latest && !latest.requestSentAt ? '等待云端接收请求，会自动重试' : '等待模型结果'
  }
  return ACTIONS[status] ?? '等待调度'
}

export function longTextUnitRetryState(unit: Unit, maxAttempts: number) {
  const offer = (label: string, hint: string) => ({ label, hint, disabled: false })
  const refuse = (label: string, hint: string) => ({ label, hint, disabled: true })
  const hasAttemptsLeft = unit.attemptCount < maxAttempts
  if (!isUnitFailed(unit)) return refuse('重试', '当前状态不能重试')
  // It only starts others, as often as there is something to start.
  if (unit.kind === 'coordinator') return offer('重试', '接着做没有完成的步骤，已保存的保留')
  if (hasRunOutOfOutput(unit)) {
    if (unit.input?.tansyBlock && hasAttemptsLeft)
      return offer('缩小提交后继续', '每次只补一个章节的少量资产，保留已保存和已暂存资料')
    if (unit.input?.tansyBlock)
      return refuse('已达上限', `已达到 ${maxAttempts} 次尝试上限；已保存成果保留，可查看失败详情`)
    if (unit.kind !== 'reading') return refuse('需调整范围', '该专题达到输出预算，请调整专题范围后创建新版本')
    if (unit.chunkIds.length) return offer('拆分后继续', '拆为更小的正文范围继续，保留已保存成果与原调用记录')
    return refuse('需缩小范围', '单个正文范围仍达到输出预算，请以更小正文范围创建新版本后拆解')
  }
  if (hasAttemptsLeft) return offer('重试', '只重试此子任务，保留其他已保存成果')
  return offer('再试一次', `已自动试过 ${maxAttempts} 次；再试一次可能再次计费，已保存成果保留`)
}

/** How many chapters a failed reading still lacks, when the job can go on without them. */
export function skippableChapters({ status, kind, input, chunkIds }: Unit, units: Units): number {
  if (status !== 'failed' || kind !== 'reading') return 0
  if (input?.tansyBlock) return (input.checkpoints ?? []).filter((id) => units.get(id)?.status !== 'done').length
  return chunkIds.length === 1 && !input?.managedBy ? 1 : 0
}

export function durationText(ms: number): string {
  return Number.isFinite(ms) ? formatElapsed(Math.floor(Math.max(0, ms) / 1000)) : '—'
}

/** `attempts` are the unit's own. */
export function longTextUnitElapsed(
  unit: Unit,
  attempts: readonly LongTextAttemptRecord[],
  job: LongTextJobSummary,
  now: number,
): string {
  if (!attempts.length) return unit.attemptCount > 0 ? '查看详情' : '—'
  const openEnd = isUnitActive(unit) && isLongTextJobActive(job) ? now : Date.parse(unit.updatedAt)
  const spans = attempts.map(
    ({ startedAt, endedAt }) => (endedAt ? Date.parse(endedAt) : openEnd) - Date.parse(startedAt),
  )
  return durationText(spans.reduce((sum, span) => sum + Math.max(0, span), 0))
}

interface MappedChapter {
  id: string
  title: string
  number: number
  /** By piece. */
  owners: Map<string, Unit>
}

function mapChapters(units: Units): Map<string, MappedChapter> {
  const chapters = new Map<string, MappedChapter>()
  for (const unit of units.values()) {
    if (unit.kind !== 'reading' || unit.status === 'superseded') continue
    for (const { id, title, number, chunkIds } of unit.input?.sourceChapters ?? []) {
      const chapter = chapters.get(id) ?? { id, title, number, owners: new Map<string, Unit>() }
      chapters.set(id, chapter)
      for (const piece of chunkIds) if (unit.chunkIds.includes(piece)) chapter.owners.set(piece, unit)
    }
  }
  return chapters
}

function chapterStatus(saved: number, skipped: number, total: number, isActive: boolean, hasFailed: boolean): string {
  const share = `${saved}/${total}`
  if (!total) return '等待范围映射'
  if (saved === total) return '已保存'
  if (skipped && saved + skipped === total) return saved ? `部分保存 ${share} · 有跳过` : '已跳过'
  if (hasFailed) return saved ? `部分保存 ${share} · 有失败` : '需要处理'
  if (isActive) return saved ? `处理中 · 已保存 ${share}` : '处理中'
  return saved ? `部分保存 ${share}` : '排队中'
}

/** The last attempt of a unit that has not failed is running or has succeeded. */
const failedAttemptsOf = ({ status, attemptCount }: Unit) =>
  Math.max(0, attemptCount - (status === 'failed' || status === 'submission_unknown' ? 0 : 1))

export type ChapterRow = ReturnType<typeof longTextChapterRows>[number]

export function longTextChapterRows(source: LongTextSourceIndex | undefined, units: Units) {
  const mapped = mapChapters(units)
  const listed = source?.chapters.filter(({ id }) => !source.targeted || mapped.has(id)) ?? [...mapped.values()]
  return listed.map(({ id, title, number }) => {
    const pieces = [...(mapped.get(id)?.owners.values() ?? [])]
    const owners = [...new Set(pieces)]
    const skipped = pieces.filter(({ isSkipped }) => isSkipped).length
    const saved = pieces.filter(({ status }) => status === 'done').length - skipped
    const isActive = owners.some((unit) => isUnitActive(unit) || isUnitActive(parentOf(unit, units)))
    return {
      ...{ id, title, number, saved },
      total: pieces.length,
      unitIds: owners.map((unit) => unit.id),
      status: chapterStatus(saved, skipped, pieces.length, isActive, owners.some(isUnitFailed)),
      failedAttempts: owners.reduce((sum, unit) => sum + failedAttemptsOf(unit), 0),
    }
  })
}

/** A hint stands in the row where the button alone would not explain itself. */
export function shownRetryHint(unit: Unit, { maxAttempts, configuration }: LongTextJobSummary): string {
  const { hint, disabled } = longTextUnitRetryState(unit, maxAttempts)
  if (!isUnitFailed(unit) || (!disabled && unit.errorCode !== OUTPUT_BUDGET_EXHAUSTED)) return ''
  // An extraction from a project's own chapters may read them all anew.
  const isReadingKept = disabled && configuration.referenceWorkId
  return isReadingKept ? `${hint}。用同一模型重新拆解时，沿用已保存的阅读，只补读缺的部分` : hint
}
