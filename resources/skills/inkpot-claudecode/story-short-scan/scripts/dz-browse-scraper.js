// The short stories on the browse pages of 点众: one report per channel.
const { attachTab, clickTab, pageExpression, probeSite } = require('../../story-long-scan/scripts/lib/page')
const report = require('../../story-long-scan/scripts/lib/report')
const { attempt, readOptions, runScraper } = require('../../story-long-scan/scripts/lib/run')
const { readSite } = require('../../story-long-scan/scripts/lib/sites')
const { sleep } = require('./cdp-utils')

/** @typedef {import('../../story-long-scan/scripts/lib/page').Tab} Tab */
/** @typedef {import('../../story-long-scan/scripts/lib/sites').Site} Site */
/** @typedef {ReturnType<typeof storiesInPage>[number]} Story */
/** @typedef {(typeof CHANNELS)[number]} Channel */

const CHANNELS = [
  { id: 'male', label: '男频', tab: '男频', path: '/browse' },
  { id: 'female', label: '女频', tab: '女频', path: '/browse/on3' },
]

/**
 * Runs in the page. A story has several links: its cover, its title with the score, its synopsis.
 * @param {string} origin
 */
function storiesInPage(origin) {
  /** @type {Map<string, { firstLink: HTMLElement, texts: string[] }>} */
  const groups = new Map()
  for (const link of document.querySelectorAll('a')) {
    const bookId = /\/book\/(\d+)/.exec(link.getAttribute('href') ?? '')?.[1]
    if (!bookId) continue
    const group = groups.get(bookId) ?? { firstLink: link, texts: [] }
    const text = (link.innerText || link.textContent).replace(/\s+/g, ' ').trim()
    if (text) group.texts.push(text)
    groups.set(bookId, group)
  }

  /** @param {HTMLElement} link */
  function cardText(link) {
    let card = link
    for (let level = 0; level < 6 && card.parentElement; level++) {
      card = card.parentElement
      if (card.innerText.includes('字')) break
    }
    return card.innerText.replace(/\s+/g, ' ')
  }

  return [...groups].map(([bookId, { firstLink, texts }], index) => {
    const scored = texts.map((text) => /^(.+?)\s*(\d+(?:\.\d+)?分)$/.exec(text)).find(Boolean)
    const [shortest = ''] = texts.toSorted((a, b) => a.length - b.length)
    const [desc = ''] = texts.filter((text) => !text.endsWith('分')).sort((a, b) => b.length - a.length)
    const card = cardText(firstLink)
    const tail = card.includes(desc) ? card.slice(card.indexOf(desc) + desc.length) : card
    const [, author = '', tag = '', status = '', words = ''] =
      /([^·]{1,20})\s*·\s*([^·]{1,20})\s*·\s*(完结|完本|连载)\s*·\s*([\d.]+万?)\s*字/.exec(tail) ?? []
    return {
      rank: index + 1,
      bookId,
      title: scored?.[1]?.trim() ?? shortest,
      score: scored?.[2] ?? '',
      author: author.trim(),
      tag: tag.trim(),
      status,
      words: words && `${words}字`,
      update: /最新章节[:：\s]*([^·]{1,40})/.exec(card)?.[1]?.trim() ?? '',
      desc: desc.slice(0, 200),
      url: `${origin}/book/${bookId}`,
    }
  })
}

const buildStoriesJS = (origin = '') => pageExpression(storiesInPage, origin)

/** @param {Tab} tab @param {Site} site @returns {Story[]} */
function extractStories(tab, { origin }) {
  const stories = tab.evaluate(buildStoriesJS(origin))
  return Array.isArray(stories) ? stories : []
}

/** @param {Tab} tab @param {Site} site @param {Channel} channel */
function readStories(tab, site, channel) {
  tab.open(site.origin + channel.path, 3000)
  if (!probeSite(tab, site)) return undefined
  if (attempt(`[dz] ${channel.label} tab切换出错，继续采集`, () => clickTab(tab, [channel.tab]))) {
    console.log(`  ✓ 切换到${channel.tab}`)
    sleep(2000)
  }
  tab.scrollAndSettle(8)
  return extractStories(tab, site)
}

/** @param {Story} story */
function storyLines({ rank, title, author, tag, status, words, score, update, url, desc }) {
  return [
    `### #${rank} ${title || '（书名待解析）'}`,
    ...report.metaLine([author, tag, status, words, score]),
    ...report.labelled('最新', update),
    ...report.bookLink(url),
    ...report.quotation(desc, 150),
  ]
}

/** @param {Tab} tab @param {Site} site @param {Channel} channel */
function scrapeChannel(tab, site, channel) {
  const { label } = channel
  const address = site.origin + channel.path
  console.log(`\n→ 采集 点众${label}短篇...`)
  const stories = attempt(`[dz] ${label} 页面加载或提取出错`, () => readStories(tab, site, channel))
  if (!stories) return undefined
  const count = stories.length
  if (!count) {
    console.error(`[dz] 采集失败：未解析到书目（页面结构可能变动或未加载）。请人工打开 ${address} 确认页面正常。`)
    return undefined
  }

  const titled = stories.filter(({ title }) => title).length
  const isPoor = titled / count < 0.5
  console.log(`  ✓ 提取 ${count} 条（书名 ${titled}/${count}）`)
  if (isPoor) console.error(`  ⚠ 书名解析率偏低（${titled}/${count}），结果质量已标注。`)
  const head = report.header(`点众 · ${label}短篇`, [
    `来源：${address}`,
    report.fetchedAt(),
    `条目数：${count}`,
    `书名解析：${titled} / ${count}`,
    `数据质量：${isPoor ? '[书名解析异常]' : '[OK]'}`,
  ])
  const body = stories.flatMap((story) => [
    ...(attempt(`[dz] ${label} 第${story.rank}条处理出错`, () => storyLines(story)) ?? []),
    ...report.END_OF_BOOK,
  ])
  return [...head, ...body]
}

/** @param {string[]} args */
function main(args) {
  const { text, port, outdir } = readOptions(args)
  const site = readSite('dz', '点众')
  const wanted = text('--channel', 'male')
  for (const channel of CHANNELS.filter(({ id }) => wanted === 'all' || wanted === id)) {
    const lines = scrapeChannel(attachTab(port, 'base64'), site, channel)
    if (lines) report.saveReport(outdir, `点众${channel.label}短篇`, lines)
  }
}

module.exports = { CHANNELS, main, scrapeChannel, extractStories, buildStoriesJS }

if (require.main === module) runScraper('点众', main)
