// A record is a unit's receipt. It is stored and its unit settled in the one transaction that the caller holds.
import type {
  DecompositionRecord,
  DecompositionUnit,
  SubmissionInput,
  SubmissionOf,
  UnitSubmission,
} from '@shared/decomposition/types'
import { isActive, readingCheckpointId } from '@shared/decomposition/units'
import { stableId } from '@shared/long-text-decomposition/stable-id'
import { nowIso } from '@shared/values'
import type { DecompositionStore } from './job-store'
import { endAttempt } from './packages'

type Input<Submission = UnitSubmission> = SubmissionInput<Submission>

export function listRecords(store: DecompositionStore, jobId: string): DecompositionRecord[] {
  return store.documents('SELECT record_json FROM decomp_records WHERE job_id = ? ORDER BY rowid', jobId)
}

export function findRecord(store: DecompositionStore, jobId: string, unitId: string, inputRevision: string) {
  const sql = 'SELECT record_json FROM decomp_records WHERE job_id = ? AND unit_id = ? AND input_revision = ?'
  return store.documents<DecompositionRecord>(sql, jobId, unitId, inputRevision).at(0)
}

/** Late work is fenced off: only the attempt that holds a unit may submit, and for its present input. */
function heldUnit(store: DecompositionStore, input: Input): DecompositionUnit {
  const { outputVersion } = store.head(input.jobId)
  const unit = store.unit(input.jobId, input.unitId)
  if (input.outputVersion !== outputVersion) throw new Error('输出版本已变化，拒绝旧提交')
  if (input.inputRevision !== unit.inputRevision) throw new Error('输入版本已变化，拒绝旧提交')
  if (input.attemptId !== unit.attemptId) throw new Error('尝试已失效，拒绝旧提交')
  if (!isActive(unit)) throw new Error('单元当前不能提交')
  return unit
}

/** Replaces the record of the same unit and input revision. */
function writeRecord(store: DecompositionStore, input: Input, key = input.unitId): DecompositionRecord {
  const { jobId, unitId, outputVersion, inputRevision, attemptId } = input
  const id = stableId('receipt', jobId, String(outputVersion), key, inputRevision)
  const record = { schemaVersion: 1, id, ...input, submittedAt: nowIso() } as const
  store.run(
    'INSERT OR REPLACE INTO decomp_records VALUES (?, ?, ?, ?, ?, ?, ?, ?)',
    ...[id, jobId, unitId, outputVersion, inputRevision, attemptId, record.submittedAt, JSON.stringify(record)],
  )
  return record
}

function markDone(store: DecompositionStore, unit: DecompositionUnit, { jobId, id }: DecompositionRecord): void {
  const receiptIds = [...new Set([...unit.receiptIds, id])]
  const settled = { finishedAt: nowIso(), attemptId: undefined, lastError: undefined, receiptIds }
  store.writeUnit(jobId, unit, { status: 'done', ...settled })
  endAttempt(store, unit, 'done')
  store.emit(jobId, 'unit.done', { unitId: unit.id, recordId: id })
}

/** A repeated submission gets the first record back. */
export function saveRecord(store: DecompositionStore, input: Input): { record: DecompositionRecord; isNew: boolean } {
  const stored = findRecord(store, input.jobId, input.unitId, input.inputRevision)
  if (stored && store.unit(input.jobId, input.unitId).attemptId !== input.attemptId) {
    return { record: stored, isNew: false }
  }
  const unit = heldUnit(store, input)
  const record = stored ?? writeRecord(store, input)
  markDone(store, unit, record)
  return { record, isNew: !stored }
}

/** Each card completes its chapter's checkpoint. The chunk stays with its attempt until none is left. */
export function saveReadingBatch(store: DecompositionStore, input: Input<SubmissionOf<'reading-batch'>>) {
  const { jobId, unitId } = input
  const { cards } = input.submission.data
  const unit = heldUnit(store, input)
  const chunk = store.head(jobId).chunks.find(({ id }) => id === unitId)
  if (!chunk) throw new Error('阅读块不存在')
  const chapterIds = cards.map(({ chapterId }) => chapterId)
  if (cards.length === 0 || chapterIds.some((id) => !chunk.chapterIds.includes(id))) {
    throw new Error('阅读提交包含本块之外的章节')
  }

  const checkpointOf = (chapterId: string) => store.findUnit(jobId, readingCheckpointId(chunk, chapterId))
  const orders = new Map(store.chapters(jobId, chapterIds).map(({ id, order }) => [id, order]))
  for (const card of cards) {
    const checkpoint = checkpointOf(card.chapterId)
    if (!checkpoint) throw new Error(`缺少章节检查点：${card.chapterId}`)
    const chapterOrder = orders.get(card.chapterId) ?? 1
    const data = { type: 'reading-checkpoint', chunkId: chunk.id, chapterOrder, ...card } as const
    const { id, inputRevision } = checkpoint
    const reading = writeRecord(store, { ...input, unitId: id, inputRevision, submission: { kind: 'reading', data } })
    markDone(store, checkpoint, reading)
  }

  const record = writeRecord(store, input, `${unitId}:${chapterIds.toSorted().join(',')}`)
  if (chunk.chapterIds.every((id) => checkpointOf(id)?.status === 'done')) markDone(store, unit, record)
  else store.writeUnit(jobId, unit, { status: 'writing' })
  return record
}
