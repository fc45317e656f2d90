import { estimateTokens } from '@shared/ai/token-estimate'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { choice } from '@shared/values'
import { createDeepSeekMaxThinkingFetch } from '../line-adapters'
import type { Fetch } from '../request-rewrite'
import { CONTEXT_BUDGET_EXCEEDED, requestTokenLimit } from './request-size'
import type { StreamFunction } from './types'

/** Turns over `fetch`. A failure of the transport is thrown as it came, with its status and `requestNotSent`. */
export function tansyStream(
  snapshot: LongTextModelSnapshot,
  fetch: Fetch,
  onFailure?: (error: unknown) => void,
): StreamFunction {
  const deepSeekEffort = choice(snapshot.reasoningEffort, ['disabled', 'low', 'high', 'max'], 'high')

  return async (model, conversation, options) => {
    let failure: unknown
    const send: Fetch = async (address, init) => {
      if (estimateTokens(String(init?.body)) > requestTokenLimit(model)) {
        throw Object.assign(new Error(CONTEXT_BUDGET_EXCEEDED), { requestNotSent: true })
      }
      const response = await fetch(address, init)
      if (response.ok) return response
      await response.body?.cancel()
      const fields = { statusCode: response.status, responseReceived: true }
      throw Object.assign(new Error(`模型线路拒绝请求（HTTP ${response.status}）`), fields)
    }
    const observed: Fetch = (address, init) =>
      send(address, init).catch((error) => {
        failure = error
        onFailure?.(error)
        throw error
      })

    const line = createDeepSeekMaxThinkingFetch(observed, deepSeekEffort, undefined, () => model.isDeepSeekV4)
    const { requestReply } = await import('./kit-turn')
    return requestReply(model, conversation, { ...options, fetch: line, temperature: snapshot.temperature }).catch(
      (error) => {
        throw failure ?? error
      },
    )
  }
}
