import { readErrorText, readRefusal, readRetryAfterMs } from '@main/cloud/answers'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { delay } from '@shared/async/waits'
import { sanitizeLog, withoutSecret } from '@shared/logging/redact'
import { asRecord, errorCode, errorMessage, recordList, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import { modelServiceUrl } from '../model-address'
import { explainComplaint, explainConnectionFailure, refusesTools } from './complaints'
import { createConcessions, type Rule } from './concessions'
import type { SettingNames, UpstreamOptions } from './upstream-options'

const INVALID_REQUEST = [400, 422]
/** Over its rate limit, or still loading the model. */
const BUSY = [429, 503]
/** More are made only between servers behind one address that want opposite things. */
const MAX_CONCESSIONS = 12
const MAX_WAITS = 3
const FIRST_WAIT_MS = 2000
const LONGEST_WAIT_MS = 30_000

/** Not read at the start: the books open with a wrong address, too, and only who needs the model hears of it. */
function chatCompletionsUrl({ url, trustsHomeNetwork }: UpstreamOptions, setting: string): string {
  const base = modelServiceUrl(url, `模型服务（${setting}）`, trustsHomeNetwork)
  const { pathname, search } = new URL(url)
  if (base.endsWith('/chat/completions')) return base + search
  return `${base}${pathname === '/' ? '/v1' : ''}/chat/completions${search}`
}

/** Sends chat requests to the author's model server, and words its failures so that the author can help. */
export function createModelLine(options: UpstreamOptions, settings: SettingNames) {
  const { url, key } = options
  const headers = { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) }
  // A model on the author's own machine may think for longer than any default limit.
  const pool = createConnectionPool({ headersTimeout: 0, bodyTimeout: 0 })
  const concessions = createConcessions()
  const withoutKey = (text: string) => sanitizeLog(withoutSecret(text, key))

  function toRefusal(error: unknown): Refusal {
    if (error instanceof Refusal) return error
    const cause = asRecord(asRecord(error).cause)
    const failure = explainConnectionFailure(errorCode(cause), url, settings)
    if (failure) return new Refusal(failure.status, failure.message)
    const said = errorMessage(cause) || errorMessage(error)
    const { status, message } = explainComplaint({ status: 200, said, endpoint: url }, settings)
    return new Refusal(status, withoutKey(message))
  }

  /** A refused request has cost nothing, so it may be sent again: later to a busy server, plainer to a strict one. */
  async function send(request: UnknownRecord, signal: AbortSignal, waits = 0, rules: Rule[] = []): Promise<Response> {
    const endpoint = chatCompletionsUrl(options, settings.url)
    const response = await pool.fetch(endpoint, { method: 'POST', headers, body: JSON.stringify(request), signal })
    if (response.ok) {
      concessions.learn(request.model, rules)
      return response
    }
    const { status } = response
    const text = await readRefusal(response)
    const said = await readErrorText(response, text)
    const lacksTools = recordList(request.tools).length > 0 && refusesTools(said)
    const mayConcede = !lacksTools && INVALID_REQUEST.includes(status) && rules.length < MAX_CONCESSIONS
    const concession = mayConcede && concessions.concede(request, text)
    if (concession) return send(concession.plainer, signal, waits, [...rules, ...concession.rules])

    const retryAfterMs = readRetryAfterMs(response)
    const waitMs = retryAfterMs ?? FIRST_WAIT_MS * 2 ** waits
    if (BUSY.includes(status) && waits < MAX_WAITS && waitMs <= LONGEST_WAIT_MS) {
      await delay(waitMs, signal)
      return send(request, signal, waits + 1, rules)
    }
    const refusal = explainComplaint({ status, said, endpoint, retryAfterMs, lacksTools }, settings)
    const retryAfter = response.headers.get('retry-after')
    const told = retryAfter ? { 'retry-after': retryAfter } : undefined
    throw new Refusal(refusal.status, withoutKey(refusal.message), undefined, told)
  }

  return {
    send: (request: UnknownRecord, signal: AbortSignal) => send(concessions.apply(request), signal),
    toRefusal,
    close: pool.close,
  }
}
