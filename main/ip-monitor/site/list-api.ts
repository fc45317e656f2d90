// The list of works as the listing site serves it: its addresses and its answers.
import { isIpMonth, monthBefore } from '@shared/ip-monitor/calendar'
import { IP_TIER_LEVELS, type IpRecord } from '@shared/ip-monitor/record'
import { asRecord, finiteNumber, isOneOf, uniqueTrimmedList } from '@shared/values'
import { TemporaryIpError } from './failures'

// The site expects the unfilled placeholder.
const LIST_PATH = '/api/origin/cp/playlet/ip/list/v:version/'

/** The page that people see; also where a login begins. */
export const ipMonitorSource = (siteOrigin: string): string =>
  `${siteOrigin}/page/copyright/ip/list?tab=comic_playlet_ip`

export const ipMonitorList = (siteOrigin: string): string => `${siteOrigin}${LIST_PATH}`

/** Works by their word count: from `low` on, and below `high` when there is one. */
export interface WordRange {
  low: number
  high?: number
}

interface IpPageRequest {
  siteOrigin: string
  /** The first on-shelf month. */
  month: string
  /** From 1. */
  page: number
  pageSize: number
  words?: WordRange
}

export function ipPageUrl({ siteOrigin, month, page, pageSize, words }: IpPageRequest): string {
  if (!isIpMonth(month)) throw new Error('无效的上架月份')
  const query = new URLSearchParams({
    page_no: String(page),
    page_count: String(pageSize),
    image_fmt: '180x240',
    op_channel: '2',
    ip_adaptation_type: '3',
    aid: '791322',
    on_shelf_month_gt: monthBefore(month),
  })
  if (words?.low) query.set('word_num_gt', String(words.low - 1))
  if (words?.high !== undefined) query.set('word_num_lt', String(words.high))
  return `${ipMonitorList(siteOrigin)}?${query}`
}

export interface IpListPage {
  records: IpRecord[]
  /** Of the whole filtered list. */
  total: number
  hasMore?: boolean
}

function metric(value: unknown): number | null {
  const number = finiteNumber(value)
  return number !== undefined && number >= 0 ? number : null
}

const textForm = (value: unknown, max: number): string => String(value ?? '').slice(0, max)

function normalizeIp(value: unknown): IpRecord {
  const item = asRecord(value)
  const { ip_id: id, ip_name: title, ip_book_id: bookId, first_online_month: month, category_list: tags } = item
  if (typeof id !== 'string' || !/^\d{1,30}$/.test(id) || typeof title !== 'string' || !title.trim())
    throw new Error('接口 IP 身份字段不完整，已停止同步')
  const source = finiteNumber(item.ip_source)
  return {
    id,
    bookId: typeof bookId === 'string' ? bookId.slice(0, 100) : '',
    title: title.slice(0, 500),
    author: textForm(item.author_name, 200),
    kind: source === 1 ? 'novel' : source === 2 ? 'story' : 'other',
    words: metric(item.word_num),
    readers: metric(item.read_listen_dcnt_14d),
    score: metric(item.book_score),
    ratingCount: metric(item.ip_rating_count),
    selected: metric(item.ip_selected_count),
    tags: typeof tags === 'string' ? uniqueTrimmedList(tags.split(/[,，]/), { maxItems: 50, maxLength: 100 }) : [],
    month: isIpMonth(month) ? month : '',
    description: textForm(item.book_desc, 2000),
    tierLevel: isOneOf(item.ip_tier_level, IP_TIER_LEVELS) ? item.ip_tier_level : null,
  }
}

export function parseIpPage(body: unknown): IpListPage {
  const { code, data } = asRecord(body)
  if (code === -100) throw new TemporaryIpError('红果接口暂时失败，请稍后重试；历史数据保持不变')
  if (code !== 0) throw new Error('红果接口未授权或登录已过期，请点“验证原站登录”重新登录后同步')
  const { ip_list: items, total, has_more: hasMore } = asRecord(data)
  const isCount = typeof total === 'number' && Number.isInteger(total) && total >= 0
  if (!Array.isArray(items) || !isCount || (hasMore !== undefined && typeof hasMore !== 'boolean'))
    throw new Error('IP 列表接口结构已变化，未覆盖历史快照')
  return { records: items.map(normalizeIp), total, hasMore }
}
