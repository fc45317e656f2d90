// Qidian's rank lists: from the mobile page, or through the browser from the PC page.
const { attachTab } = require('./lib/page')
const mobile = require('./lib/qidian-mobile')
const pc = require('./lib/qidian-pc')
const report = require('./lib/report')
const { messageOf, readOptions, runScraper, selectedIds } = require('./lib/run')
const { siteOrigin } = require('./lib/sites')

/** @typedef {{ id: string, label: string, mobilePath: string, mobileLabel?: string, pcPath?: string }} RankType */
/** @typedef {import('./lib/qidian-mobile').Book} Book */
/** @typedef {{ mode: string, detail: boolean, port: number, origin: string, mobileOrigin: string }} Options */

const MAX_DETAILED_BOOKS = 20

/** @type {RankType[]} */
const RANK_TYPES = [
  { id: 'hotsales', label: '畅销榜', mobilePath: '/rank/hotsales/' },
  { id: 'yuepiao', label: '月票榜', mobilePath: '/rank/yuepiao/' },
  { id: 'signnewbook', label: '签约作者新书榜', mobilePath: '/rank/sign/', mobileLabel: '签约榜' },
  { id: 'pubnewbook', label: '公众作者新书榜', mobilePath: '/rank/newbook/', mobileLabel: '新书榜' },
  { id: 'newauthor', label: '新人作者新书榜', mobilePath: '/rank/newauthor/', mobileLabel: '新人榜' },
  { id: 'newsign', label: '新人签约新书榜', mobilePath: '/rank/sign/', mobileLabel: '签约榜' },
  { id: 'recom', label: '原创推荐榜', mobilePath: '/rank/rec/', mobileLabel: '推荐榜' },
  { id: 'readindex', label: '阅读指数榜', mobilePath: '/rank/readindex/' },
  { id: 'collect', label: '收藏榜', mobilePath: '/rank/newfans/', mobileLabel: '书友榜（移动端替代）' },
  { id: 'sanjiang', label: '三江推荐', mobilePath: '/sanjiang/', pcPath: '/sanjiang/' },
]

/** @param {string} id */
function knownType(id) {
  const type = RANK_TYPES.find((row) => row.id === id)
  if (!type) console.log(`  ⚠ 未知榜单类型: ${id}`)
  return type
}

/** @param {RankType} type @param {Book[]} books @param {{ address: string, way: string, notes?: string[] }} source */
function renderMarkdown({ label }, books, { address, way, notes = [] }) {
  const fields = [`来源：${address}`, `抓取方式：${way}`, report.fetchedAt(), `条目数：${books.length}`, ...notes]
  const entries = books.flatMap((book, index) => [
    `## #${book.rank || index + 1} ${book.title}`,
    ...report.metaLine([book.author, book.genre, book.status]),
    ...report.labelled('最新更新', book.updateText),
    ...report.labelled('标签', book.tags?.join('、')),
    ...report.bookLink(book.url),
    ...report.synopsis(book.descText),
    ...report.END_OF_BOOK,
  ])
  return { name: `起点${label}`, lines: [...report.header(`起点 · ${label}`, fields), ...entries] }
}

/** @param {string} id @param {Options} options */
async function scrapeRankMobile(id, { mobileOrigin, detail }) {
  const type = knownType(id)
  if (!type) return undefined
  const address = mobileOrigin + type.mobilePath
  console.log(`\n→ 采集 起点${type.label}（移动端 SSR）...\n  URL: ${address}`)
  const books = await mobile.readMobileBooks(address)
  console.log(books.length ? `  ✓ 提取 ${books.length} 本` : '  ⚠ 移动端 SSR 未提取到书籍')
  if (!books.length) return undefined
  const notes = []
  if (type.mobileLabel) notes.push(`移动端实际榜单：${type.mobileLabel}`)
  if (detail) notes.push('说明：移动端 SSR 已包含简介；--detail 在 mobile/auto 模式下不会额外打开详情页。')
  return renderMarkdown(type, books, { address, way: 'mobile-ssr', notes })
}

/** @param {import('./lib/page').Tab} tab @param {Book[]} books */
function addDetails(tab, books) {
  console.log('  正在获取详情页补充数据...')
  for (const [index, book] of books.slice(0, MAX_DETAILED_BOOKS).entries()) {
    // The address is the page's word: a `file:` or `javascript:` one is never opened.
    if (!/^https?:\/\//.test(book.url)) continue
    tab.open(book.url, 1500)
    const detail = pc.extractDetail(tab)
    if (detail?.tags.length) book.tags = detail.tags
    book.descText = detail?.intro || book.descText
    book.updateText = detail?.update || book.updateText
    console.log(`    [${index + 1}/${books.length}] ${book.title}`)
  }
}

/** @param {string} id @param {Options} options */
function scrapeRankCDP(id, { origin, port, detail }) {
  const type = knownType(id)
  if (!type) return undefined
  const address = origin + (type.pcPath ?? `/rank/${type.id}/`)
  console.log(`\n→ 采集 起点${type.label}（CDP/PC）...\n  URL: ${address}`)
  const tab = attachTab(port, 'plain')
  if (!pc.openWithCaptchaHandling(tab, address)) {
    console.log('  ✗ 起点采集失败：页面无法通过验证码拦截')
    return undefined
  }
  tab.scrollAndSettle(3)
  const books = pc.extractBookList(tab)
  console.log(books.length ? `  ✓ 提取 ${books.length} 本` : '  ⚠ 未提取到书籍')
  if (!books.length) return undefined
  if (detail) {
    addDetails(tab, books)
    tab.open(address, 2000)
  }
  return renderMarkdown(type, books, { address, way: 'cdp-pc' })
}

/** @param {string} id @param {Options} options */
async function scrapeRank(id, options) {
  const { mode } = options
  if (!['auto', 'mobile', 'cdp'].includes(mode)) throw new Error(`未知 --mode: ${mode}（可选 auto/mobile/cdp）`)
  if (mode !== 'cdp') {
    const document = await scrapeRankMobile(id, options).catch((error) => {
      console.log(`  ⚠ 移动端 SSR 采集失败: ${messageOf(error)}`)
      return undefined
    })
    if (document || mode === 'mobile') return document
  }
  console.log('  → 回退到 CDP/PC 页面采集')
  return scrapeRankCDP(id, options)
}

/** @param {string[]} args */
async function main(args) {
  const { text, port, outdir } = readOptions(args)
  const options = {
    mode: text('--mode', 'auto'),
    detail: text('--detail', 'no') === 'yes',
    port,
    origin: siteOrigin('qidian'),
    mobileOrigin: siteOrigin('qidian', 'mobileOrigin'),
  }
  const allIds = RANK_TYPES.map(({ id }) => id)
  for (const id of selectedIds(text('--type', 'hotsales'), allIds)) {
    const document = await scrapeRank(id, options)
    if (document) report.saveReport(outdir, document.name, document.lines)
  }
}

module.exports = { ...mobile, ...pc, RANK_TYPES, main, scrapeRank, scrapeRankMobile, scrapeRankCDP, renderMarkdown }

if (require.main === module) runScraper('起点', main)
