import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import {
  IP_SHARED_BASELINE,
  type IpCloudChange,
  type IpCloudRelease,
  seedIpCloudRelease,
} from '@shared/ip-monitor/feed'
import type { IpRecord } from '@shared/ip-monitor/record'
import { expect, test } from 'vitest'
import { anIpRecord, anIpStore } from '../testing'

type Store = ReturnType<typeof anIpStore>

const RANGE = { month: '2026-12', fromMonth: '2026-11' }
const at = (day: string) => new Date(`${day}T02:00:00.000Z`)

function eventsOf(store: Store, day: string, range = RANGE) {
  const { rows } = store.report({ ...range, day })
  return Object.fromEntries(rows.map(({ id, event }) => [id, event]))
}

function scan(store: Store, day: string, records: IpRecord[], range = RANGE) {
  return store.commit(store.start(range, 'manual', at(day)), records, at(day))
}

test('scans tell the stock from what is new and what has changed', () => {
  const store = anIpStore()
  const [first, second] = [anIpRecord(1), anIpRecord(2, { tierLevel: null })]
  scan(store, '2026-12-01', [first, second])
  expect(eventsOf(store, '2026-12-01')).toEqual({ 1: 'baseline', 2: 'baseline' })

  // A level that is only now known is no change, yet the new payload is the stored one.
  const third = anIpRecord(3)
  scan(store, '2026-12-02', [{ ...first, readers: 9000 }, { ...second, tierLevel: 2 }, third])
  expect(eventsOf(store, '2026-12-02')).toEqual({ 1: 'changed', 2: 'existing', 3: 'new' })
  expect(store.report({ ...RANGE, premium: 'only' }).rows.map(({ id }) => id)).toEqual(['2'])

  scan(store, '2026-12-02', [
    { ...first, readers: 9000 },
    { ...third, readers: 1 },
  ])
  expect(eventsOf(store, '2026-12-02')).toEqual({ 1: 'changed', 3: 'new' })
  expect(eventsOf(store, '2026-12-01')).toEqual({ 1: 'baseline', 2: 'baseline' })

  // Only a range that reaches further back has a new stock.
  scan(store, '2026-12-02', [first, anIpRecord(4)], { month: '2026-12', fromMonth: '2026-09' })
  expect(eventsOf(store, '2026-12-02', { month: '2026-12', fromMonth: '2026-09' })).toMatchObject({ 4: 'baseline' })
  scan(store, '2027-01-01', [anIpRecord(5)], { month: '2027-01', fromMonth: '2026-12' })
  expect(eventsOf(store, '2027-01-01', { month: '2027-01', fromMonth: '2026-12' })).toEqual({ 5: 'new' })
})

test('an incremental scan carries the earlier months over and drops what has left its own', () => {
  const store = anIpStore()
  const old = anIpRecord(1, { month: '2026-11' })
  scan(store, '2026-12-01', [old, anIpRecord(2), anIpRecord(3), anIpRecord(4, { month: '' })])
  const run = store.start(RANGE, 'manual', at('2026-12-02'))
  store.stage(run, [anIpRecord(2), anIpRecord(9)], '0:*')
  const description = { mode: 'incremental', scanMonth: '2026-12', time: at('2026-12-02') } as const
  expect(() => store.publish(run, 3, description)).toThrow('采集数量不完整')
  expect(store.publish(run, 2, description)).toEqual({ total: 4, carried: 2 })
  expect(eventsOf(store, '2026-12-02')).toEqual({ 1: 'baseline', 2: 'existing', 4: 'baseline', 9: 'new' })
  expect(store.coverage('2026-12-02', RANGE)).toMatchObject({ scanned: 2, carried: 2, baseDay: '2026-12-01' })
  expect(store.lastFullScanDay(RANGE)).toBe('2026-12-01')
})

test('a scan that was cut off is a failed run after the next start, and its pages are gone', () => {
  const killed = anIpStore()
  const run = killed.start(RANGE, 'manual')
  killed.stage(run, [anIpRecord(1)])
  const store = anIpStore(killed.root)
  expect(store.runs()).toMatchObject([{ id: run, status: 'error', error: '上次同步被中断，历史快照未被覆盖' }])
  expect(store.runs()[0]?.finished).toMatch(/^\d{4}-\d\d-\d\dT.*Z$/)
  expect(() => store.publish(run, 1)).toThrow('同步任务已失效')
})

test('a database of the first layout keeps its reports, each with a range of one month', () => {
  const root = temporaryDirectory()
  mkdirSync(join(root, 'data'))
  const old = openDatabase(join(root, 'data', IP_MONITOR_DATABASE))
  old.exec(`
    CREATE TABLE config (key TEXT PRIMARY KEY, value TEXT NOT NULL);
    CREATE TABLE runs (id INTEGER PRIMARY KEY AUTOINCREMENT, day TEXT NOT NULL, month TEXT NOT NULL,
      status TEXT NOT NULL, started TEXT NOT NULL, finished TEXT NOT NULL DEFAULT '', error TEXT NOT NULL DEFAULT '',
      total INTEGER NOT NULL DEFAULT 0, baseline INTEGER NOT NULL DEFAULT 0, trigger TEXT NOT NULL);
    CREATE TABLE versions (hash TEXT PRIMARY KEY, payload TEXT NOT NULL);
    CREATE TABLE entries (id TEXT PRIMARY KEY, hash TEXT NOT NULL, first_day TEXT NOT NULL, baseline INTEGER NOT NULL);
    CREATE TABLE reports (day TEXT NOT NULL, month TEXT NOT NULL, baseline INTEGER NOT NULL, PRIMARY KEY (day, month));
    CREATE TABLE snapshots (day TEXT NOT NULL, month TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL,
      event TEXT NOT NULL, PRIMARY KEY (day, month, id));
    CREATE INDEX snapshots_report ON snapshots (month, day);
    INSERT INTO runs (day, month, status, started, trigger) VALUES ('2026-10-02', '2026-10', 'success', '', 'manual');
    INSERT INTO reports VALUES ('2026-10-02', '2026-10', 1);
    INSERT INTO snapshots VALUES ('2026-10-02', '2026-10', '1', 'h', 'baseline');`)
  old.prepare("INSERT INTO versions VALUES ('h', ?)").run(JSON.stringify(anIpRecord(1)))
  old.close()

  const store = anIpStore(root)
  expect(store.report({ month: '2026-10' })).toMatchObject({ fromMonth: '2026-10', count: 1, baseline: true })
  expect(store.runs()).toMatchObject([{ month: '2026-10', fromMonth: '2026-10' }])
  scan(store, '2026-12-01', [anIpRecord(1)])
  expect(eventsOf(store, '2026-12-01')).toEqual({ 1: 'new' })
})

const FILE = { url: '', bytes: 1, sha256: '' }
const upsert = (record: IpRecord, firstDay: string, changedDay = '', baseline = false): IpCloudChange => ({
  op: 'upsert',
  item: { record, firstDay, changedDay, baseline },
})

function release(
  day: string,
  total: number,
  delta?: { from: string; upserts: number; removes: number },
): IpCloudRelease {
  return {
    id: `r-${day}`,
    day,
    ...RANGE,
    completed: at(day).toISOString(),
    total,
    snapshot: { ...FILE, format: 'items-v1' },
    ...(delta && { delta: { ...FILE, ...delta } }),
  }
}

function applyRelease(store: Store, of: IpCloudRelease, changes: IpCloudChange[], full = !of.delta) {
  store.beginCloudStage()
  try {
    store.stageCloud(changes)
    store.commitCloud(of, full)
  } finally {
    store.clearCloudStage()
  }
}

test('releases of the cloud become reports, and one that does not add up changes nothing', () => {
  const store = anIpStore()
  const [one, two, three] = [anIpRecord(1), anIpRecord(2), anIpRecord(3)]
  const stock = [upsert(one, '2026-12-01', '', true), upsert(two, '2026-12-01', '2026-12-01')]
  applyRelease(store, release('2026-12-01', 2), stock)
  expect(eventsOf(store, '2026-12-01')).toEqual({ 1: 'baseline', 2: 'new' })

  const next = release('2026-12-02', 2, { from: 'r-2026-12-01', upserts: 2, removes: 1 })
  const changed = upsert({ ...one, readers: 1 }, '2026-12-01', '2026-12-02', true)
  const changes: IpCloudChange[] = [changed, upsert(three, '2026-12-02'), { op: 'remove', id: '2' }]
  const refused: [IpCloudRelease, IpCloudChange[], string][] = [
    [next, changes.slice(1), '条数不完整'],
    [{ ...next, total: 3 }, changes, '数量不一致'],
    [next, [changed, upsert(three, '2026-12-02'), { op: 'remove', id: '7' }], '移除记录与本机不一致'],
    [release('2026-12-02', 2, { from: 'r-other', upserts: 2, removes: 1 }), changes, '起点与本机版本不一致'],
  ]
  for (const [of, wrong, message] of refused) expect(() => applyRelease(store, of, wrong)).toThrow(message)
  expect(() => applyRelease(store, release('2026-12-02', 3), changes)).toThrow('条数不完整')
  expect(store.cloudHead(RANGE)?.id).toBe('r-2026-12-01')
  expect(store.report(RANGE).days).toEqual(['2026-12-01'])

  applyRelease(store, next, changes)
  expect(eventsOf(store, '2026-12-02')).toEqual({ 1: 'changed', 3: 'new' })
  expect(store.cloudHead(RANGE)).toEqual(next)
  expect(store.latestSuccess()).toMatchObject({ day: '2026-12-02', total: 2, trigger: 'cloud-manual' })
})

test('a report that was scanned here after the release was made is not replaced by it', () => {
  const store = anIpStore()
  store.commit(store.start(RANGE, 'manual', at('2026-12-01')), [anIpRecord(1)], new Date('2026-12-01T09:00:00.000Z'))
  applyRelease(store, release('2026-12-01', 1), [upsert(anIpRecord(2), '2026-12-01')])
  expect(eventsOf(store, '2026-12-01')).toEqual({ 1: 'baseline' })
  expect(store.cloudHead(RANGE)?.id).toBe('r-2026-12-01')
})

test('a machine that holds the shared baseline follows the cloud from there', () => {
  const store = anIpStore()
  const seed = { ...seedIpCloudRelease('https://feed.example', { bytes: 1, sha256: '' }), total: 2 }
  const load = (records: IpRecord[]) => {
    store.beginSharedBaseline()
    store.stageSharedBaseline(records)
    store.finishSharedBaseline({ ...IP_SHARED_BASELINE, total: 2 })
    store.clearSharedBaselineStage()
  }
  store.adoptCloudSeed(seed)
  expect(store.cloudHead(seed)).toBeUndefined()
  expect(() => load([anIpRecord(1)])).toThrow('共享基线条数不符')
  load([anIpRecord(1), anIpRecord(2)])
  expect(store.hasSharedBaseline(seed.id)).toBe(true)

  store.adoptCloudSeed(seed)
  expect(store.cloudHead(seed)).toEqual(seed)
  expect(eventsOf(store, seed.day, seed)).toEqual({ 1: 'baseline', 2: 'baseline' })
})
