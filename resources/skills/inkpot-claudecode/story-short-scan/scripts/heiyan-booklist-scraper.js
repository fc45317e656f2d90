// The book list of the Heiyan console, asked of its API from inside the page where the author is logged in.
// The login token never leaves that page: a command line can be read by every process of the machine.
const { attachTab, probePage } = require('../../story-long-scan/scripts/lib/page')
const report = require('../../story-long-scan/scripts/lib/report')
const { attempt, readOptions, runScraper } = require('../../story-long-scan/scripts/lib/run')
const { siteOrigin } = require('../../story-long-scan/scripts/lib/sites')
const { sleep } = require('./cdp-utils')

/**
 * @typedef {object} Row
 * @property {string | number} id
 * @property {string} [name]
 * @property {string} [userName]
 * @property {string} [classifyStr]
 * @property {string} [typeDesc]
 * @property {number} [words]
 * @property {number} [price]
 * @property {boolean} [open]
 * @property {string} [createTime]
 * @property {string} [updateTime]
 * @property {string[]} [tags]
 * @property {string} [description]
 */
/**
 * @typedef {{
 *   code?: number,
 *   msg?: string,
 *   data?: { rows?: Row[], total?: unknown, tags?: string[], description?: string },
 * }} Answer
 */
/**
 * @typedef {{
 *   tab: import('../../story-long-scan/scripts/lib/page').Tab,
 *   origin: string,
 *   apiOrigin: string,
 * }} Session
 */

const PAGE_SIZE = 20
const BOOKLIST_PATH = '/books/booklist'
const CHANNELS = new Map([
  ['male', '男频'],
  ['female', '女频'],
])

function tokenInPage() {
  return /(?:^|;\s*)Admin-Token=([^;]*)/.exec(document.cookie)?.[1] ?? ''
}

/** @param {typeof tokenInPage} readToken @param {string} address @param {string} form @returns {Promise<Answer>} */
async function requestInPage(readToken, address, form) {
  const token = readToken()
  const headers = { Authorization: `Bearer ${token}` }
  const post = {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'application/x-www-form-urlencoded' },
    body: form,
  }
  const answer = await (await fetch(address, form ? post : { headers })).json()
  // The message is printed, and a refusal may quote the token.
  return token && typeof answer?.msg === 'string' ? { ...answer, msg: answer.msg.replaceAll(token, '***') } : answer
}

/**
 * Only whether there is one.
 * @param {Session} session
 */
const getToken = ({ tab }) => tab.run((readToken) => readToken() !== '', tokenInPage) === true

/** @param {Session} session @param {number} page */
function fetchBookList({ tab, apiOrigin }, page) {
  const form = `pageNum=${page}&pageSize=${PAGE_SIZE}&language=zh_TW`
  return tab.run(requestInPage, tokenInPage, `${apiOrigin}/manage/book/list`, form)
}

/** @param {Session} session @param {Row['id']} id */
function fetchBookDetail({ tab, apiOrigin }, id) {
  return tab.run(requestInPage, tokenInPage, `${apiOrigin}/manage/book/${encodeURIComponent(id)}`, '')
}

/**
 * Whether the author is logged in there.
 * @param {Session} session
 */
function openConsole(session) {
  session.tab.open(session.origin + BOOKLIST_PATH, 3000)
  if (!probePage(session.tab)) return false
  if (getToken(session)) {
    console.log('  ✓ 获取到认证 token')
    return true
  }
  console.log('  ✗ 未检测到 Admin-Token（CDP 已连，但当前未登录）')
  console.log(`  → 请先在 Chrome 中打开 ${session.origin} 并登录\n  → 登录后重新运行本脚本`)
  return false
}

/**
 * None, after saying why, when the paging ends here.
 * @param {Answer | null} answer
 * @param {number} page
 */
function rowsOf(answer, page) {
  const { code, msg, data } = answer ?? {}
  if (!answer) console.error(`  ✗ 第${page}页接口无响应（请求超时或 CDP 中断），已停止。`)
  else if (code === 401) console.log(`  ⚠ 第${page}页认证失败（401），请重新登录后重试。`)
  else if (Array.isArray(data?.rows) && data.rows.length) return data.rows
  else if (code && code !== 200) console.error(`  ✗ 第${page}页接口返回错误 code=${code} ${msg ?? ''}，已停止。`)
  else console.log(`  第${page}页无数据，停止`)
  return []
}

/** @param {Session} session @param {number} pages */
function readRows(session, pages) {
  /** @type {Row[]} */
  const rows = []
  let total = 0
  for (let page = 1; page <= pages; page++) {
    const goesOn = attempt(`[heiyan] 第${page}页采集出错，跳过`, () => {
      sleep(800)
      const answer = fetchBookList(session, page)
      const found = rowsOf(answer, page)
      if (!found.length) return false
      if (page === 1) {
        total = Number.parseInt(String(answer?.data?.total), 10) || 0
        console.log(`  总条目: ${total}`)
      }
      rows.push(...found.map((row) => ({ ...row })))
      console.log(`  第${page}页: ${found.length} 条 (累计 ${rows.length})`)
      return true
    })
    if (goesOn === undefined && rows.length) console.log(`  已采集 ${rows.length} 条，继续处理已有数据`)
    if (!goesOn) break
  }
  return { rows, total }
}

/** @param {Row[]} rows */
function refusalOf(rows) {
  if (!rows.length) return '未取到任何书目。多为登录态过期或接口变动，请重新登录后重试。'
  const named = rows.filter(({ name }) => name).length
  return named * 2 < rows.length ? `${rows.length} 条里仅 ${named} 条有书名，疑似接口字段变动，已放弃写盘。` : ''
}

/** @param {Session} session @param {Row[]} rows */
function addDetails(session, rows) {
  console.log(`  获取 ${rows.length} 本详情...`)
  for (const [index, row] of rows.entries()) {
    attempt(`[heiyan] 第${index + 1}本详情获取出错，跳过`, () => {
      sleep(500)
      const data = fetchBookDetail(session, row.id)?.data
      if (data) Object.assign(row, { tags: data.tags ?? [], description: data.description ?? '' })
    })
    if ((index + 1) % 10 === 0) console.log(`    已获取 ${index + 1}/${rows.length}`)
  }
  console.log('  ✓ 详情获取完成')
}

/** @param {Row} row @param {number} position */
function rowLines(row, position) {
  return [
    `### #${position} ${row.name ?? ''}`,
    ...report.metaLine([
      row.userName,
      [row.classifyStr, row.typeDesc].filter(Boolean).join('/'),
      row.words && `${row.words.toLocaleString()}字`,
      row.price && `${row.price}钻`,
      row.open ? '公开' : '未公开',
    ]),
    ...report.labelled('创建', row.createTime),
    ...report.labelled('更新', row.updateTime),
    ...report.labelled('标签', row.tags?.join('、')),
    ...report.quotation(row.description, 200),
  ]
}

/**
 * @param {Row[]} rows
 * @param {{ origin: string, total: number, pages: number, detail: boolean, outdir: string, date: string }} run
 */
function buildAndSave(rows, { origin, total, pages, detail, outdir, date }) {
  const lines = report.header('黑岩 · 书库列表', [
    `来源：${origin}${BOOKLIST_PATH}`,
    report.fetchedAt(),
    `总条目：${total}`,
    `已采集：${rows.length} 条（${pages} 页）`,
    detail ? '含详情（标签、简介）' : '列表模式（加 --detail 获取标签和简介）',
  ])
  const channels = [...CHANNELS.values()]
  for (const group of [...channels, '其他']) {
    const members = rows.filter(
      ({ classifyStr }) => group === (channels.find((name) => name === classifyStr) ?? '其他'),
    )
    if (!members.length) continue
    const entries = members.flatMap((row, index) => [
      ...(attempt(`[heiyan] ${group} 第${index + 1}条处理出错`, () => rowLines(row, index + 1)) ?? []),
      '',
    ])
    lines.push(...report.groupHeading(`${group}短篇`, members.length), ...entries, ...report.RULE)
  }
  report.saveReport(outdir, '黑岩书库列表', lines, date)
}

/** @param {string[]} args */
function main(args) {
  const { text, integer, port, outdir } = readOptions(args)
  const origin = siteOrigin('heiyan')
  const session = { tab: attachTab(port, 'plain'), origin, apiOrigin: siteOrigin('heiyan', 'apiOrigin') }
  const pages = integer('--pages', 5)
  const date = report.utcDate()
  console.log(`\n→ 采集 黑岩书库列表（API 模式）...\n  计划采集: ${pages} 页（每页 ${PAGE_SIZE} 条）`)
  if (!attempt('[heiyan] 页面加载或 token 提取出错', () => openConsole(session))) return

  const { rows, total } = readRows(session, pages)
  const refusal = refusalOf(rows)
  if (refusal) {
    console.error(`[heiyan] 采集失败：${refusal}`)
    return
  }
  const channel = CHANNELS.get(text('--channel', 'all'))
  const kept = rows.filter(({ classifyStr }) => !channel || classifyStr === channel)
  const detail = args.includes('--detail')
  if (detail && kept.length) addDetails(session, kept)
  buildAndSave(kept, { origin, total, pages, detail, outdir, date })
}

module.exports = { main, probePage, getToken, fetchBookList, fetchBookDetail, buildAndSave }

if (require.main === module) runScraper('黑岩', main)
