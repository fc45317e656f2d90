// Fanqie's rank boards: one report per channel and type, with all its categories.
const { scrollLoad } = require('./cdp-utils')
const { categoriesInPage, detailsInPage, listBooksInPage, parseBookPage } = require('./lib/fanqie-pages')
const { attachTab, pageExpression, probeSite } = require('./lib/page')
const report = require('./lib/report')
const { attempt, fetchInChunks, firstOf, readOptions, runScraper, selectedIds } = require('./lib/run')
const { readSite } = require('./lib/sites')

/** @typedef {import('./lib/fanqie-pages').Figure} Figure */
/** @typedef {{ book: import('./lib/fanqie-pages').ListBook, detail?: import('./lib/fanqie-pages').Detail }} Entry */
/** @typedef {{ tab: import('./lib/page').Tab, site: import('./lib/sites').Site, top: number }} Run */
/** @typedef {{ channel: string, type: string, label: string }} Board */

const DETAIL_CHUNK = 5
const MAX_DESC_CHARS = 100
const UNKNOWN = '未知'

/** @param {Figure} value */
function fmtWords(value) {
  const count = value ? Number.parseFloat(String(value)) : Number.NaN
  return Number.isNaN(count) ? UNKNOWN : report.inWan(count)
}

/** @param {Figure} value */
const fmtReads = (value) => (value === '0' ? UNKNOWN : fmtWords(value))

/** @param {Figure} value */
function fmtStatus(value) {
  const text = String(value ?? '')
  if (text === '1') return '连载中'
  return text === '0' || text === '2' ? '已完结' : text || UNKNOWN
}

/** @param {string} [raw] As it stands in the page's source. */
function cleanDesc(raw) {
  const text = (raw ?? '')
    .replace(/\\u([\da-fA-F]{4})/g, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
    .replace(/\\[nrt]/g, ' ')
    .replaceAll('\\"', '"')
    .replace(/番茄小说[^。！？]*?(?:免费阅读|完整版|在线阅读)[^。！？]*(?:[。！？]|$)/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= MAX_DESC_CHARS) return text
  const cut = text.slice(0, MAX_DESC_CHARS)
  return `${/^.*[。！？]/.exec(cut)?.[0] ?? cut}...`
}

/** @param {string} channel @param {string} type */
const boardPrefix = (channel, type) => `/rank/${encodeURIComponent(channel)}_${encodeURIComponent(type)}_`

/** @param {string} channel @param {string} type */
const buildCategoriesJS = (channel, type) => pageExpression(categoriesInPage, boardPrefix(channel, type))
const buildBookListJS = () => pageExpression(listBooksInPage)
/** @param {string[]} ids */
const buildDetailJS = (ids) => pageExpression(detailsInPage, ids, parseBookPage)

/** @param {Run} run @param {Board} board @param {string} entryPath */
function readCategories({ tab }, { channel, type }, entryPath) {
  const read = () => tab.run(categoriesInPage, boardPrefix(channel, type)) ?? []
  let categories = read()
  if (!categories.length) {
    tab.scrollAndSettle(2)
    categories = read()
  }
  console.log(
    categories.length ? `  发现 ${categories.length} 个品类` : '  ⚠ 未提取到品类菜单，降级为单题材采集（入口页）',
  )
  return categories.length ? categories : [{ name: '全部（入口页）', href: entryPath }]
}

/** @param {Run} run @param {string} href @returns {Entry[]} */
function readCategory({ tab, site, top }, href) {
  // Of a target only the path is taken, so that no link leads off the site.
  const { pathname, search } = new URL(href, site.origin)
  tab.open(site.origin + pathname + search, 2500)
  scrollLoad(tab.port, 2)
  const books = firstOf(tab.run(listBooksInPage) ?? [], top)
  const ids = books.map(({ bookId }) => bookId)
  const details = fetchInChunks(ids, { size: DETAIL_CHUNK, pauseMs: 300 }, (chunk) =>
    tab.run(detailsInPage, chunk, parseBookPage),
  )
  return books.map((book) => ({ book, detail: details.get(book.bookId) }))
}

/** @param {Entry} entry @param {number} position @param {string} origin */
function bookLines({ book, detail }, position, origin) {
  return [
    `### #${position} ${detail?.title || '（标题待解析）'}`,
    ...report.metaLine([
      detail?.author || UNKNOWN,
      detail?.category || book.category,
      fmtStatus(book.creationStatus),
      `${fmtReads(book.read_count)} 在读`,
      `${fmtWords(book.wordNumber)}字`,
    ]),
    ...report.labelled('标签', detail?.tags),
    ...report.labelled('最新更新', String(book.lastChapterTitle || UNKNOWN)),
    ...report.labelled('bookId', book.bookId),
    ...report.bookLink(`${origin}/page/${encodeURIComponent(book.bookId)}`),
    ...report.synopsis(cleanDesc(detail?.desc)),
    '',
  ]
}

/**
 * The header's two fields on quality; a poor one is also said aloud.
 * @param {Entry[]} entries
 * @param {string} label
 * @param {string} origin
 */
function judgeTitles(entries, label, origin) {
  const total = entries.length
  const resolved = entries.filter(({ detail }) => detail?.title).length
  const isPoor = !total || resolved / total < 0.5
  if (total && !resolved) {
    console.error(
      `  ✗ ${label}：${total} 本全部标题解析失败。多为详情页结构变动或登录/验证拦截，请在 Chrome 内手动打开任一 ${origin}/page/{bookId} 确认页面正常。`,
    )
  } else if (isPoor) console.error(`  ⚠ ${label}：标题解析率偏低（${resolved}/${total}），结果质量已标注。`)
  const poorMark = total ? '[标题解析异常]' : '[无数据]'
  return [`标题解析：成功 ${resolved} / 共 ${total}`, `数据质量：${isPoor ? poorMark : '[OK]'}`]
}

/** @param {Run} run @param {Board} board */
function scrapeBoard(run, board) {
  const { tab, site, top } = run
  const { channel, type, label } = board
  console.log(`\n→ 采集 ${label}...`)
  const entryPath = boardPrefix(channel, type) + (channel === '1' ? 1141 : 1139)
  tab.open(site.origin + entryPath, 3000)
  const probe = probeSite(tab, site, '可能被重定向到登录/验证页')
  if (!probe) return undefined
  if (!probe.hasState) console.error('  ⚠ 页面未挂载 __INITIAL_STATE__，将尝试兜底扫描，结果可能不完整。')

  const categories = readCategories(run, board, entryPath)
  const fields = [
    `频道参数：channel=${channel}，type=${type}`,
    report.fetchedAt(),
    `每题材上限 ≈ ${Number.isNaN(top) ? '不限' : top}`,
  ]
  /** @type {Entry[]} */
  const written = []
  const body = categories.flatMap(({ name, href }, index) => {
    console.log(`  [${index + 1}/${categories.length}] ${name}`)
    const lines = attempt(`  [fanqie] 品类 ${name} 处理出错，跳过`, () => {
      const entries = readCategory(run, href)
      const books = entries.flatMap((entry, at) => bookLines(entry, at + 1, site.origin))
      written.push(...entries)
      return [...report.groupHeading(name, entries.length), ...books]
    })
    return [...(lines ?? [`## ${name} — 采集失败`, '']), ...report.RULE]
  })
  fields.push(...judgeTitles(written, label, site.origin))
  return [...report.header(`番茄 · ${label} · 全 ${categories.length} 题材`, fields), ...body]
}

/** @param {string[]} args */
function main(args) {
  const { text, integer, port, outdir } = readOptions(args)
  const run = { tab: attachTab(port, 'base64'), site: readSite('fanqie', '番茄'), top: integer('--top', 20) }
  for (const channel of selectedIds(text('--channel', '1'), ['1', '0'])) {
    for (const type of selectedIds(text('--type', '2'), ['2', '1'])) {
      const label = `${channel === '1' ? '男频' : '女频'}${type === '2' ? '阅读榜' : '新书榜'}`
      attempt(`[fanqie] ${label} 采集失败，跳过`, () => {
        const lines = scrapeBoard(run, { channel, type, label })
        if (lines) report.saveReport(outdir, `番茄${label}_全题材`, lines)
      })
    }
  }
}

module.exports = {
  main,
  buildCategoriesJS,
  buildBookListJS,
  buildDetailJS,
  parseBookPage,
  fmtReads,
  fmtWords,
  fmtStatus,
  cleanDesc,
}

if (require.main === module) runScraper('番茄', main)
