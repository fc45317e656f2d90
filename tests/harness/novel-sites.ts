// Two made-up novel sites. The first puts its text in by script, so that only a rendered page holds it; the second keeps
// it in a state object and answers rank requests.
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { MarketPlatform } from '@shared/market/types'

interface SiteBook {
  title: string
  author?: string
  blurb?: string
  tags?: string[]
  /** In units of ten thousand. */
  words?: number
  chapters?: string[]
}

type Site = 'qidian' | 'qidianMobile' | 'fanqie'

const links = (addresses: string[]) => addresses.map((href) => `<a href="${href}">前往</a>`).join('')
const paragraphs = (text: string) =>
  text
    .split('\n')
    .map((line) => `<p>${line}</p>`)
    .join('')
const state = (value: object) => `<script>window.__INITIAL_STATE__=${JSON.stringify(value)};</script>`

export async function startNovelSites() {
  const requests: string[] = []
  const sites = {
    /** By id. */
    books: {} as Record<string, SiteBook>,
    /** The ids of the rank page, in its order. */
    rank: [] as string[],
    /** What answers in place of a page: a status, or "hang". By the end of the path. */
    faults: {} as Record<string, number | 'hang'>,
    requests,
    origins: { qidian: '', qidianMobile: '', fanqie: '' } satisfies Record<Site, string>,
    /** The setting that puts these sites in place of the real ones. */
    get env() {
      return { PLOTVANE_MARKET_SITES: JSON.stringify(sites.origins) }
    },
    rankUrl: (platform: MarketPlatform) =>
      `${sites.origins[platform]}/rank/${platform === 'qidian' ? 'hot/' : '1_2_35'}`,
    bookUrl: (platform: MarketPlatform, id: string) =>
      `${sites.origins[platform]}/${platform === 'qidian' ? `book/${id}/` : `page/${id}`}`,
    faultOf: (path: string) => Object.entries(sites.faults).find(([ending]) => path.endsWith(ending))?.[1],
    qidianPage,
    close() {
      for (const server of servers) server.close()
      for (const server of servers) server.closeAllConnections()
    },
  }

  function qidianPage(path: string): string | undefined {
    if (path.startsWith('/rank/')) return sites.rank.map((id) => links([`/book/${id}/`, `//x/book/${id}/`])).join('')
    const [, kind, id = '', part] = path.split('/')
    const book = sites.books[id]
    if (!book) return undefined
    const { title, author = '', blurb = '', tags = [], words = 0, chapters = [] } = book
    if (kind === 'chapter') {
      return `<h1>${title} 第${part}章</h1><main class="content">${paragraphs(chapters[Number(part) - 1] ?? '')}</main>`
    }
    if (part === 'catalog') {
      return chapters.map((_, index) => `<a href="/chapter/${id}/${index + 1}/">第${index + 1}章</a>`).join('')
    }
    return `<h1>${title}</h1><p class="writer"><a>${author}</a></p><p id="book-intro-detail">${blurb}</p>
      ${tags.map((tag) => `<span class="all-label"></span><a>${tag}</a>`).join('')}
      <p class="count"><em>${words}</em><cite>万字</cite></p>`
  }

  function fanqiePage(url: URL): string | undefined {
    const [, kind, id = ''] = url.pathname.split('/')
    if (kind === 'api') {
      return JSON.stringify({ data: { book_list: sites.rank.map((bookId) => ({ bookId })) } })
    }
    if (kind === 'rank') return state({ rank: { rankVersion: 7, book_list: sites.rank.map((bookId) => ({ bookId })) } })
    const [bookId = '', part] = id.split('00000')
    const book = sites.books[bookId]
    if (!book) return undefined
    const { title, author, blurb, tags, words = 0, chapters = [] } = book
    if (kind === 'reader') {
      const chapterData = { title: `第${part}章`, content: paragraphs(chapters[Number(part) - 1] ?? '') }
      return state({ reader: { chapterData } })
    }
    const itemIds = chapters.map((_, index) => `${bookId}00000${index + 1}`)
    const wordNumber = words * 10_000 + 0.4
    return state({ page: { bookName: title, author, abstract: blurb, tags, wordNumber, itemIds } })
  }

  function serve(site: Site) {
    return createServer((request, response) => {
      const url = new URL(request.url ?? '/', sites.origins[site])
      requests.push(`${site} ${url.pathname}${url.search}`)
      const fault = sites.faultOf(url.pathname)
      if (fault === 'hang') return
      const page = site === 'fanqie' ? fanqiePage(url) : qidianPage(url.pathname)
      const body = fault ? undefined : page
      const isApi = url.pathname.startsWith('/api')
      response.statusCode = fault ?? (body === undefined ? 404 : 200)
      response.setHeader('content-type', isApi ? 'application/json' : 'text/html; charset=utf-8')
      const isBuiltByScript = site !== 'fanqie' && body !== undefined
      response.end(isBuiltByScript ? `<body><script>document.body.innerHTML = ${JSON.stringify(body)}</script>` : body)
    })
  }

  const names: Site[] = ['qidian', 'qidianMobile', 'fanqie']
  const servers = names.map(serve)
  for (const [index, server] of servers.entries()) {
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    sites.origins[names[index]!] = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  }
  return sites
}
