import { createPageRoutes, folderRoute } from '@main/app/page-routes'
import { CHARACTER_TEMPLATES_FOLDER } from '@main/assets/worker/client'
import { ACCESS_KEY, accessKey, isLocalProof, isSigned } from '@main/support/local-cloud-key'
import { serveInterface } from '@main/windows/interface-files'
import { CHARACTER_TEMPLATES_ROUTE } from '@shared/characters/templates'
import { asText } from '@shared/values'
import { ACCESS_KEY_ITEM } from '@shared/web-edition/page-proof'
import { Refusal } from '../http'
import type { Route } from '../route'
import { withCheckedScripts } from './checked-scripts'
import type { Sealing } from './sealing'
import type { SessionRequest } from './sessions'

type Visit = Pick<SessionRequest, 'port' | 'peerUser'>

/** Lets browsers in that come with the key of an address. */
function createEntrance() {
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

/** The built interface. Every address that is no file is one of its pages. */
export function interfaceRoute(sealing: Sealing): Route {
  const files = createPageRoutes()
  const entrance = createEntrance()
  serveInterface(files)
  files.add(CHARACTER_TEMPLATES_ROUTE, folderRoute(CHARACTER_TEMPLATES_FOLDER))
  return {
    method: 'GET',
    path: '/(?!api/).*',
    open: true,
    isInterface: true,
    async handle({ request: { path, query, headers, port, peerUser }, answer }) {
      const key = query.get(ACCESS_KEY)
      if (key !== null) {
        const page = entrance.open(key, path, { port, peerUser })
        return answer.send(200, 'text/html; charset=utf-8', page, { 'cache-control': 'no-store' })
      }
      const read = (pathname: string) =>
        files.serve({
          url: new URL(pathname, 'http://studio'),
          method: 'GET',
          headers: { range: asText(headers.range) },
        })
      const found = await read(path)
      const isPage = asText(headers.accept).includes('text/html')
      const file = found ?? (isPage ? await read('/') : undefined)
      if (!file) throw new Refusal(404, '没有这个文件')
      const { 'content-type': type = '', ...others } = file.headers ?? {}
      const send = (body: string | Uint8Array, caching: string) =>
        answer.send(file.status ?? 200, type, body, {
          ...others,
          'cache-control': caching,
          'x-frame-options': 'DENY',
        })
      const { body = '' } = file
      if (type.startsWith('text/html')) {
        const page = await withCheckedScripts(Buffer.from(body).toString())
        return send(sealing.addKey(page, port), 'no-store')
      }
      // A new build has new names for its files.
      await send(body, found && path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache')
    },
  }
}
