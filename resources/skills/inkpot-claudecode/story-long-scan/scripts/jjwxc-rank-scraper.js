// JJWXC's rank lists, with the figures of the first books of every channel.
const { detailsInPage, parseBookPage, parseChannels } = require('./lib/jjwxc-pages')
const { attachTab, probeSite, readLinks, readPageText } = require('./lib/page')
const report = require('./lib/report')
const { attempt, fetchInChunks, firstOf, readOptions, runScraper, selectedIds } = require('./lib/run')
const { readSite } = require('./lib/sites')

/** @typedef {import('./lib/jjwxc-pages').Channel} Channel */
/** @typedef {import('./lib/jjwxc-pages').Detail} Detail */
/**
 * @typedef {{
 *   tab: import('./lib/page').Tab,
 *   site: import('./lib/sites').Site,
 *   channel: string,
 *   top: number,
 *   limit: number,
 *   listOnly: boolean,
 * }} Run
 */

const DETAIL_CHUNK = 6
const RANK_TYPES = [
  { id: '12', label: '收入金榜' },
  { id: '7', label: '月榜' },
  { id: '8', label: '季度榜' },
  { id: '14', label: '完结金榜' },
  { id: '15', label: '新手金榜' },
  { id: '17', label: '千字金榜' },
]

/** @param {string} channel */
const channelLabel = (channel) => (channel === '0' ? '全站' : `频道${channel}`)

/** @param {Run} run */
function limitsText({ top, limit }) {
  const [perChannel, inAll] = [top, limit].map((count) => (Number.isNaN(count) ? '不限' : count))
  return `（每频道前 ${perChannel}，上限 ${inAll}）`
}

/** @param {string | number} [value] */
function fmtWan(value, unit = '') {
  const digits = String(value ?? '').replace(/\D/g, '')
  return digits && report.inWan(Number(digits)) + unit
}

/** @param {Run} run @param {string} address */
function readChannels({ tab, site }, address) {
  tab.open(address, 4000)
  if (!probeSite(tab, site)) return undefined
  const channels = parseChannels(readPageText(tab), readLinks(tab))
  if (channels.length) return channels
  console.error(`[jjwxc] 采集失败：未解析到榜单（页面结构可能变动或未加载）。请人工打开 ${address} 确认。`)
  return undefined
}

/**
 * A reading that has slipped by a line shows as few authors.
 * @param {Channel} channel
 */
function warnOfFewAuthors({ name, books }) {
  const authors = new Set(books.map(({ author }) => author)).size
  if (books.length < 5 || authors * 5 >= books.length) return
  console.log(`  ⚠ ${name}：${books.length} 本只有 ${authors} 个唯一作者，可能提取有误`)
}

/** @param {Channel[]} channels @param {{ top: number, limit: number }} limits */
function pickDetailIds(channels, { top, limit }) {
  const linked = channels.map(({ books }) => books.flatMap(({ novelid }) => novelid ?? []))
  return firstOf(
    linked.flatMap((ids) => firstOf(ids, top)),
    limit,
  )
}

/** @param {Run} run @param {Channel[]} channels */
function fetchDetails(run, channels) {
  const ids = run.listOnly ? [] : pickDetailIds(channels, run)
  if (ids.length) console.log(`  → 补采详情 ${ids.length} 本${limitsText(run)}...`)
  const details = fetchInChunks(ids, { size: DETAIL_CHUNK, pauseMs: 400 }, (chunk) =>
    run.tab.run(detailsInPage, chunk, parseBookPage),
  )
  const hits = [...details.values()].filter(({ collect }) => collect).length
  if (ids.length) console.log(`  ✓ 详情命中收藏数 ${hits}/${ids.length}`)

  let mark = run.listOnly ? '[仅列表-无核心指标]' : '[OK]'
  if (ids.length && !hits) {
    mark = '[详情解析异常/登录态缺失]'
    console.error('  ⚠ 详情全部无收藏数：可能页面结构变动或需登录，已在文件头标注。')
  }
  return { details, fields: [`详情采集：${hits} / ${ids.length}${limitsText(run)}`, `数据质量：${mark}`] }
}

/** @param {Detail} [detail] */
function figuresOf({ collect, nutrition, score, words, status } = {}) {
  const figures = { 收藏: fmtWan(collect), 营养液: fmtWan(nutrition), 积分: score, 字数: fmtWan(words, '字') }
  return [...Object.entries(figures).map(([name, figure]) => figure && `${name} ${figure}`), status]
}

/** @param {Channel} channel @param {{ label: string, origin: string, details: Map<string, Detail> }} list */
function channelLines({ name, books }, { label, origin, details }) {
  const entries = books.flatMap(({ title, author, novelid = '' }, index) => {
    const lines = attempt(`[jjwxc] ${label} ${name} 第${index + 1}条处理出错`, () => [
      `### #${index + 1} ${title}`,
      ...report.metaLine([author, ...figuresOf(details.get(novelid))]),
      ...report.bookLink(novelid && `${origin}/onebook.php?novelid=${novelid}`),
    ])
    return [...(lines ?? []), '']
  })
  return [...report.groupHeading(name, books.length), ...entries, ...report.RULE]
}

/** @param {Run} run @param {{ id: string, label: string }} type */
function scrapeRank(run, { id, label }) {
  const { origin } = run.site
  const address = `${origin}/topten.php?orderstr=${id}&t=${encodeURIComponent(run.channel)}`
  console.log(`\n→ 采集 晋江${label}（${channelLabel(run.channel)}）...\n  URL: ${address}`)
  const channels = attempt(`[jjwxc] ${label} 页面加载或提取出错`, () => readChannels(run, address))
  if (!channels) return undefined
  channels.forEach(warnOfFewAuthors)
  const total = channels.reduce((sum, { books }) => sum + books.length, 0)
  console.log(`  ✓ 列表：${channels.length} 个频道，共 ${total} 本`)

  const { details, fields } = fetchDetails(run, channels)
  const head = [`来源：${address}`, report.fetchedAt(), `频道数：${channels.length}`, `总条目数：${total}`, ...fields]
  const body = channels.flatMap((channel) => {
    const failure = `[jjwxc] ${label} 频道「${channel.name}」处理出错，跳过`
    return attempt(failure, () => channelLines(channel, { label, origin, details })) ?? []
  })
  return [...report.header(`晋江 · ${label}`, head), ...body]
}

/** @param {string[]} args */
function main(args) {
  const { text, integer, port, outdir } = readOptions(args)
  const run = {
    tab: attachTab(port, 'base64'),
    site: readSite('jjwxc', '晋江'),
    channel: text('--channel', '0'),
    top: integer('--top', 10),
    limit: integer('--detail-limit', 100),
    listOnly: args.includes('--list-only'),
  }
  const allIds = RANK_TYPES.map(({ id }) => id)
  for (const id of selectedIds(text('--type', '12'), allIds)) {
    const type = RANK_TYPES.find((row) => row.id === id)
    if (!type) {
      console.log(`  ⚠ 未知榜单类型: ${id}`)
      continue
    }
    const lines = scrapeRank(run, type)
    if (lines) report.saveReport(outdir, `晋江${type.label}_${channelLabel(run.channel)}`, lines)
  }
}

module.exports = { RANK_TYPES, main, scrapeRank, parseChannels, parseBookPage, pickDetailIds, fmtWan }

if (require.main === module) runScraper('晋江', main)
