import { createPageRoutes, folderRoute } from '@main/app/page-routes'
import { CHARACTER_TEMPLATES_FOLDER } from '@main/assets/worker/client'
import { ACCESS_KEY } from '@main/support/local-cloud-key'
import { serveInterface } from '@main/windows/interface-files'
import { CHARACTER_TEMPLATES_ROUTE } from '@shared/characters/templates'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import type { Route } from '../route'
import { createEntrance } from './entrance'

/** The built interface. Every address that is no file is one of its pages. */
export function interfaceRoute(): Route {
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
      await answer.send(file.status ?? 200, type, file.body ?? '', {
        ...others,
        // A new build has new names for its files; only the page itself keeps its address.
        'cache-control': found && path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
        'x-frame-options': 'DENY',
      })
    },
  }
}
