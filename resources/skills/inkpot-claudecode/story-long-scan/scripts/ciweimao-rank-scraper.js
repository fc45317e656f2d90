// Ciweimao shows its nine rank lists on one page; each becomes a report.
const { attachTab, probeSite, readLinks, readPageText } = require('./lib/page')
const { groupBookLinks, linesOf, urlOfTitle } = require('./lib/page-text')
const report = require('./lib/report')
const { attempt, readOptions, runScraper } = require('./lib/run')
const { readSite } = require('./lib/sites')

/** @typedef {{ rank: number, title: string, author: string, genre: string, metric: string }} Entry */
/** @typedef {{ name: string, entries: Entry[] }} Section */

const RANK_TYPES = [
  { id: 'click', label: '点击榜' },
  { id: 'favor', label: '收藏榜' },
  { id: 'recommend', label: '推荐榜' },
  { id: 'subscribe', label: '订阅榜' },
  { id: 'monthly', label: '月票榜' },
  { id: 'tsukkomi', label: '吐槽榜' },
  { id: 'newbook', label: '新书榜' },
  { id: 'blade', label: '刀片榜' },
  { id: 'update', label: '更新榜' },
]

/** @param {string} line */
const isHeading = (line) => RANK_TYPES.some(({ label }) => label === line)

/**
 * A heading in the navigation has no entries below it, and so makes no section.
 * @param {string} text
 */
function parseSections(text) {
  const lines = linesOf(text)
  /** @type {Section[]} */
  const sections = []
  for (let at = 0; at < lines.length; at++) {
    // The window of four lines fits the first place, which is spread over NO.1, title, author and
    // metric. metric has no default, so a window cut short by the end of the text fails the test
    // below.
    const [line = '', next = '', author = '', metric] = lines.slice(at, at + 4)
    const entries = sections.at(-1)?.entries
    // Other places put rank, genre and title on one line: 2[都市]夜雨 gives 2, 都市 and 夜雨. A line of
    // another shape leaves title undefined.
    const [, rank, genre = '', title] = /^(\d{1,2})\[(.+?)\](.+)$/.exec(line) ?? []
    if (isHeading(line)) sections.push({ name: line, entries: [] })
    else if (entries && line === 'NO.1' && metric && !isHeading(metric)) {
      entries.push({ rank: 1, title: next, author, genre: '', metric })
      // Passes over title and author, so that neither is read as a heading or an entry. The loop's
      // own step then lands on the metric line.
      at += 2
    } else if (entries && title) {
      // The next line is the metric only if it is a bare number such as 3.5万; it may as well be
      // the next entry, and then the metric stays empty.
      entries.push({ rank: Number(rank), title, author: '', genre, metric: /^[\d.]+万?$/.test(next) ? next : '' })
    }
  }
  return sections.filter(({ entries }) => entries.length)
}

/** @param {import('./lib/page').Link[]} links @param {string} origin */
function parseBookLinks(links, origin) {
  return groupBookLinks(links, {
    idPattern: /\/book\/(\d+)/,
    // Strips rank, genre and metric from a link's text, so that it can equal the title from
    // parseSections: 3[玄幻]夜雨 12.5万 becomes 夜雨.
    titleOf: (text) =>
      text
        .replace(/^\d+\[[^\]]*\]/, '')
        .replace(/ [\d.]+[万亿]?$/, '')
        .trim(),
    urlOf: (bookId) => `${origin}/book/${bookId}`,
  })
}

/** @param {import('./lib/page').Tab} tab @param {import('./lib/sites').Site} site @param {string} address */
function readRankPage(tab, site, address) {
  tab.open(address, 4000)
  if (!probeSite(tab, site)) return undefined
  // The second round runs only if the first finds no section. Links are read after the scrolling,
  // in the same round as the sections they are matched with.
  for (const screens of [3, 2]) {
    tab.scrollAndSettle(screens)
    const sections = parseSections(readPageText(tab))
    if (sections.length) return { sections, links: parseBookLinks(readLinks(tab), site.origin) }
  }
  console.error('[ciweimao] 采集失败：未解析到榜单（页面结构可能变动或未加载）。请人工打开榜单页确认。')
  return undefined
}

/** @param {Section} section @param {import('./lib/page-text').BookLink[]} links @param {string} address */
function renderSection({ name, entries }, links, address) {
  // Has the order and length of entries, because urls[index] below must belong to the entry at
  // that index. A title without a link keeps its place, and is left out of the count alone.
  const urls = entries.map(({ title }) => urlOfTitle(links, title))
  const paired = `作品页链接：${urls.filter(Boolean).length} / ${entries.length}`
  const body = entries.flatMap(({ rank, title, author, genre, metric }, index) => {
    // An entry that yields no lines still gets its END_OF_BOOK, and still counts in the header's
    // total.
    const lines = attempt(`[ciweimao] ${name} 条目处理出错（#${rank} ${title}）`, () => [
      `### #${rank} ${title}`,
      ...report.metaLine([author, genre, metric]),
      ...report.bookLink(urls[index]),
    ])
    return [...(lines ?? []), ...report.END_OF_BOOK]
  })
  const fields = [`来源：${address}`, report.fetchedAt(), `条目数：${entries.length}`, paired]
  return [...report.header(`刺猬猫 · ${name}`, fields), ...body]
}

/** @param {string[]} args */
function main(args) {
  const { text, port, outdir } = readOptions(args)
  const site = readSite('ciweimao', '刺猬猫')
  const address = `${site.origin}/rank-index`
  console.log(`\n→ 采集 刺猬猫排行榜...\n  URL: ${address}`)
  const tab = attachTab(port, 'base64')
  const page = attempt('[ciweimao] 采集失败（页面加载或提取阶段）', () => readRankPage(tab, site, address))
  if (!page) return
  console.log(`  ✓ 提取 ${page.sections.length} 个榜单，${page.links.length} 个书籍链接`)

  // The whole page has been read by now, so --type only picks which reports are written. An id
  // that is not in RANK_TYPES picks none.
  const wanted = text('--type', 'all')
  for (const { label } of RANK_TYPES.filter(({ id }) => wanted === 'all' || wanted === id)) {
    // parseSections has dropped the headings without entries, so a label repeated in the
    // navigation is not found in place of its list.
    const section = page.sections.find(({ name }) => name === label)
    if (!section) {
      console.log(`  ⚠ ${label} 无数据，跳过`)
      continue
    }
    attempt(`[ciweimao] ${label} 处理出错，跳过`, () => {
      const file = report.writeReport(outdir, `刺猬猫${label}`, renderSection(section, page.links, address))
      console.log(`  ✓ ${label}：${section.entries.length} 条 → ${file}`)
    })
  }
}

module.exports = { RANK_TYPES, main, parseSections, parseBookLinks }

if (require.main === module) runScraper('刺猬猫', main)
