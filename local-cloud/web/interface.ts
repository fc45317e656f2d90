import { createPageRoutes, folderRoute } from '@main/app/page-routes'
import { CHARACTER_TEMPLATES_FOLDER } from '@main/assets/worker/client'
import { ACCESS_KEY } from '@main/support/local-cloud-key'
import { serveInterface } from '@main/windows/interface-files'
import { CHARACTER_TEMPLATES_ROUTE } from '@shared/characters/templates'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import type { Route } from '../route'
import { withCheckedScripts } from './checked-scripts'
import { createEntrance } from './entrance'
import type { Sealing } from './sealing'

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
