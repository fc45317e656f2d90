import { withTimeoutSignal } from '@main/support/timeout-signal'
import { asRecord, errorMessage, parseJson, recordList, scalarText } from '@shared/values'
import { synchronizeServerClock, updateServerClockFromResponse } from './clock'
import { JimengError } from './error'
import { pause } from './pause'
import { jimengSettings } from './settings'
import { buildJimengRequestHeaders, DEFAULT_ASSISTANT_ID, generateWebId } from './web-client'

interface JimengRequestOptions {
  /** Query keys; absent values are left out. */
  params?: Record<string, string | number | undefined>
  data?: unknown
  headers?: Record<string, string>
  timeout?: number
}

const ATTEMPTS = 4
const TIMEOUT_MS = 45_000
const SIGNATURE_TIMEOUT = 'JIMENG_SIGNATURE_TIMEOUT'
const NO_CREDIT_CODES = ['5000', '1006']

export const GENERATE_PATH = '/mweb/v1/aigc_draft/generate'

/** The service may charge for every copy of such a request that reaches it. */
export const isCharged = (uri: string) => new URL(uri, jimengSettings().baseUrl).pathname === GENERATE_PATH

/** `sign`, `signe`, `signed` or `signature`, then "time" or "timestamp", then "out" or "expired", or the same in Chinese. */
export function isJimengSignatureTimeoutMessage(message: string): boolean {
  return (
    /sign(?:ature|ed?)?[\s_-]*time(?:stamp)?[\s_-]*(?:out|expired)/i.test(message) ||
    /签名.*(?:超时|过期)|(?:超时|过期).*签名/.test(message)
  )
}

/** What an answer of the service brings, without the envelope that most of them have. */
export function checkJimengResult(body: unknown): unknown {
  const { ret, errmsg, data } = asRecord(body)
  if (ret === undefined || ret === null || !Number.isFinite(Number(ret))) return body
  const code = String(ret)
  if (code === '0') return data
  const reason = `${scalarText(errmsg) || '未知原因'} (错误码: ${code})`
  if (NO_CREDIT_CODES.includes(code)) throw new JimengError('INSUFFICIENT_CREDITS', `积分不足: ${reason}`)
  const isSignatureTimeout = isJimengSignatureTimeoutMessage(scalarText(errmsg))
  throw new JimengError(isSignatureTimeout ? SIGNATURE_TIMEOUT : 'API_ERROR', `请求失败: ${reason}`)
}

function addressOf(uri: string, params: JimengRequestOptions['params'] = {}): URL {
  const url = new URL(uri, jimengSettings().baseUrl)
  const common = { aid: DEFAULT_ASSISTANT_ID, device_platform: 'web', region: 'CN', webId: generateWebId() }
  for (const [key, value] of Object.entries({ ...common, ...params })) {
    if (value !== undefined) url.searchParams.set(key, String(value))
  }
  return url
}

function failConnection(error: unknown): never {
  throw new Error(`与即梦服务的连接中断 (${errorMessage(error)})`, { cause: asRecord(error).cause })
}

/** No connection was made, so the service cannot have seen the request. */
function neverLeft(error: unknown): boolean {
  const { cause } = asRecord(error)
  const attempts = [cause, ...recordList(asRecord(cause).errors)]
  return attempts.some((attempt) => {
    const { code, syscall } = asRecord(attempt)
    return code === 'UND_ERR_CONNECT_TIMEOUT' || syscall === 'connect' || syscall === 'getaddrinfo'
  })
}

/** The service may have taken the order, and the author should know before ordering again. */
export const fateUnknown = (error: unknown) =>
  new Error(`${errorMessage(error)}；提交状态未知，为避免重复扣点，没有自动重新提交`, { cause: error })

const isFateUnknown = (error: unknown, uri: string) =>
  isCharged(uri) && !(error instanceof JimengError) && !neverLeft(error)

function mayRepeat(error: unknown, uri: string): boolean {
  if (isCharged(uri)) return neverLeft(error) || asRecord(error).code === SIGNATURE_TIMEOUT
  const message = errorMessage(error)
  return isJimengSignatureTimeoutMessage(message) || /aborted|terminated|timeout|fetch failed|network/.test(message)
}

/** One request to the service's web API, answered without its envelope. */
export async function jimengRequest(
  method: string,
  uri: string,
  sessionId: string,
  { params, data, headers, timeout = TIMEOUT_MS }: JimengRequestOptions = {},
): Promise<unknown> {
  const url = addressOf(uri, params)
  const verb = method.toUpperCase()
  const hasBody = data !== undefined && verb !== 'GET'

  async function attempt(): Promise<unknown> {
    const ownHeaders = buildJimengRequestHeaders(uri, sessionId, headers)
    const init = hasBody
      ? { headers: { ...ownHeaders, 'Content-Type': 'application/json' }, body: JSON.stringify(data) }
      : { headers: ownHeaders }
    const startedAtMs = Date.now()
    const send = (signal: AbortSignal) => fetch(url, { method: verb, ...init, signal })
    const response = await withTimeoutSignal(timeout, 'timeout', send).catch(failConnection)
    updateServerClockFromResponse(response, startedAtMs)
    const body = parseJson(await response.text().catch(failConnection))
    if (body === undefined) throw new Error(`即梦服务的回答无法读取 (HTTP ${response.status})`)
    return checkJimengResult(body)
  }

  for (let count = 1; ; count++) {
    try {
      return await attempt()
    } catch (error) {
      if (count === ATTEMPTS || !mayRepeat(error, uri)) throw isFateUnknown(error, uri) ? fateUnknown(error) : error
      if (isJimengSignatureTimeoutMessage(errorMessage(error))) await synchronizeServerClock()
    }
    await pause(count * 1000)
  }
}
