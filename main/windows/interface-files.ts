import { serveFile } from '@desktop/serve-file'
import { folderRoute, type PageRoute, type PageRoutes } from '@main/app/page-routes'
import { builtPath, resourcePath } from '@main/support/installation'

export const ICON_PATH = '/icon.png'

/** Serves the built interface, or that of a development server when its address is given. */
export function serveInterface(routes: PageRoutes, devServerUrl?: string): void {
  const built = folderRoute(builtPath('ui'))
  routes.add('/', devServerUrl ? relayTo(devServerUrl) : (rest, request) => built(rest || 'index.html', request))
  routes.add(ICON_PATH, (_rest, request) => serveFile(request, resourcePath('icon.png')))
}

// Relayed rather than loaded, since only the studio's own origin gets the bridge.
function relayTo(serverUrl: string): PageRoute {
  return async (_rest, { url, headers }) => {
    const target = Object.assign(new URL(serverUrl), { pathname: url.pathname, search: url.search })
    const response = await fetch(target, { headers: { accept: headers.accept ?? '*/*' } })
    return {
      status: response.status,
      headers: { 'content-type': response.headers.get('content-type') ?? '' },
      body: new Uint8Array(await response.arrayBuffer()),
    }
  }
}
