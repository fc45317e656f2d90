// Qidian's mobile rank pages carry their list as JSON, and need no browser.
const http = require('node:http')
const https = require('node:https')
const { messageOf } = require('./run')

const IDLE_LIMIT_MS = 15_000
const MAX_REDIRECTS = 3
const MOBILE_HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 Mobile/15E148 Safari/604.1',
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
  'Accept-Language': 'zh-CN,zh;q=0.9,en;q=0.8',
  'Accept-Encoding': 'identity',
}
const PAGE_CONTEXT = /<script\b[^>]*\sid=["']vite-plugin-ssr_pageContext["'][^>]*>(.*?)<\/script>/is

/**
 * @typedef {object} Book
 * @property {number} rank
 * @property {string} title
 * @property {string} url
 * @property {string} author
 * @property {string} genre
 * @property {string} status
 * @property {string} descText
 * @property {string} updateText
 * @property {string[]} [tags]
 */
/** @typedef {Record<string, string | number | undefined>} MobileRecord */

/** @param {URL} url @returns {Promise<{ status: number, location?: string, body: string }>} */
function get(url) {
  return new Promise((resolve, reject) => {
    const options = { headers: MOBILE_HEADERS, timeout: IDLE_LIMIT_MS, agent: false }
    const request = (url.protocol === 'http:' ? http : https).get(url, options, (response) => {
      let body = ''
      response.setEncoding('utf8')
      response.on('data', (text) => (body += text))
      response.on('error', reject)
      response.on('end', () => resolve({ status: response.statusCode ?? 0, location: response.headers.location, body }))
    })
    request.on('timeout', () => request.destroy(new Error('request timeout')))
    request.on('error', reject)
  })
}

/** @param {string} address @returns {Promise<string>} */
async function fetchText(address, redirectsLeft = MAX_REDIRECTS) {
  const { status, location, body } = await get(new URL(address))
  if (status >= 300 && status < 400 && location && redirectsLeft > 0) {
    return fetchText(new URL(location, address).href, redirectsLeft - 1)
  }
  if (status < 200 || status >= 300) throw new Error(`HTTP ${status}`)
  return body
}

/** @param {string} html @returns {{ pageContext?: { pageProps?: { pageData?: { records?: unknown } } } } | null} */
function extractMobilePageContext(html) {
  const json = PAGE_CONTEXT.exec(html)?.[1]
  try {
    return json === undefined ? null : JSON.parse(json)
  } catch (error) {
    console.log(`  ⚠ 移动端 pageContext JSON 解析失败: ${messageOf(error)}`)
    return null
  }
}

/** @param {MobileRecord} record @param {number} index @param {string} origin @returns {Book} */
function normalizeMobileBook(record, index, origin) {
  const id = record.bid || record.bookId
  return {
    rank: Number(record.rankNum) || index + 1,
    title: String(record.bName || record.bookName || ''),
    url: id ? `${origin}/book/${encodeURIComponent(id)}/` : '',
    author: String(record.bAuth || record.author || ''),
    genre: [record.cat, record.subCat].filter(Boolean).join('·'),
    status: [record.cnt, record.rankCnt && `榜单值 ${record.rankCnt}`].filter(Boolean).join(' · '),
    descText: String(record.desc || ''),
    updateText: '',
  }
}

/** @param {string} address */
async function readMobileBooks(address) {
  const records = extractMobilePageContext(await fetchText(address))?.pageContext?.pageProps?.pageData?.records
  if (!Array.isArray(records)) return []
  const { origin } = new URL(address)
  return records.map((record, index) => normalizeMobileBook(record ?? {}, index, origin)).filter((book) => book.title)
}

module.exports = { MOBILE_HEADERS, fetchText, extractMobilePageContext, normalizeMobileBook, readMobileBooks }
