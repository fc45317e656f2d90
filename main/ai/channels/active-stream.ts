/*
 * Tracks one AI stream: its abort signal, how much text and reasoning has arrived, and when it is
 * over. Creating it reports the start, countDelta notes progress, stop fires the signal, and
 * settle reports the outcome and releases those who wait on settled. Stopping does not settle, so
 * whoever runs the stream must still call settle or the waiters hang. Reports reach the log for
 * script splits and drafts only.
 */
import type { AiLog } from '@main/ports/model'
import { abortError } from '@main/support/stop-reasons'
import { isDraftTask, isScriptSplitTask } from '@shared/ai/task-kinds'
import { type AiTaskPayload, SOFT_CHECK_TIMEOUT_STOP } from '@shared/ai/types'
import { deferred } from '@shared/async/waits'
import { isStoryboardSoftCheckTask } from '@shared/storyboard/soft-check-report'
import { asText, errorMessage, finiteNumber, type UnknownRecord, uniqueId } from '@shared/values'

export type StreamOutcome = 'done' | 'error' | 'canceled'
type DeltaKind = 'text' | 'reasoning'

/**
 * A class of its own, because isCanceled tells a deadline from other stops by instanceof.
 */
export class AbortDeadlineError extends Error {
  override name = 'AbortDeadlineError'
}

/** The long streams, of which it is worth knowing afterwards where the time went. */
const shouldLogAiStreamLifecycle = (task: string) => isScriptSplitTask(task) || isDraftTask(task)

/** One stream from its registration until it settles. */
export class ActiveAiStream {
  readonly id = uniqueId('ai-stream')
  readonly controller = new AbortController()
  readonly #request: AiTaskPayload
  readonly #log: Pick<AiLog, 'logAiStreamLifecycle'>
  readonly #settled = deferred()
  readonly #startedAtMs = Date.now()
  readonly #chars = { text: 0, reasoning: 0 }
  #lastEventAtMs?: number

  constructor(request: AiTaskPayload, log: Pick<AiLog, 'logAiStreamLifecycle'>) {
    this.#request = request
    this.#log = log
    this.#report('started', { clientKey: request.clientKey, model: asText(request.settings.model) })
  }

  get settled(): Promise<void> {
    return this.#settled.promise
  }

  /** A stream that was stopped for its deadline ends as an error; any other stop cancels it. */
  get isCanceled(): boolean {
    const { aborted, reason } = this.controller.signal
    return aborted && !(reason instanceof AbortDeadlineError)
  }

  countDelta(kind: DeltaKind, chars: number): void {
    this.#lastEventAtMs = Date.now()
    this.#chars[kind] += chars
    // The sum equals the delta only if nothing was counted before: 0 + 3 is 3 and reports, 3 + 3
    // is 6 and does not. This relies on chars being above 0, as an empty delta at the start would
    // match too.
    if (this.#chars[kind] === chars) this.#report(`first-${kind}`, { elapsedMs: this.#elapsedMs, chars })
  }

  /** Answers whether this is the stop of a soft check that ran out of time. */
  stop(reason: unknown): boolean {
    const isDeadline = reason === SOFT_CHECK_TIMEOUT_STOP && isStoryboardSoftCheckTask(this.#request)
    // The first stop fixes the abort reason and thereby how the stream ends. A later one changes
    // nothing, yet its answer still goes by its own reason.
    if (!this.controller.signal.aborted) {
      const error = isDeadline
        ? new AbortDeadlineError('软校验已达到等待上限，已停止请求并保留分镜；复核未完成，不自动重试。')
        : abortError('客户端请求停止 AI 流。')
      this.controller.abort(error)
      this.#report('abort-requested', { elapsedMs: this.#elapsedMs, reason: error.message })
    }
    return isDeadline
  }

  settle(outcome: StreamOutcome): void {
    const { aborted, reason } = this.controller.signal
    // Reported before the promise resolves, so the log entry is made by the time a waiter goes on.
    this.#report('settled', {
      elapsedMs: this.#elapsedMs,
      textChars: this.#chars.text,
      reasoningChars: this.#chars.reasoning,
      lastEventAgoMs: this.#lastEventAtMs === undefined ? null : Date.now() - this.#lastEventAtMs,
      aborted,
      outcome,
      abortReason: aborted ? errorMessage(reason) : '',
    })
    this.#settled.resolve()
  }

  get #elapsedMs(): number {
    return Date.now() - this.#startedAtMs
  }

  #report(event: string, details: UnknownRecord): void {
    const { task, context } = this.#request
    if (!shouldLogAiStreamLifecycle(task)) return
    const phase = asText(context.scriptSplitPhase)
    // With || an attempt of 0 also counts as 1.
    const attempt = finiteNumber(context.scriptSplitAttempt) || 1
    this.#log.logAiStreamLifecycle(event, { streamId: this.id, task, phase, attempt, ...details })
  }
}
