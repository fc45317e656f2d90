/*
 * Reduces an error and its causes to a few diagnostic fields. The chain is flattened first, then
 * searched for values from fixed lists, and the kind is worked out from what was found. Because
 * only listed values get through, a message or an unfamiliar code cannot slip into the result.
 */
import { asRecord, isOneOf, type UnknownRecord } from '../../values'

const MAX_CAUSES = 5

const AUTHENTICATION_CODES = ['AUTH_LOGIN_REQUIRED', 'AUTH_SESSION_EXPIRED', 'AUTH_SESSION_REFRESH_FAILED']
export const CONNECTION_CODES: readonly string[] = [
  ...AUTHENTICATION_CODES,
  'CLOUD_TRANSPORT_ERROR',
  'ERR_NETWORK',
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]
const ERROR_NAMES = ['TimeoutError', 'AbortError', 'TypeError', 'RawHttpTransportError', 'TansyImageRequestError']
const AUTH_REASONS = [
  'refresh-unavailable',
  'refresh-rejected',
  'access-rejected',
  'storage-read-failed',
  'storage-invalid',
  'storage-missing',
  'encryption-unavailable',
  'decrypt-failed',
  'explicit-logout',
]

type ConnectionErrorKind = 'timeout' | 'aborted' | 'authentication' | 'transport' | 'other'

interface ConnectionErrorFields {
  errorKind: ConnectionErrorKind
  errorName?: string
  errorCode?: string
  authReason?: string
}

/** The error and its causes, outermost first. */
export function causeChain(error: unknown): UnknownRecord[] {
  const chain = new Set<unknown>()
  // Ends at a missing cause, at a link already seen or after MAX_CAUSES links, so circular causes
  // are harmless. The set keeps insertion order, which puts the outermost first.
  for (let link = error; link && !chain.has(link) && chain.size < MAX_CAUSES; link = asRecord(link).cause) {
    chain.add(link)
  }
  return [...chain].map(asRecord)
}

function firstKnown(chain: UnknownRecord[], field: string, known: readonly string[]): string | undefined {
  // An unlisted value does not end the search: with an unknown code outside and ECONNRESET inside,
  // the answer is ECONNRESET.
  return chain.map((link) => link[field]).find((value): value is string => isOneOf(value, known))
}

/** Why the cloud could not be reached, for diagnostics. It holds no text of the error. */
export function connectionErrorFields(error: unknown): ConnectionErrorFields {
  const chain = causeChain(error)
  const errorCode = firstKnown(chain, 'code', CONNECTION_CODES)
  const errorName = firstKnown(chain, 'name', ERROR_NAMES)
  const authReason = firstKnown(chain, 'authReason', AUTH_REASONS)

  function kind(): ConnectionErrorKind {
    // Looks through the whole chain, whereas `errorName` is just the first known name. A TypeError
    // caused by a TimeoutError is thus reported as TypeError with the kind "timeout".
    const isNamed = (name: string) => chain.some((link) => link.name === name)
    // Timeouts come before aborts, so an AbortError caused by a TimeoutError counts as a timeout.
    // ETIMEDOUT needs its own alternative, as it does not contain "TIMEOUT".
    if (isNamed('TimeoutError') || /TIMEOUT|ETIMEDOUT/.test(errorCode ?? '')) return 'timeout'
    if (isNamed('AbortError')) return 'aborted'
    if (isOneOf(errorCode, AUTHENTICATION_CODES)) return 'authentication'
    return errorCode ? 'transport' : 'other'
  }

  return {
    errorKind: kind(),
    ...(errorName && { errorName }),
    ...(errorCode && { errorCode }),
    ...(authReason && { authReason }),
  }
}

export function canvasAuthErrorFields(error: unknown): { authReason?: string } {
  const authReason = firstKnown(causeChain(error), 'authReason', AUTH_REASONS)
  return authReason ? { authReason } : {}
}
