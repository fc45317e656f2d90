import { asRecord } from '@shared/values'

/** Limits what `operation` does before it returns. A body read afterwards stands under the caller's signal alone. */
export async function withTimeoutSignal<T>(
  timeoutMs: number,
  timeoutMessage: string,
  operation: (signal: AbortSignal) => Promise<T>,
  callerSignal?: AbortSignal | null,
): Promise<T> {
  const own = new AbortController()
  const signal = callerSignal ? AbortSignal.any([callerSignal, own.signal]) : own.signal
  signal.throwIfAborted()
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return operation(signal)
  const timer = setTimeout(() => own.abort(), timeoutMs)
  try {
    return await operation(signal)
  } catch (error) {
    callerSignal?.throwIfAborted()
    const { name, code } = asRecord(error)
    throw name === 'AbortError' || code === 'ABORT_ERR' ? new Error(timeoutMessage) : error
  } finally {
    clearTimeout(timer)
  }
}
