// Made-up novel sites on one loopback server, told apart by the first label of the host name.
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text as readBody } from 'node:stream/consumers'

export const TOKEN = 'secret-token-7f3a'
/** A book id that would call the server if it ever became code. */
export const HOSTILE_ID = `1"');fetch('/ran');//</script>\${fetch('/ran')}`

export interface Answer {
  status?: number
  headers?: Record<string, string>
  body?: string | Buffer
}
export interface SiteRequest {
  site: string
  url: URL
  message: IncomingMessage
  body: string
}
/** Answers in place of the site, unless it returns nothing. */
export type Switch = (request: SiteRequest) => Answer | 'hang' | undefined

const times = <T>(count: number, make: (n: number) => T) => Array.from({ length: count }, (_, index) => make(index + 1))
const lines = (...texts: Array<string | number>) => texts.map((text) => `<div>${text}</div>`).join('')
const inScript = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c')
export const html = (body: string): Answer => ({ body })
export const json = (value: unknown): Answer => ({ body: JSON.stringify(value) })

const decoder = new TextDecoder('gb18030')
const GB_CODES = new Map(
  times(0x7e00, (n) => Buffer.from([0x81 + (n >> 8), n & 0xff])).map((code) => [decoder.decode(code), code]),
)
const inGb18030 = (text: string): Answer => ({
  headers: { 'content-type': 'text/html; charset=gb18030' },
  body: Buffer.concat([...text].map((char) => GB_CODES.get(char) ?? Buffer.from(char))),
})

function qidianMobile(): Answer {
  const records = [
    {
      bName: '夜渡',
      bid: 11,
      bAuth: '林晚',
      cat: '玄幻',
      subCat: '东方玄幻',
      cnt: '80万字',
      rankCnt: '3万',
      desc: '过江。',
    },
    { bid: 12 },
    { bookName: '盐路', bookId: 13 },
  ]
  const data = inScript({ pageContext: { pageProps: { pageData: { records } } } })
  return html(`<script id='vite-plugin-ssr_pageContext' type="application/json">${data}</script>`)
}

function qidian({ url }: SiteRequest): Answer {
  if (url.pathname.startsWith('/book/')) return html('<p class="all-label"><a>重生</a><a>权谋</a></p>')
  return html(`<div class="book-img-text"><ul><li>广告</li><li><h2><a href="${url.origin}/book/11/">夜渡</a></h2>
    <p class="author"><a class="name">林晚</a><a>玄幻</a><a>东方玄幻</a><span>连载</span></p>
    <p class="intro">过江。</p><p class="update">第9章\n  启程</p></li></ul></div>`)
}

function fanqie({ url }: SiteRequest): Answer {
  const id = /^\/page\/(\d+)/.exec(url.pathname)?.[1]
  if (id) {
    const categoryV2 = JSON.stringify([{ ObjectId: 1, Name: '都市脑洞' }])
    return html(
      inScript({ bookName: `真名${id}`, author: '林晚', abstract: '【重生+经商】从一条船开始。', categoryV2 }),
    )
  }
  const book = (n: number) => ({
    bookId: n === 2 ? HOSTILE_ID : n,
    bookName: '\ue3e8',
    read_count: 12_500,
    wordNumber: '9000',
    creationStatus: 1,
  })
  const state = url.pathname.endsWith('_1141') ? { moved: { here: times(35, book) } } : {}
  return html(`<a href="/rank/1_2_1141">都市</a><a href="/rank/1_2_1141">更多</a><a href="/rank/1_2_8">历史</a>
    <a href="/rank/0_2_1139">古言</a><script>window.__INITIAL_STATE__ = ${inScript(state)}</script>`)
}

function jjwxc({ url }: SiteRequest): Answer {
  if (url.pathname === '/onebook.php') {
    return inGb18030(`<span itemprop="collectedCount">12,345</span><span itemprop="wordCount">9000字</span>
      <span itemprop="updataStatus"> 连载</span>`)
  }
  const book = (n: number) => lines(`<a href="onebook.php?novelid=${n}">春山${n}</a>`, `作者${n}`)
  return inGb18030(lines('首页', '古代言情') + book(1) + book(2) + lines('幻想现言') + book(3) + lines('关于', '联系'))
}

const ciweimao = () =>
  html(
    lines(
      '点击榜',
      '收藏榜',
      '点击榜',
      '周榜',
      'NO.1',
      '<a href="/book/1">夜 渡</a>',
      '林晚',
      '9.9万',
      '<a href="/book/2">2[玄幻]盐路<p>3.1万</p></a>',
    ),
  )

/** The tab of the channel comes only after it has been looked for once, and the list only after both tabs. */
function qimao(): Answer {
  const list =
    lines(
      '日榜',
      '<a href="/shuku/7/">1</a>',
      '<a href="/shuku/7/">夜渡</a>',
      '林晚',
      '都市',
      '异能',
      '连载中',
      '80万字',
    ) + lines('过江。', '<a href="/shuku/7/">最近更新 第9章 启程</a>', '12.5 万 热度', '加入书架', 2, '盐路')
  return html(`<nav id="tabs"></nav><span onclick="if (window.chosen) books.hidden = false">大热榜</span>
    <main id="books" hidden>${list}</main><script>
      const find = document.querySelectorAll.bind(document)
      document.querySelectorAll = (selector) => {
        const found = find(selector)
        if (selector.includes('button')) tabs.innerHTML ||= '<span onclick="window.chosen = true">男生榜</span>'
        return found
      }</script>`)
}

function dz(): Answer {
  const told = (n: number) =>
    `<a href="/book/${n}">归期${n} 9.2分</a> <a href="/book/${n}">她·走了·完结·3字${'长'.repeat(150)}</a>`
  const card = (n: number) =>
    `<section><a href="/book/${n}"><img></a>${n <= 4 ? told(n) : ''}<p>林晚 · 虐恋 · 完本 · 9000字</p></section>`
  return html(times(10, card).join(''))
}

export const heiyanRows = (named: number) =>
  times(20, (n) => ({
    id: `a/${n}`,
    name: n <= named ? `短篇${n}` : '',
    userName: '林晚',
    classifyStr: n === 1 ? '女频' : '男频',
    typeDesc: '虐恋',
    words: 900,
    price: 0,
  }))

function heiyanApi({ url, body }: SiteRequest): Answer {
  if (!url.pathname.endsWith('/list')) return json({ data: { tags: ['追妻', '重生'], description: '她走了。' } })
  return json({ code: 200, data: { total: '20', rows: body.startsWith('pageNum=1&') ? heiyanRows(20) : [] } })
}

const SITES: Record<string, (request: SiteRequest) => Answer> = {
  // Node asks the system for a name, which need not know `*.localhost`.
  127: qidianMobile,
  qidian,
  fanqie,
  jjwxc,
  ciweimao,
  qimao,
  dz,
  heiyan: () => ({ headers: { 'set-cookie': `Admin-Token=${TOKEN}; Path=/` }, body: '书库' }),
  api: heiyanApi,
}

const HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'access-control-allow-origin': '*',
  'access-control-allow-headers': 'authorization',
}

export async function startSites() {
  const state = { requests: [] as SiteRequest[], instead: undefined as Switch | undefined }
  const server = createServer(async (message, response) => {
    const url = new URL(`http://${message.headers.host}${message.url}`)
    if (message.method === 'OPTIONS' || url.pathname === '/favicon.ico') return response.writeHead(204, HEADERS).end()
    const request = { site: url.hostname.split('.')[0]!, url, message, body: await readBody(message) }
    state.requests.push(request)
    const answer = state.instead?.(request) ?? SITES[request.site]?.(request) ?? html('别处')
    if (answer !== 'hang') response.writeHead(answer.status ?? 200, { ...HEADERS, ...answer.headers }).end(answer.body)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const origin = (site: string) => `http://${site}.localhost:${port}`
  const settings = {
    ...Object.fromEntries(
      ['fanqie', 'jjwxc', 'ciweimao', 'qimao', 'dz'].map((site) => [site, { origin: origin(site) }]),
    ),
    qidian: { origin: origin('qidian'), mobileOrigin: `http://127.0.0.1:${port}` },
    heiyan: { origin: origin('heiyan'), apiOrigin: origin('api') },
  }
  return Object.assign(state, { origin, settings, close: () => server.close().closeAllConnections() })
}
