import { retry } from '@shared/async/retry'
import { delay } from '@shared/async/waits'
import { errorCode, errorMessage, isRecord } from '@shared/values'

/** One before each further attempt. */
const CLOUD_WORKSPACE_TRANSPORT_RETRY_DELAYS_MS = [500, 1500]

const TRANSIENT_WORKSPACE_TRANSPORT_CODES = [
  'ECONNRESET',
  'ECONNREFUSED',
  'EPIPE',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
]
const NAMES_A_TRANSIENT_CODE = new RegExp(`\\b(${TRANSIENT_WORKSPACE_TRANSPORT_CODES.join('|')})\\b`, 'i')

export function isTransientWorkspaceTransportError(error: unknown): boolean {
  const seen = new Set<unknown>()
  for (let link = error; isRecord(link) && !seen.has(link); link = link.cause) {
    seen.add(link)
    const code = errorCode(link).toUpperCase()
    const message = errorMessage(link)
    if (code === 'ABORT_ERR' || link.name === 'AbortError') return false
    if (NAMES_A_TRANSIENT_CODE.test(`${code} ${message}`) || (message === 'fetch failed' && !link.cause)) return true
  }
  return false
}

interface RetriedOperation<T> {
  retryable: boolean
  signal?: AbortSignal | null
  /** Gets the number of the attempt, from 0. */
  operation(attempt: number): Promise<T>
}

export function withWorkspaceTransportRetry<T>({ retryable, signal, operation }: RetriedOperation<T>): Promise<T> {
  return retry(operation, {
    pauses: CLOUD_WORKSPACE_TRANSPORT_RETRY_DELAYS_MS,
    isPassing: (error) => retryable && isTransientWorkspaceTransportError(error),
    wait: (ms) =>
      delay(ms, signal ?? undefined).catch(() => {
        throw new DOMException('The operation was aborted.', 'AbortError')
      }),
  })
}
