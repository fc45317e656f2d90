// Qimao shows all its rank lists on one page, behind a tab for the channel and a tab for the list.
const { sleep } = require('./cdp-utils')
const { evalJSONBase64 } = require('./lib/agent-browser')
const page = require('./lib/page')
const { groupBookLinks, linesOf, urlOfTitle } = require('./lib/page-text')
const report = require('./lib/report')
const { attempt, readOptions, runScraper, selectedIds } = require('./lib/run')
const { readSite } = require('./lib/sites')

/** @typedef {import('./lib/page').Tab} Tab */
/** @typedef {import('./lib/sites').Site} Site */
/** @typedef {{ rank: number, url?: string } & typeof NO_FIELDS} Book */

const RANK_PATH = '/paihang'
const CHANNELS = [
  { id: 'male', label: '男频', tab: '男生' },
  { id: 'female', label: '女频', tab: '女生' },
]
const RANK_TYPES = [
  { id: 'hot', label: '大热榜' },
  { id: 'new', label: '新书榜' },
  { id: 'finish', label: '完结榜' },
  { id: 'collect', label: '收藏榜' },
  { id: 'update', label: '更新榜' },
]
const NO_FIELDS = {
  title: '',
  author: '',
  genre: '',
  subGenre: '',
  status: '',
  words: '',
  heat: '',
  update: '',
  desc: '',
}
const FIELDS_IN_ORDER = /** @type {const} */ (['title', 'author', 'genre', 'subGenre'])

/** @param {Tab} tab @param {string} text */
const clickTab = (tab, text) => page.clickTab(tab, [text, `${text}榜`])

/** @param {Tab} tab @param {string} text */
function clickTabRetry(tab, text) {
  if (clickTab(tab, text)) return true
  sleep(1500)
  return clickTab(tab, text)
}

/** @param {Tab} tab @param {string} text */
function switchTo(tab, text, name = text) {
  const found = clickTabRetry(tab, text)
  console.log(found ? `  ✓ 切换到${name}` : `  ⚠ 未找到「${text}」tab`)
  if (found) sleep(2000)
  return found
}

/** @param {Book} book @param {string} line */
function takeLine(book, line) {
  if (/^(加入书架|立即阅读|蝉联|榜首)/.test(line)) return
  const heat = /([\d.]+)\s*(万)\s*热度/.exec(line) ?? /^([\d.]+)\s*热度$/.exec(line)
  const nextField = FIELDS_IN_ORDER.find((field) => !book[field])
  if (heat) book.heat = heat.slice(1).join('')
  else if (line.startsWith('最近更新')) book.update = line.replace(/^最近更新\s*/, '')
  else if (line === '连载中' || line === '已完结') book.status = line
  else if (/^[\d.]+万?字$/.test(line)) book.words = line
  else if (nextField) book[nextField] = line
  else book.desc = book.desc ? `${book.desc} ${line}` : line
}

/** @param {string} text What the page shows; the list begins after the tabs of the periods. */
function extractBooksFromText(text) {
  const start = text.indexOf(text.includes('日榜') ? '日榜' : '月榜')
  if (start < 0) return []
  /** @type {Book[]} */
  const books = []
  for (const line of linesOf(text.slice(start))) {
    const book = books.at(-1)
    if (/^\d{1,2}$/.test(line)) books.push({ rank: Number(line), ...NO_FIELDS })
    else if (book) takeLine(book, line)
  }
  return books.filter(({ title }) => title)
}

/** @param {import('./lib/page').Link[]} links @param {string} origin */
function extractBookUrls(links, origin) {
  return groupBookLinks(links, {
    idPattern: /\/(?:shuku|book)\/(\d+)/,
    titleOf: (text) => (/^(\d+$|最近更新|最新)/.test(text) ? '' : text),
    urlOf: (bookId) => `${origin}/shuku/${bookId}/`,
  })
}

/** @param {Tab} tab @param {Site} site @param {string} channelTab @param {string} listTab */
function readList(tab, site, channelTab, listTab) {
  tab.open(site.origin + RANK_PATH, 3000)
  if (!page.probeSite(tab, site)) return undefined
  if (!switchTo(tab, channelTab, `${channelTab}频`) || !switchTo(tab, listTab)) return undefined
  tab.scrollAndSettle(5)
  return {
    books: extractBooksFromText(page.readPageText(tab)),
    links: extractBookUrls(page.readLinks(tab), site.origin),
  }
}

/** @param {Book} book */
function bookLines({ rank, title, author, genre, subGenre, status, words, heat, update, url, desc }) {
  return [
    `### #${rank} ${title}`,
    ...report.metaLine([author, genre, subGenre, status, words, heat && `${heat}热度`]),
    ...report.labelled('最新更新', update),
    ...report.bookLink(url),
    ...report.synopsis(desc),
  ]
}

/** @param {Tab} tab @param {Site} site @param {string} channelId @param {string} typeId */
function scrapeRank(tab, site, channelId, typeId) {
  const channel = CHANNELS.find(({ id }) => id === channelId)
  const type = RANK_TYPES.find(({ id }) => id === typeId)
  if (!channel || !type) {
    console.log('  ⚠ 未知频道或榜单类型')
    return undefined
  }
  const label = channel.label + type.label
  const address = site.origin + RANK_PATH
  console.log(`\n→ 采集 七猫${label}...`)
  const list = attempt(`[qimao] ${label} 页面加载或提取出错`, () => readList(tab, site, channel.tab, type.label))
  if (!list) return undefined
  const { books, links } = list
  const count = books.length
  if (!count) {
    console.error(
      `[qimao] 采集失败：页面结构可能已变（选择器没匹配到数据），请检查榜单URL或更新选择器 (${address} ${label})`,
    )
    return undefined
  }

  for (const book of books) {
    book.url = attempt(`[qimao] URL匹配出错（#${book.rank} ${book.title}）`, () => urlOfTitle(links, book.title))
  }
  const linked = books.filter(({ url }) => url).length
  const heated = books.filter(({ heat }) => heat).length
  console.log(`  ✓ 提取 ${count} 本（链接 ${linked}/${count}，热度 ${heated}/${count}）`)
  const head = report.header(`七猫 · ${channel.label} · ${type.label}`, [
    `作品页链接：${linked} / ${count}`,
    `热度命中：${heated} / ${count}`,
    `来源：${address}`,
    report.fetchedAt(),
    `条目数：${count}`,
  ])
  const body = books.flatMap((book) => [
    ...(attempt(`[qimao] ${label} 第${book.rank}条处理出错`, () => bookLines(book)) ?? []),
    ...report.END_OF_BOOK,
  ])
  return { name: `七猫${label}`, lines: [...head, ...body] }
}

/** @param {string[]} args */
function main(args) {
  const { text, port, outdir } = readOptions(args)
  const site = readSite('qimao', '七猫')
  const tab = page.attachTab(port, 'base64')
  const channelIds = CHANNELS.map(({ id }) => id)
  const typeIds = RANK_TYPES.map(({ id }) => id)
  for (const channelId of selectedIds(text('--channel', 'male'), channelIds)) {
    for (const typeId of selectedIds(text('--type', 'hot'), typeIds)) {
      const document = scrapeRank(tab, site, channelId, typeId)
      if (document) report.saveReport(outdir, document.name, document.lines)
    }
  }
}

module.exports = {
  CHANNELS,
  RANK_TYPES,
  main,
  scrapeRank,
  clickTab,
  clickTabRetry,
  extractBooksFromText,
  extractBookUrls,
  probePage: page.probePage,
  evalJSON: evalJSONBase64,
}

if (require.main === module) runScraper('七猫', main)
