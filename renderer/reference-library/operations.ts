import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import { uniqueId } from '@shared/values'
import { shallowRef } from 'vue'

type ReferenceOperationKind = 'plot' | 'fingerprint'
type ReferenceOperationStatus = 'running' | 'success' | 'error'

/** One run of a long operation on a reference work, as the library's progress dock shows it. */
export interface ReferenceOperationProgress {
  id: string
  kind: ReferenceOperationKind
  referenceWorkId: string
  title: string
  /** The label of the current step. */
  phase: string
  /** One of `steps`, or "done". */
  phaseKey: string
  detail: string
  /** 0 to 100. */
  percent: number
  current: number
  total: number
  steps: readonly string[]
  /** From 1, among the operation's units. */
  chunkIndex: number
  chunkTotal: number
  chunkLabel: string
  /** The word for one unit. */
  chunkUnitLabel: string
  status: ReferenceOperationStatus
  /** Whether the author wants no further request. Absent where the operation cannot be stopped. */
  isStopping?: boolean
  startedAt: number
  updatedAt: number
  /** Absent while running. */
  finishedAt?: number
}

type ReferenceOperationStart = Pick<ReferenceOperationProgress, 'kind' | 'referenceWorkId' | 'title' | 'phase'> &
  Partial<ReferenceOperationProgress>

/** What the host reports of an operation that a page started. */
interface ReferenceOperationReport {
  operationId?: string
  phase: string
  message?: string
  percent: number
  current: number
  total: number
  chunkIndex?: number
  chunkTotal?: number
  chunkLabel?: string
  status?: string
}

const STEPS: Record<ReferenceOperationKind, readonly string[]> = {
  plot: ['chunking', 'plot-analysis', 'saving'],
  fingerprint: ['extracting', 'fingerprinting', 'saving'],
}

export const REFERENCE_OPERATION_PHASE_LABELS: Readonly<Record<string, string>> = {
  chunking: '准备节点',
  'plot-analysis': 'AI 拆情节',
  extracting: '准备样本',
  fingerprinting: 'AI 提取',
  saving: '写入知识库',
  done: '完成',
}

// Held once for the interface: the work goes on while its page is closed, and its rows are there on return.
export const referenceOperations = shallowRef<ReadonlyMap<string, ReferenceOperationProgress>>(new Map())
/** The row that was started last, until it is dismissed. */
export const activeReferenceOperationId = shallowRef('')
export const isReferenceDockFolded = shallowRef(false)
accountResets.add(() => {
  referenceOperations.value = new Map()
  activeReferenceOperationId.value = ''
})

function putRow(row: ReferenceOperationProgress): void {
  referenceOperations.value = new Map(referenceOperations.value).set(row.id, row)
}

/** Answers the id by which the row is updated and finished. */
export function startReferenceOperationProgress(start: ReferenceOperationStart): string {
  const id = uniqueId(`reference-${start.kind}`)
  const now = Date.now()
  putRow({
    phaseKey: 'extracting',
    detail: '',
    percent: 5,
    steps: STEPS[start.kind],
    chunkIndex: 0,
    chunkTotal: 0,
    chunkLabel: '',
    chunkUnitLabel: '分块',
    ...start,
    id,
    current: 0,
    total: 0,
    status: 'running',
    startedAt: now,
    updatedAt: now,
  })
  activeReferenceOperationId.value = id
  isReferenceDockFolded.value = false
  return id
}

export function updateReferenceOperationProgress(id: string, patch: Partial<ReferenceOperationProgress>): void {
  const row = referenceOperations.value.get(id)
  if (row) putRow({ ...row, ...patch, id, updatedAt: Date.now() })
}

/** The orders of one that can be stopped. */
export function seriesOfOperation(id: string) {
  const { title: label = '', detail: description = '' } = referenceOperations.value.get(id) ?? {}
  return {
    // The library is no project's.
    ...{ key: id, kind: 'reference', projectId: 'reference-library', label, description },
    tell: (notice?: string) => notice && updateReferenceOperationProgress(id, { detail: notice }),
    onCancel: () => updateReferenceOperationProgress(id, { isStopping: true, detail: '正在停止，等手上这一块写完。' }),
  }
}

/** What is under way is still waited for, since it is paid for. */
export const stopReferenceOperation = (id: string) => useAppStore().cancelAiTask(id)

/** A failed row stays at the step that it had reached. */
export function finishReferenceOperationProgress(id: string, status: 'success' | 'error', detail: string): void {
  const row = referenceOperations.value.get(id)
  if (!row) return
  const done = { phase: '完成', phaseKey: 'done', percent: 100, chunkIndex: row.chunkTotal || row.chunkIndex }
  updateReferenceOperationProgress(id, {
    ...(status === 'success' ? done : {}),
    status,
    detail,
    finishedAt: Date.now(),
  })
}

export function dismissReferenceOperation(id: string): void {
  const row = referenceOperations.value.get(id)
  if (!row || row.status === 'running') return
  const rest = new Map(referenceOperations.value)
  rest.delete(id)
  referenceOperations.value = rest
  if (activeReferenceOperationId.value === id) activeReferenceOperationId.value = ''
}

/** A canceled operation of the host shows as failed. */
export function applyReferenceOperationIpcProgress(report: ReferenceOperationReport): void {
  const id = report.operationId?.trim() ?? ''
  const row = referenceOperations.value.get(id)
  if (!row) return
  const { phase, percent, current, total, status } = report
  const detail = report.message || row.detail
  const isFailed = status === 'error' || status === 'canceled'
  updateReferenceOperationProgress(id, {
    phase: isFailed ? '失败' : (REFERENCE_OPERATION_PHASE_LABELS[phase] ?? phase),
    phaseKey: isFailed ? row.phaseKey : phase,
    detail,
    percent,
    current,
    total,
    chunkIndex: report.chunkIndex ?? row.chunkIndex,
    chunkTotal: report.chunkTotal ?? row.chunkTotal,
    chunkLabel: report.chunkLabel ?? row.chunkLabel,
  })
  if (isFailed) finishReferenceOperationProgress(id, 'error', detail)
  else if (status === 'success') finishReferenceOperationProgress(id, 'success', detail)
}

export function referenceOperationPhaseState(
  { status, steps, phaseKey }: ReferenceOperationProgress,
  step: string,
): 'done' | 'active' | 'pending' {
  if (status !== 'running') return status === 'success' ? 'done' : 'pending'
  if (step === phaseKey) return 'active'
  return steps.indexOf(step) < steps.indexOf(phaseKey) ? 'done' : 'pending'
}
