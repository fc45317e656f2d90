import { isRecord, parseJson, type UnknownRecord } from '@shared/values'

export type Fetch = typeof globalThis.fetch

/** Answers the body to send in place of the given one, or nothing to leave the request alone. */
type BodyRewrite = (body: UnknownRecord, url: string) => UnknownRecord | undefined

export const isChatTarget = (url: string): boolean => /\/chat\/completions(?:\?|$)/i.test(url)
export const isResponsesTarget = (url: string): boolean => /\/responses\/?(?:\?|$)/i.test(url)

/** A fetch that rewrites JSON request bodies. Any other request passes unchanged. */
export function rewritingFetch(inner: Fetch, rewrite: BodyRewrite): Fetch {
  return (target, init) => {
    const body = typeof init?.body === 'string' ? parseJson(init.body) : undefined
    const rewritten = isRecord(body) && rewrite(body, target instanceof Request ? target.url : String(target))
    if (!rewritten) return inner(target, init)
    const headers = new Headers(init?.headers)
    headers.delete('content-length')
    return inner(target, { ...init, headers, body: JSON.stringify(rewritten) })
  }
}
