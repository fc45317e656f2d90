import { readComplaint, readRefusal } from '@main/cloud/answers'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { recordList, type UnknownRecord } from '@shared/values'
import { modelServiceUrl } from '../model-address'
import { askUntilTaken, createFailureWords } from '../model-requests'
import { blamesTools, refusesTools } from './complaints'
import { createConcessions, type Rule } from './concessions'
import { type UpstreamOptions, WRITING_SETTINGS } from './upstream-options'

const INVALID_REQUEST = [400, 422]
/** More are made only between servers behind one address that want opposite things. */
const MAX_CONCESSIONS = 12

/**
 * A model on the author's own machine may think for longer than any usual limit. A server that says nothing for so long
 * never will, and would hold up a batch for good.
 */
const LONGEST_SILENCE_MS = 3_600_000

/** Not read at the start: the books open with a wrong address, too, and only who needs the model hears of it. */
function chatCompletionsUrl({ url, trustsHomeNetwork }: UpstreamOptions, setting: string): string {
  const base = modelServiceUrl(url, `模型服务（${setting}）`, trustsHomeNetwork)
  const { pathname, search } = new URL(url)
  if (base.endsWith('/chat/completions')) return base + search
  return `${base}${pathname === '/' ? '/v1' : ''}/chat/completions${search}`
}

/** Sends chat requests to the author's model server, and words its failures so that the author can help. */
export function createModelLine(options: UpstreamOptions) {
  const { key, settings = WRITING_SETTINGS } = options
  const headers = { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) }
  const pool = createConnectionPool({ headersTimeout: LONGEST_SILENCE_MS, bodyTimeout: LONGEST_SILENCE_MS })
  const concessions = createConcessions()
  const { refusalOf, toRefusal } = createFailureWords(options, 'text')

  /** A refused request has cost nothing, so it may be sent again: later to a busy server, plainer to a strict one. */
  async function send(request: UnknownRecord, signal: AbortSignal, rules: Rule[] = []): Promise<Response> {
    const endpoint = chatCompletionsUrl(options, settings.url)
    const init = { method: 'POST', headers, body: JSON.stringify(request), signal }
    const response = await askUntilTaken(() => pool.fetch(endpoint, init), signal)
    if (response.ok) {
      concessions.learn(request.model, rules)
      return response
    }
    const text = await readRefusal(response)
    const said = await readComplaint(response, text)
    const { status } = response
    const hasTools = recordList(request.tools).length > 0
    const isInvalid = INVALID_REQUEST.includes(status)
    const mayConcede = isInvalid && rules.length < MAX_CONCESSIONS && !(hasTools && refusesTools(said))
    const concession = mayConcede && concessions.concede(request, text)
    if (concession) return send(concession.plainer, signal, [...rules, ...concession.rules])
    const lacksTools = hasTools && (refusesTools(said) || (isInvalid && blamesTools({ status, said })))
    throw await refusalOf(response, endpoint, { said, lacksTools })
  }

  return {
    send: (request: UnknownRecord, signal: AbortSignal) => send(concessions.apply(request), signal),
    toRefusal,
    close: pool.close,
  }
}
