import { readdirSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { catalogueOf, packEdition } from '@local-cloud/ip-feed/pack'
import { startLocalCloud } from '@local-cloud/start'
import { writeFileAtomic } from '@main/support/atomic-file'
import { temporaryDirectory } from '@main/support/testing'
import {
  type IpCloudFeed,
  type IpCloudRelease,
  ipCloudPlan,
  parseIpCloudChange,
  parseIpCloudFeed,
} from '@shared/ip-monitor/feed'
import { defaultIpSettings, effectiveIpMonth, ipRangeStart } from '@shared/ip-monitor/settings'
import { expect, onTestFinished, test, vi } from 'vitest'
import { anIpRecord, anIpStore } from '../testing'
import { forIpCloudLines } from './lines'
import { type IpCloudSync, syncIpCloud } from './sync'

vi.mock(import('node:fs/promises'), async (importOriginal) => {
  const original = await importOriginal()
  return { ...original, statfs: vi.fn(original.statfs) as typeof original.statfs }
})

const ORIGIN = 'https://feed.example'
const rules = defaultIpSettings()
const range = { month: effectiveIpMonth(rules), fromMonth: ipRangeStart(rules) }

async function setUp() {
  const cloud = await startLocalCloud()
  onTestFinished(cloud.stop)
  const store = anIpStore()
  const messages: string[] = []
  const sync = (options: Partial<IpCloudSync> = {}) =>
    syncIpCloud({
      store,
      root: store.root,
      sources: { feedOrigin: cloud.url },
      range,
      onProgress: (message) => void (messages.at(-1) === message || messages.push(message)),
      ...options,
    })
  const downloads = () => readdirSync(join(store.root, 'cache', 'ip-monitor'))
  return { cloud, store, messages, sync, downloads }
}

test('the first sync takes a snapshot, the next ones only what has changed since', async () => {
  const { cloud, store, messages, sync, downloads } = await setUp()
  const works = cloud.ipFeed.works()
  expect(await sync()).toMatchObject({ updated: true, release: { total: works.length } })
  expect(store.report(range)).toMatchObject({ count: works.length, rows: { length: 50 } })
  expect(await sync()).toMatchObject({ updated: false })

  const [gone, changed, ...others] = works
  cloud.ipFeed.publish([{ ...changed!, readers: 77 }, ...others])
  cloud.ipFeed.publish([{ ...changed!, readers: 78 }, ...others, anIpRecord(99999999999)])
  messages.length = 0
  expect(await sync()).toMatchObject({ updated: true })
  expect(messages.filter((message) => message === '云端增量已应用')).toHaveLength(2)
  const find = (id: string) => store.report({ ...range, search: id }).rows.find((row) => row.id === id)
  expect([find(gone!.id), find(changed!.id), find('99999999999')]).toMatchObject([
    undefined,
    { event: 'changed', readers: 78 },
    { event: 'new' },
  ])
  expect(downloads()).toEqual([])
})

test('a damaged, cut or canceled download changes nothing, and the next sync is complete', async () => {
  const { cloud, store, sync, downloads } = await setUp()
  await sync()
  const before = store.report(range)
  const { delta } = cloud.ipFeed.publish([anIpRecord(1)])
  cloud.ipFeed.alterByte(delta!.url)
  await expect(sync()).rejects.toThrow('云端 IP 文件校验失败，未修改日报')
  cloud.ipFeed.alterByte(delta!.url)

  cloud.fault({ path: delta!.url, headers: { 'content-length': '7' } })
  await expect(sync()).rejects.toThrow()
  cloud.fault({ path: delta!.url, close: 'in-body' })
  await expect(sync()).rejects.toThrow()
  const canceling = new AbortController()
  const cancel = (message: string) => message === '正在下载云端增量…' && canceling.abort()
  await expect(sync({ signal: canceling.signal, onProgress: cancel })).rejects.toThrow()
  expect(store.report(range)).toEqual(before)
  expect(downloads()).toEqual([])

  expect(await sync()).toMatchObject({ updated: true })
  expect(store.report(range).count).toBe(1)
})

test('a sync leaves the last room of the disk to the books', async () => {
  const { store, sync } = await setUp()
  vi.mocked(statfs).mockResolvedValueOnce({ ...(await statfs(store.root)), bavail: 100 })
  await expect(sync()).rejects.toThrow('磁盘可用空间不足')
  expect(store.hasReports()).toBe(false)
  expect(await sync()).toMatchObject({ updated: true })
})

test('without an address, and for a range that nobody publishes, the reader is told so', async () => {
  const { sync } = await setUp()
  await expect(sync({ sources: {} })).rejects.toThrow('云端 IP 日报地址未配置，本机日报保留')
  const unpublished = { month: range.month, fromMonth: range.month }
  await expect(sync({ range: unpublished })).rejects.toThrow('云端尚未发布')
})

const edition = (id: string, hour: string) => ({
  id,
  day: '2026-12-02',
  month: '2026-12',
  fromMonth: '2026-11',
  completed: `2026-12-02T${hour}:00:00.000Z`,
  items: [{ record: anIpRecord(id), firstDay: '2026-12-02', changedDay: '', baseline: false }],
})

function aFeed(): IpCloudFeed {
  const editions = ['01', '02', '03'].map((hour) => edition(`r${hour}`, hour))
  return catalogueOf(
    editions.map((entry, index) => packEdition(entry, editions[index - 1])),
    ORIGIN,
  )
}

test('the plan is a chain of changes where there is one, else the newest snapshot', () => {
  const feed = parseIpCloudFeed(aFeed(), ORIGIN)
  const planFrom = (head?: string) => {
    const { updates, full } = ipCloudPlan(feed, '2026-12', '2026-11', head)
    return [full, ...updates.map(({ id }) => id)]
  }
  expect(planFrom('r03')).toEqual([false])
  expect(planFrom('r01')).toEqual([false, 'r02', 'r03'])
  expect(planFrom('gone')).toEqual([true, 'r03'])
  expect(planFrom()).toEqual([true, 'r03'])
})

test.each<[string, (feed: IpCloudFeed, last: IpCloudRelease) => void, string]>([
  ['no release', (feed) => void feed.releases.splice(0), '云端 IP 目录无效'],
  ['a day after its end in China', (_, last) => (last.day = '2026-12-03'), '云端 IP 版本信息无效'],
  ['the time of another', (feed, last) => (last.completed = feed.releases[0]!.completed), '版本时间重复'],
  ['a file elsewhere', ({ releases }) => (releases[0]!.snapshot.url = 'https://evil.example/a'), '地址无效'],
  ['a file behind a login', (_, { snapshot }) => (snapshot.url = snapshot.url.replace('//', '//a@')), '地址无效'],
  ['a query', (_, { snapshot }) => (snapshot.url += '?a'), '地址无效'],
  ['another digest', (_, { snapshot }) => (snapshot.sha256 = 'a'.repeat(64)), '身份与哈希不一致'],
  ['a foreign seed', (_, last) => (last.snapshot.format = 'seed-v1'), '共享初始基线身份不一致'],
  ['changes from itself', (_, last) => (last.delta!.from = last.id), '云端增量信息无效'],
  ['changes from the future', ({ releases }) => (releases[1]!.delta!.from = 'r03'), '版本链无效'],
])('a catalogue with %s is refused', (_, spoil, message) => {
  const feed = aFeed()
  spoil(feed, feed.releases.at(-1)!)
  expect(() => parseIpCloudFeed(feed, ORIGIN)).toThrow(message)
})

test('a change must be exact and fit its day', () => {
  const item = { record: anIpRecord(1), firstDay: '2026-12-01', changedDay: '2026-12-02', baseline: false }
  const parse = (value: unknown) => parseIpCloudChange(value, { day: '2026-12-02' })
  const change = { op: 'upsert', item }
  expect(parse(change)).toEqual(change)
  const wrong: [unknown, string][] = [
    [{ op: 'remove', id: 1 }, '云端增量操作无效'],
    [{ ...change, extra: 1 }, '云端增量操作无效'],
    [{ op: 'upsert', item: { ...item, changedDay: '2026-11-30' } }, '云端记录时间信息无效'],
    [{ op: 'upsert', item: { ...item, firstDay: '2026-12-03' } }, '云端记录时间信息无效'],
    [{ op: 'upsert', item: { ...item, record: { ...item.record, tierLevel: 4 } } }, '共享基线记录无效'],
    [{ op: 'upsert', item: { ...item, record: { ...item.record, path: '' } } }, '共享基线记录无效'],
  ]
  for (const [value, message] of wrong) expect(() => parse(value)).toThrow(message)
})

test('lines are cut across chunks and characters; an empty one is refused', async () => {
  const path = join(temporaryDirectory(), 'lines.gz')
  const read = async (text: string) => {
    await writeFileAtomic(path, gzipSync(text))
    const lines: string[] = []
    await forIpCloudLines(path, new AbortController().signal, (line) => lines.push(line))
    return lines
  }
  const long = '雨落长街'.repeat(50_000)
  expect(await read(`${long}\na${long}`)).toEqual([long, `a${long}`])
  expect(await read('a\nb\n')).toEqual(['a', 'b'])
  await expect(read('a\n\nb')).rejects.toThrow('云端 IP 记录长度无效')
})
