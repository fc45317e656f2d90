// What a running attempt reports, and how it fails.
import { LONG_TEXT_ACTIVITIES } from '@shared/long-text-decomposition/vocabulary'
import { isOneOf, nowIso, trimmedText } from '@shared/values'
import type { LongTextFailure, LongTextStoreInput } from './api'
import { diagnosticJson, failureText, usageJson } from './checks'
import type { Store } from './context'
import { summary } from './records'
import { canCoordinatorGoOn, currentAttempt, fence, hasAttemptsLeft, isReadThrough } from './rows'
import { releaseUnit } from './units'

export function setAttemptState(store: Store, input: LongTextStoreInput<'setAttemptState'>) {
  const { job, unit, attempt } = fence(store, input)
  const { state, requestId, requestSentAt, firstTokenAt } = input
  if (!isOneOf(state, LONG_TEXT_ACTIVITIES) || unit.status === 'saving') throw new Error('非法模型活动状态')
  store.run(
    'UPDATE ltd_attempts SET state = ?, request_id = ?, sent_at = ?, first_token_at = ? WHERE id = ?',
    state,
    requestId?.slice(0, 512) ?? attempt.request_id,
    requestSentAt === null ? null : (attempt.sent_at ?? requestSentAt ?? null),
    attempt.first_token_at ?? firstTokenAt ?? null,
    attempt.id,
  )
  store.run(
    'UPDATE ltd_units SET status = ?, updated_at = ? WHERE job_id = ? AND id = ?',
    state,
    nowIso(),
    job.id,
    unit.id,
  )
  store.event(job, 'unit.activity', { state }, unit.id, attempt.id)
  return summary(store, job)
}

/** Also after the commit: the last reply of a run may come when its result is saved already. */
export function recordAttemptUsage(store: Store, input: LongTextStoreInput<'recordAttemptUsage'>) {
  const usage = usageJson(input.usage)
  const rows = currentAttempt(store, input)
  if (!rows) throw new Error('过期尝试不能更新用量')
  store.run('UPDATE ltd_attempts SET usage_json = ? WHERE id = ?', usage, rows.attempt.id)
  return summary(store, rows.job)
}

function endStateOf(failure: LongTextFailure) {
  if (failure.submissionUnknown) return 'submission_unknown'
  return failure.interrupted ? 'interrupted' : 'failed'
}

export function failAttempt(store: Store, input: LongTextStoreInput<'failAttempt'>) {
  const { job, unit, attempt } = fence(store, input)
  if (unit.status === 'saving') throw new Error('保存失败只允许重试提交，不能重新生成')
  const message = failureText(input.message)
  const usage = usageJson(input.usage)
  if (input.diagnostic) store.insert('ltd_attempt_diagnostics', attempt.id, diagnosticJson(input.diagnostic, attempt))

  const ended = endStateOf(input)
  const retryable = input.retryable === true && (unit.kind !== 'coordinator' || canCoordinatorGoOn(store, unit))
  const runsAgain =
    ended === 'failed' ? retryable && hasAttemptsLeft(job, unit) : input.submissionUnknown && isReadThrough(store, unit)
  const state = runsAgain ? 'pending' : ended
  store.run(
    'UPDATE ltd_attempts SET state = ?, ended_at = ?, error = ?, usage_json = coalesce(?, usage_json) WHERE id = ?',
    ended,
    nowIso(),
    message,
    usage,
    attempt.id,
  )
  releaseUnit(store, unit, state, message)
  store.event(job, 'unit.failed', { state, code: trimmedText(input.code, 128), retryable }, unit.id, attempt.id)
  return summary(store, job)
}
