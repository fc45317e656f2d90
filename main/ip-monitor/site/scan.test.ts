import type { IpRecord } from '@shared/ip-monitor/record'
import { expect, test, vi } from 'vitest'
import { SYNC_CANCELED } from './failures'
import { ipPageUrl, parseIpPage } from './list-api'
import { type IpScan, scanIpRange } from './scan'
import { createListSite, type ListSite, listedWork } from './testing'

const SITE = 'https://www.listing.example'
const works = (count: number) => Array.from({ length: count }, (_, index) => listedWork(index + 1))

function scanOf(site: ListSite, options: Partial<IpScan> = {}) {
  const staged = new Map<string, Map<string, IpRecord>>()
  const pauses: number[] = []
  const progress: [number, number][] = []
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const result = scanIpRange({
    siteOrigin: SITE,
    month: '2026-11',
    fetchPage: async (url) => site.answer(url),
    sink: {
      reset: (segment) => void staged.set(segment, new Map()),
      accept: (records, segment) => {
        for (const record of records) staged.get(segment)!.set(record.id, record)
      },
    },
    onProgress: (...counts) => void progress.push(counts),
    pause: async (units) => void pauses.push(units),
    ...options,
  })
  return { result, staged, pauses, progress }
}

test('a short range is read as one list, and a long one in segments that miss nothing', async () => {
  const short = scanOf(createListSite(works(45)))
  expect(await short.result).toBe(45)
  expect([...short.staged.keys()]).toEqual(['0:*'])

  const site = createListSite(works(25_000))
  const long = scanOf(site)
  expect(await long.result).toBe(25_000)
  expect(long.progress.at(-1)).toEqual([25_000, 25_000])
  const ids = [...long.staged.values()].flatMap((segment) => [...segment.keys()])
  expect(new Set(ids).size).toBe(25_000)
  expect(long.staged.size).toBeGreaterThan(2)
  // No page beyond those that the site serves.
  expect(Math.max(...site.asked.map((url) => Number(url.searchParams.get('page_no'))))).toBeLessThanOrEqual(450)
})

test('a site that gives smaller pages is read in those', async () => {
  const site = createListSite(works(300))
  const inTwelves = async (url: string) => {
    const page = new URL(url)
    if (page.searchParams.get('page_count') !== '12') {
      const answer = site.answer(url)
      return { ...answer, data: { ...answer.data, ip_list: answer.data.ip_list.slice(0, 12) } }
    }
    return site.answer(url)
  }
  expect(await scanOf(site, { fetchPage: inTwelves }).result).toBe(300)
})

test('passing failures are repeated three times with growing pauses, and a cancellation never', async () => {
  const site = createListSite(works(45))
  const failing = (failures: number, answer: () => unknown) => {
    let left = failures
    return async (url: string) => (left-- > 0 ? answer() : site.answer(url))
  }
  const limited = () => {
    throw new Error('平台暂时限流，请稍后手动重试')
  }
  const passing = scanOf(site, { fetchPage: failing(3, limited) })
  expect(await passing.result).toBe(45)
  expect(passing.pauses).toEqual([4, 8, 16])

  await expect(scanOf(site, { fetchPage: failing(4, () => ({ code: -100 })) }).result).rejects.toThrow('暂时失败')
  const canceled = scanOf(site, {
    fetchPage: failing(1, () => {
      throw new Error(`连接红果失败：${SYNC_CANCELED}`)
    }),
  })
  await expect(canceled.result).rejects.toThrow(SYNC_CANCELED)
  expect(canceled.pauses).toEqual([])
})

test('a list that shrinks while it is read ends the scan', async () => {
  const site = createListSite(works(100))
  const shrinking = async (url: string) => {
    const answer = site.answer(url)
    if (site.asked.length === 6) site.works.splice(0, 30)
    return answer
  }
  await expect(scanOf(site, { fetchPage: shrinking }).result).rejects.toThrow('移除或顺序变动')
})

test('a page that stays short ends the scan, and so does a work outside its segment', async () => {
  const site = createListSite(works(100))
  const short = async (url: string) => {
    const { data } = site.answer(url)
    return { code: 0, data: { ...data, ip_list: data.ip_list.slice(url.includes('page_no=2&') ? 1 : 0) } }
  }
  await expect(scanOf(site, { fetchPage: short }).result).rejects.toThrow('分页不完整')

  const unfiltered = createListSite(works(12_000))
  const ignoring = async (url: string) => unfiltered.answer(url.replace(/&word_num_[gl]t=\d+/g, ''))
  await expect(scanOf(unfiltered, { fetchPage: ignoring }).result).rejects.toThrow('不符合分段筛选')
})

test('an address names the month before, and an item is read leniently but for its identity', () => {
  const request = { siteOrigin: SITE, month: '2026-01', page: 2, pageSize: 20, words: { low: 20_000, high: 40_000 } }
  expect(Object.fromEntries(new URL(ipPageUrl(request)).searchParams)).toMatchObject({
    on_shelf_month_gt: '2025-12',
    word_num_gt: '19999',
    word_num_lt: '40000',
  })
  expect(() => ipPageUrl({ ...request, month: '2026-13' })).toThrow('无效的上架月份')

  const page = (item: object) => ({ code: 0, data: { ip_list: [item], total: 1 } })
  const item = listedWork(7, {
    ip_source: '2',
    word_num: '',
    book_score: '12.5',
    ip_selected_count: -1,
    category_list: '都市， 系统,都市,,',
    ip_tier_level: 4,
    author_name: null,
  })
  expect(parseIpPage(page(item)).records[0]).toMatchObject({
    kind: 'story',
    words: null,
    score: 12.5,
    selected: null,
    tags: ['都市', '系统'],
    tierLevel: null,
    author: '',
  })
  expect(() => parseIpPage(page({ ...item, ip_id: 7 }))).toThrow('身份字段不完整')
  expect(() => parseIpPage({ code: 4001 })).toThrow('重新登录')
})
