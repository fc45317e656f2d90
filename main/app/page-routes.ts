import { join } from 'node:path'
import { serveFile } from '@desktop/serve-file'
import type { PageRequest, PageResponse, PageServer } from '@desktop/types'
import { relativeManagedPath } from '@main/support/managed-path'

/** `rest` is the decoded path behind the prefix. It comes from a page, so check it before it touches a file. */
export type PageRoute = (rest: string, request: PageRequest) => Promise<PageResponse | undefined>

/** The schemes whose pictures the studio's page may show. */
export const PAGE_SCHEMES = ['vq-canvas-preview'] as const

export interface PageRoutes {
  /** Serves bytes under the page's own origin, e.g. for `<img src="/assets/…">`. The longest prefix wins. */
  add(prefix: `/${string}`, route: PageRoute): void
  /** Serves the addresses of a scheme. They come from a page, and undecoded. */
  addScheme(scheme: (typeof PAGE_SCHEMES)[number], server: PageServer): void
}

export function createPageRoutes(): PageRoutes & { serve: PageServer } {
  const routes: { prefix: string; route: PageRoute }[] = []
  const schemes = new Map<string, PageServer>()
  return {
    add(prefix, route) {
      routes.push({ prefix, route })
      routes.sort((a, b) => b.prefix.length - a.prefix.length)
    },
    addScheme: (scheme, server) => void schemes.set(`${scheme}:`, server),
    async serve(request) {
      const { protocol } = request.url
      if (PAGE_SCHEMES.some((scheme) => protocol === `${scheme}:`)) return schemes.get(protocol)?.(request)
      const path = decodePath(request.url.pathname)
      if (path === undefined) return { status: 400 }
      const match = routes.find(({ prefix }) => path.startsWith(prefix))
      return match?.route(path.slice(match.prefix.length), request)
    },
  }
}

function decodePath(pathname: string): string | undefined {
  try {
    return decodeURIComponent(pathname)
  } catch {
    return undefined
  }
}

/** Serves the files below `root`, and none outside it. */
export function folderRoute(root: string): PageRoute {
  return async (rest, request) => {
    const path = join(root, rest)
    return relativeManagedPath(root, path) ? serveFile(request, path) : undefined
  }
}
