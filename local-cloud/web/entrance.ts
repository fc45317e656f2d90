import { accessKey, isLocalProof, isSigned } from '@main/support/local-cloud-key'
import { ACCESS_KEY_ITEM } from '@shared/web-edition/page-proof'
import type { SessionRequest } from './sessions'

type Visit = Pick<SessionRequest, 'port' | 'peerUser'>

/** Lets browsers in that come with the key of an address. */
export function createEntrance() {
  const used = new Set<string>()

  function isGood(key: string, { port, peerUser }: Visit): boolean {
    if (isLocalProof(key, 'web', port)) return true
    const [code = '', ...signed] = key.split('.')
    const isOfAnotherUser = peerUser !== undefined && peerUser !== process.getuid?.()
    if (isOfAnotherUser || used.has(code) || !isSigned(signed.join('.'), 'web-once', port, code)) return false
    used.add(code)
    return true
  }

  return {
    /** A page that keeps the access key where its origin alone can read it, and out of the address and the history. */
    open(key: string, path: string, visit: Visit): string {
      const [item, value, next] = [
        ACCESS_KEY_ITEM,
        isGood(key, visit) ? accessKey(visit.port) : '',
        path.replace(/^\/+/, '/'),
      ].map((text) => JSON.stringify(text).replaceAll('<', '\\u003c'))
      const keep = value === '""' ? '' : `try { localStorage.setItem(${item}, ${value}) } catch {}`
      return `<!doctype html><meta charset="utf-8"><script>${keep}\nlocation.replace(${next})</script>`
    },
  }
}
