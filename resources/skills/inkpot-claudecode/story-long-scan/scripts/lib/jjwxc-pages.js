// JJWXC's rank page and book pages.
const { linesOf } = require('./page-text')

/** @typedef {{ title: string, author: string, novelid?: string }} Book */
/** @typedef {{ name: string, books: Book[] }} Channel */
/**
 * @typedef {{
 *   collect?: string,
 *   nutrition?: string,
 *   score?: string,
 *   words?: string,
 *   status?: string,
 *   err?: string,
 * }} Detail
 */

const CHANNEL_NAME =
  /^(?:古代|现代|都市|幻想|奇幻|未来|游戏|悬疑|青春|穿越|架空|历史|衍生|二次元|东方|西方|言情|现言|古言|纯爱|百合|无CP|轻小说)+$/
const FILLER = /^(?:\d+\.?|更多.{0,2})$/

/** @param {string[]} lines @returns {Book[]} */
function unlinkedBooks(lines) {
  return lines.flatMap((title, at) => {
    const author = lines[at + 1]
    return at % 2 === 0 && author ? { title, author } : []
  })
}

/**
 * The linked titles are the fixed points. Between two of them stand books without a link, two lines each, and perhaps
 * the next channel's name. What follows the last one cannot be told from the page's foot, and is left out.
 * @param {string} text
 * @param {import('./page').Link[]} links
 */
function parseChannels(text, links) {
  /** @type {Map<string, string[]>} */
  const idsOfTitle = new Map()
  for (const link of links) {
    const id = /onebook\.php\?(?:.*&)?novelid=(\d+)/.exec(link.href)?.[1]
    if (id && link.text) idsOfTitle.set(link.text, [...(idsOfTitle.get(link.text) ?? []), id])
  }

  /** @type {Channel[]} */
  const channels = []
  /** @type {string[]} */
  let between = []
  const lines = linesOf(text.replaceAll('\t', '\n'))
    .map((line) => line.replace(/\s+/g, ' '))
    .values()
  for (const line of lines) {
    const novelid = idsOfTitle.get(line)?.shift()
    if (!novelid) {
      if (!FILLER.test(line)) between.push(line)
      continue
    }
    let nameAt = between.findLastIndex((candidate) => CHANNEL_NAME.test(candidate))
    if (nameAt < 0 && (!channels.length || between.length % 2)) nameAt = between.length - 1
    const name = between[nameAt]
    if (name) {
      channels.at(-1)?.books.push(...unlinkedBooks(between.slice(0, nameAt)))
      channels.push({ name, books: [] })
    }
    const book = { title: line, author: lines.next().value ?? '', novelid }
    channels.at(-1)?.books.push(...unlinkedBooks(between.slice(nameAt + 1)), book)
    between = []
  }
  return channels
}

/** @param {string} html @returns {Detail} */
function parseBookPage(html) {
  /** @param {string} name */
  const item = (name, value = '([^<]*)') =>
    new RegExp(`itemprop=["']?${name}\\b[^>]*>${value}`).exec(html)?.[1]?.trim() ?? ''
  return {
    collect: item('collectedCount'),
    nutrition: item('nutritionCount'),
    score: item('scoreCount'),
    words: item('wordCount'),
    status: item('updataStatus', '\\s*([^\\s<]{1,6})') || (/连载中|已完结|完结/.exec(html)?.[0] ?? ''),
  }
}

/** @param {string[]} ids @param {typeof parseBookPage} parse @returns {Promise<Record<string, Detail>>} */
async function detailsInPage(ids, parse) {
  const requests = ids.map(async (id) => {
    try {
      const response = await fetch(`/onebook.php?novelid=${encodeURIComponent(id)}`)
      return [id, parse(new TextDecoder('gb18030').decode(await response.arrayBuffer()))]
    } catch (error) {
      return [id, { err: String(error) }]
    }
  })
  return Object.fromEntries(await Promise.all(requests))
}

module.exports = { parseChannels, parseBookPage, detailsInPage }
