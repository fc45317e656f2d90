import { existsSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { IpRecord } from '@shared/ip-monitor/record'
import type { IpReportQuery } from '@shared/ip-monitor/report'
import { defaultIpSettings } from '@shared/ip-monitor/settings'
import { expect, test } from 'vitest'
import { anIpRecord, anIpStore } from '../testing'

const RANGE = { month: '2026-12', fromMonth: '2026-11' }
const TIME = new Date('2026-12-05T02:00:00.000Z')

function storeWith(records: IpRecord[]) {
  const store = anIpStore()
  store.commit(store.start(RANGE, 'manual', TIME), records, TIME)
  const ids = (query: IpReportQuery = {}) => store.report({ ...RANGE, ...query }).rows.map(({ id }) => id)
  return { ...store, ids }
}

const WORKS = [
  anIpRecord(1, { readers: 900 }),
  anIpRecord(2, { readers: 20_000, tags: ['历史'], tierLevel: 2 }),
  anIpRecord(3, { readers: 12_000, ratingCount: null }),
  anIpRecord(99),
  anIpRecord(100),
  anIpRecord(6, { kind: 'story', readers: 4000, author: 'Lin Mo' }),
  anIpRecord(7, { readers: null, ratingCount: 500, tierLevel: null }),
  anIpRecord(8, { tags: ['同人小说'], score: null }),
]

test('rows stand by tier, category, readers and score, and follow the rules without a sync', () => {
  const store = storeWith(WORKS)
  expect(store.ids()).toEqual(['3', '2', '100', '99', '6', '1', '7', '8'])
  expect(store.ids({ sort: 'rating' })).toEqual(['7', '2', '100', '8', '99', '6', '1', '3'])
  store.saveSettings({ ...defaultIpSettings(), novelReaders: 6000, excluded: [] })
  expect(store.ids({ qualified: true })).toEqual(['3', '2', '6'])
})

test.each<[IpReportQuery, string[]]>([
  [{ premium: 'only' }, ['2']],
  [{ premium: 'exclude', sort: 'rating', kind: 'novel' }, ['7', '100', '8', '99', '1', '3']],
  [{ search: '  LIN m' }, ['6']],
  [{ search: '說 同人' }, ['8']],
  [{ search: "%' OR 1=1 --" }, []],
  [{ event: 'new' }, []],
  [{ day: '2026-01-01', kind: 'story' }, ['6']],
])('the query %o finds %o', (query, ids) => {
  const store = storeWith(WORKS)
  expect(store.ids(query)).toEqual(ids)
  expect(store.report({ ...RANGE, ...query })).toMatchObject({ count: ids.length, tierUnknown: 1, day: '2026-12-05' })
})

test('pages are clamped, and a range without a report is empty', () => {
  const store = storeWith(Array.from({ length: 120 }, (_, index) => anIpRecord(index + 1)))
  expect(store.report({ ...RANGE, page: 9 })).toMatchObject({ page: 3, count: 120, rows: { length: 20 } })
  expect(store.report({ ...RANGE, page: 1.5 })).toMatchObject({ page: 1, rows: { length: 50 } })
  expect(store.report({ month: '2026-03' })).toMatchObject({
    day: '',
    fromMonth: '2026-02',
    rows: [],
    count: 0,
    page: 1,
  })
})

test('an export holds every filtered row in the order of the page, and nothing that runs or breaks out', async () => {
  const many = Array.from({ length: 70 }, (_, index) => anIpRecord(index + 10, { readers: 2000 + index }))
  const odd = anIpRecord(1, { title: '=1+1', author: ' -x"y', tags: ['都市|<b>'], words: null, readers: 50_000 })
  const store = storeWith([...many, odd, anIpRecord(2, { kind: 'story' })])
  const query: IpReportQuery = { ...RANGE, kind: 'novel', page: 2 }
  const write = async (format: 'csv' | 'md' | 'html') => {
    const path = join(store.root, `report.${format}`)
    expect(await store.export(query, format, path)).toBe(71)
    return readFileSync(path, 'utf8')
  }

  const [header, first, ...rest] = (await write('csv')).split('\r\n')
  expect(header?.startsWith('\uFEFF"优先级","状态","IP"')).toBe(true)
  expect(first).toContain(`"A","基线","'=1+1","' -x""y","网文","未评级","缺失","50000"`)
  const shown = [1, 2].flatMap((page) => store.report({ ...query, page }).rows.map(({ id }) => id))
  expect(['1', ...rest.map((line) => /"(\d+)"$/.exec(line)?.[1])]).toEqual(shown)

  const markdown = (await write('md')).split('\n')
  expect(markdown[0]).toBe('# IP 每日监控 · 2026-12-05')
  expect(markdown[8]).toContain('| 都市\\|&lt;b&gt; |')
  expect(markdown).toHaveLength(8 + 71 + 1)

  const page = await write('html')
  expect(page).toContain('<td>都市|&lt;b&gt;</td>')
  expect(page).toContain('本日包含首次或扩容基线')
  expect(page.match(/<tr>/g)).toHaveLength(72)
})

test('a failed export leaves the file as it was, and no other beside it', async () => {
  const store = storeWith([])
  const path = join(store.root, 'report.csv')
  await expect(store.export({ month: '2026-03' }, 'csv', path)).rejects.toThrow('还没有成功同步的日报')
  await expect(store.export(RANGE, 'csv', store.root)).rejects.toThrow()
  expect(existsSync(path)).toBe(false)
  expect(await readdir(store.root)).toEqual(['data'])
})
