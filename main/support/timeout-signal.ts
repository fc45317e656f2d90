import { startLimit } from '@shared/async/waits'
import { asRecord } from '@shared/values'

/**
 * Limits what `operation` does before it returns. A body read afterwards stands under the caller's signal alone. With
 * `startAnew` an operation that gets somewhere has all of its time again.
 */
export async function withTimeoutSignal<T>(
  timeoutMs: number,
  timeoutMessage: string,
  operation: (signal: AbortSignal, startAnew: () => void) => Promise<T>,
  callerSignal?: AbortSignal | null,
): Promise<T> {
  const own = new AbortController()
  const signal = callerSignal ? AbortSignal.any([callerSignal, own.signal]) : own.signal
  signal.throwIfAborted()
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return operation(signal, () => {})
  const limit = startLimit(timeoutMs, () => own.abort())
  try {
    return await operation(signal, limit.restart)
  } catch (error) {
    callerSignal?.throwIfAborted()
    const { name, code } = asRecord(error)
    throw name === 'AbortError' || code === 'ABORT_ERR' ? new Error(timeoutMessage) : error
  } finally {
    limit.end()
  }
}
