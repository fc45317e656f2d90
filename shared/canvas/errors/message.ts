import { asRecord, asText, isRecord, trimmedList, trimmedText } from '../../values'
import { canvasErrorCodeFromMessage, machineCode } from './codes'
import { redactCanvasText, sanitizeCanvasNodeErrorText } from './redact'
import { identify } from './remedies'
import { wordingOf } from './wordings'

const CHINESE = /\p{Script=Han}/u
const MAX_CAUSES = 5
const MAX_DETAIL_LENGTH = 2000
const DEFAULT_FALLBACK = '画布请求没有完成。'

const CODE_BY_STATUS: Record<number, string> = {
  401: 'UNAUTHORIZED',
  402: 'INSUFFICIENT_BALANCE',
  403: 'FORBIDDEN',
  429: 'RATE_LIMIT',
}

interface CanvasErrorMessageOptions {
  status?: number
  code?: string
  /** For an error that says nothing of use to the author. */
  fallback?: string
  /** Only what the value itself says, on one line, without remedy and request id. */
  detailOnly?: boolean
}

function readError(value: unknown, given: string) {
  const source = asRecord(value)
  const nested = asRecord(source.error)
  const [message = ''] = trimmedList([
    value,
    nested.message,
    source.message,
    source.error,
    source.msg,
    source.errorMessage,
    source.fail_reason,
    source.failReason,
    source.failureReason,
    source.failedReason,
  ])
  const codes = [given, nested.code, source.code, source.errorCode, source.error].map(machineCode)
  const [requestId = ''] = trimmedList([source.requestId, source.request_id, nested.requestId, nested.request_id])
  return { code: codes.find(Boolean) ?? '', message: redactCanvasText(message), requestId }
}

/** A sentence in Chinese for any failure: its own where it has one, else what its code, text or status means. */
function textForAuthor(code: string, message: string, { status = 0, fallback }: CanvasErrorMessageOptions): string {
  if (CHINESE.test(message)) {
    return message.includes('处理办法：') ? message : sanitizeCanvasNodeErrorText(message, DEFAULT_FALLBACK)
  }
  const codes = [machineCode(message), code, canvasErrorCodeFromMessage(message), CODE_BY_STATUS[status]]
  for (const known of codes) {
    const wording = wordingOf(known ?? '')
    if (wording) return wording
  }
  const text = fallback || DEFAULT_FALLBACK
  return !message || machineCode(message) ? text : sanitizeCanvasNodeErrorText(`${text}（${message}）`, text)
}

export function canvasErrorMessage(value: unknown, options: CanvasErrorMessageOptions = {}): string {
  const { code, message, requestId } = readError(value, asText(options.code))
  if (options.detailOnly) {
    const [ownText = ''] = message.split('处理办法：')
    const line = ownText.replace(/\s+/g, ' ').trim()
    return code && !line.includes(code) ? [code, line].filter(Boolean).join(' ') : line
  }
  return identify(textForAuthor(code, message, options), { code, message, requestId })
}

/** What an error and its causes say, for those who look for the fault. */
export function canvasErrorDetail(value: unknown): string {
  const seen = new Set<unknown>()
  const details = new Set<string>()
  for (let current = value; current && !seen.has(current) && seen.size < MAX_CAUSES; ) {
    seen.add(current)
    details.add(canvasErrorMessage(current, { detailOnly: true }))
    current = isRecord(current) ? current.cause : undefined
  }
  return trimmedText([...details].filter(Boolean).join(' ← '), MAX_DETAIL_LENGTH)
}
