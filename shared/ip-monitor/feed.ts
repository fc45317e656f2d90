// The published IP feed: a catalogue of releases, each with a full snapshot and perhaps the changes since an earlier one.
import { asRecord, isOneOf, isRecord, isSameValue, type UnknownRecord } from '../values'
import { chinaDay, isIpDay, isIpMonth } from './calendar'
import { IP_KINDS, IP_TIER_LEVELS, type IpRecord } from './record'
import type { IpScanMode } from './settings'

export const IP_FEED_PATH = '/plotvane/ip-monitor/feed/v1'
/**
 * Group 1 is the digest and group 2 the kind of object; `checkFile` compares the digest with the
 * file's own `sha256`. Both ends are anchored, so a query or a longer path does not match.
 */
const OBJECT_PATH = new RegExp(`^${IP_FEED_PATH}/objects/([0-9a-f]{64})\\.(snapshot|delta)\\.ndjson\\.gz$`)
const MAX_RELEASES = 120
const MAX_RECORDS = 1_000_000

/** The largest data file that is accepted. */
export const IP_FEED_MAX_BYTES = 128 * 1024 * 1024

export interface IpCloudFile {
  url: string
  /** Of the compressed file. */
  bytes: number
  sha256: string
}

export interface IpCloudCoverage {
  mode: IpScanMode
  /**
   * `scanned` and `carried` must add up to the release's `total`; `checkCoverage` refuses the
   * catalogue otherwise.
   */
  scanned: number
  carried: number
  scanMonth: string
  baseDay: string
}

export interface IpCloudRelease {
  id: string
  day: string
  month: string
  fromMonth: string
  /** When the collection finished. */
  completed: string
  total: number
  /** `seed-v1` is the shared baseline, whose lines are bare records. */
  snapshot: IpCloudFile & { format: 'seed-v1' | 'items-v1' }
  coverage?: IpCloudCoverage
  /**
   * `from` is the id of the release that the changes build on. Null or absent, the release can
   * only be loaded from its snapshot.
   */
  delta?: (IpCloudFile & { from: string; upserts: number; removes: number }) | null
}

export interface IpCloudFeed {
  schema: 1
  published: string
  releases: IpCloudRelease[]
}

export interface IpCloudItem {
  record: IpRecord
  firstDay: string
  /** Empty when it has never changed. */
  changedDay: string
  baseline: boolean
}

export type IpCloudChange = { op: 'upsert'; item: IpCloudItem } | { op: 'remove'; id: string }

/** The length and digest of the published seed file. */
export interface IpSeedFile {
  bytes: number
  sha256: string
}

/**
 * The origin carries no trailing slash, since the path brings its own; `checkFile` relies on the
 * same form when it cuts the origin off an address.
 */
export const ipFeedUrl = (origin: string): string => `${origin}${IP_FEED_PATH}/latest.json`

export const ipFeedObjectPath = (sha256: string, kind: 'snapshot' | 'delta'): string =>
  `${IP_FEED_PATH}/objects/${sha256}.${kind}.ndjson.gz`

/** What is known of the shared baseline without its file. */
export const IP_SHARED_BASELINE = {
  id: 'reelsheet-2026-11-11-252893-v1',
  day: '2026-11-11',
  month: '2026-11',
  fromMonth: '2026-10',
  completed: '2026-11-11T12:10:41.287Z',
  total: 252_893,
} as const

/**
 * Lies outside the `objects` folder and carries no digest, so `OBJECT_PATH` cannot match it and
 * `checkFile` compares it as a whole.
 */
const SEED_PATH = '/plotvane/ip-monitor/baselines/2026-11-11-252893.ndjson.gz'

export function seedIpCloudRelease(origin: string, seed: IpSeedFile): IpCloudRelease {
  return { ...IP_SHARED_BASELINE, snapshot: { url: `${origin}${SEED_PATH}`, ...seed, format: 'seed-v1' } }
}

/**
 * Zero passes; fractions, negative numbers and NaN do not. File sizes bring their own, higher
 * limit.
 */
const isCount = (value: unknown, max = MAX_RECORDS): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 && value <= max

/**
 * Only the exact output of `toISOString` survives the round trip: `2026-11-11T12:10:41Z` is
 * refused because its milliseconds are absent. This one fixed form is what lets `completed` be
 * compared as text further down.
 */
function isTimestamp(value: unknown): value is string {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
  return !Number.isNaN(time) && new Date(time).toISOString() === value
}

const isReleaseId = (value: unknown): value is string => typeof value === 'string' && /^[a-z0-9-]{1,100}$/.test(value)
/**
 * Stays text, because 30 digits are more than a number can hold exactly.
 */
const isIpId = (value: unknown): value is string => typeof value === 'string' && /^\d{1,30}$/.test(value)

/** Exactly these keys, and no others but the optional ones. */
function hasKeys(value: UnknownRecord, required: readonly string[], optional: readonly string[] = []): boolean {
  const keys = Object.keys(value)
  return required.every((key) => keys.includes(key)) && keys.every((key) => [...required, ...optional].includes(key))
}

/** Answers which kind of object a file is; nothing for the seed's. */
function checkFile(file: UnknownRecord, origin: string): 'snapshot' | 'delta' | undefined {
  const { url, bytes, sha256 } = file
  if (!isCount(bytes, IP_FEED_MAX_BYTES) || typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256))
    throw new Error('云端数据文件信息无效')
  // The seed's address answers undefined, which is neither kind, so `checkSnapshot` refuses it for
  // `items-v1` and `checkDelta` refuses it as a delta.
  if (url === `${origin}${SEED_PATH}`) return undefined
  // The origin stands first as text, so the address has neither a login, a query nor a fragment.
  const object = typeof url === 'string' && url.startsWith(`${origin}/`) && OBJECT_PATH.exec(url.slice(origin.length))
  if (!object) throw new Error('云端数据文件地址无效')
  if (object[1] !== sha256) throw new Error('云端文件身份与哈希不一致')
  return object[2] === 'delta' ? 'delta' : 'snapshot'
}

function checkIdentity(release: UnknownRecord): void {
  const { id, day, month, fromMonth, completed, total } = release
  // The order counts: the comparisons at the end need values already known to be well formed. A
  // collection that finished at `2026-11-11T16:30:00.000Z` ended at 00:30 on the 12th in China, so
  // its `day` may be 2026-11-12 but not 2026-11-13.
  const isValid =
    isReleaseId(id) &&
    isIpDay(day) &&
    isIpMonth(month) &&
    isIpMonth(fromMonth) &&
    isTimestamp(completed) &&
    isCount(total) &&
    fromMonth <= month &&
    day <= chinaDay(new Date(completed))
  if (!isValid) throw new Error('云端 IP 版本信息无效')
}

function checkSnapshot(release: UnknownRecord, origin: string, seed?: IpSeedFile): void {
  const snapshot = asRecord(release.snapshot)
  const kind = checkFile(snapshot, origin)
  if (!isOneOf(snapshot.format, ['seed-v1', 'items-v1'])) throw new Error('云端快照格式不支持')
  if (snapshot.format === 'items-v1') {
    if (kind !== 'snapshot') throw new Error('云端快照地址无效')
    return
  }
  // A seed release may add coverage or a delta entry as far as this comparison goes; all its other
  // fields, the file's address, length and digest among them, must equal what `seedIpCloudRelease`
  // builds.
  const { coverage: _coverage, delta: _delta, ...identity } = release
  if (!seed || !isSameValue(identity, seedIpCloudRelease(origin, seed))) throw new Error('共享初始基线身份不一致')
}

function checkCoverage({ coverage, total }: UnknownRecord): void {
  if (coverage === undefined) return
  const { mode, scanned, carried, scanMonth, baseDay } = asRecord(coverage)
  // With a total of 252,893, a scan of 52,893 works has to carry exactly 200,000. `baseDay` may be
  // empty.
  const isValid =
    isOneOf(mode, ['full', 'incremental']) &&
    isCount(scanned) &&
    isCount(carried) &&
    scanned + carried === total &&
    isIpMonth(scanMonth) &&
    (baseDay === '' || isIpDay(baseDay))
  if (!isValid) throw new Error('云端采集覆盖度信息无效')
}

function checkDelta({ id, snapshot, delta }: UnknownRecord, origin: string): void {
  if (delta === undefined || delta === null) return
  const { from, upserts, removes } = asRecord(delta)
  const kind = checkFile(asRecord(delta), origin)
  // The baseline is where chains begin, so a seed release with a delta is refused, as is a delta
  // whose address names a snapshot.
  if (asRecord(snapshot).format === 'seed-v1' || kind !== 'delta') throw new Error('云端增量地址无效')
  if (!isReleaseId(from) || from === id || !isCount(upserts) || !isCount(removes)) throw new Error('云端增量信息无效')
}

function checkChains(releases: readonly IpCloudRelease[]): void {
  const byId = new Map(releases.map((release) => [release.id, release]))
  for (const { delta, month, fromMonth, completed, day } of releases) {
    const earlier = delta && byId.get(delta.from)
    // A delta may start from a release that the catalogue does not list; a machine that still
    // holds that release can use it, so this is no error.
    if (!earlier) continue
    // `completed` must strictly rise along a chain, while `day` may stay the same. That rules out
    // cycles, and the walk in `ipCloudPlan` depends on it to end.
    const isLater = earlier.completed < completed && earlier.day <= day
    if (earlier.month !== month || earlier.fromMonth !== fromMonth || !isLater) throw new Error('云端增量版本链无效')
  }
}

/** The catalogue as it came, once all of it was found sound. Without the seed's file no seed release is accepted. */
export function parseIpCloudFeed(value: unknown, origin: string, seed?: IpSeedFile): IpCloudFeed {
  const { schema, published, releases } = asRecord(value)
  const isList = Array.isArray(releases) && releases.length >= 1 && releases.length <= MAX_RELEASES
  if (schema !== 1 || !isTimestamp(published) || !isList) throw new Error('云端 IP 目录无效')
  const ids = new Set<unknown>()
  const times = new Set<string>()
  for (const release of releases.map(asRecord)) {
    checkIdentity(release)
    if (ids.has(release.id)) throw new Error('云端 IP 版本信息无效')
    ids.add(release.id)
    // Within one range no two releases may share a finishing time, or `ipCloudPlan` could not tell
    // which is the newest.
    const time = [release.month, release.fromMonth, release.completed].join(' ')
    if (times.has(time)) throw new Error('同一范围的云端版本时间重复')
    times.add(time)
    checkSnapshot(release, origin, seed)
    checkCoverage(release)
    checkDelta(release, origin)
  }
  const feed: IpCloudFeed = { schema, published, releases }
  // Runs after the loop because a delta may point to a release further down the list, and the
  // comparisons need each entry checked first.
  checkChains(feed.releases)
  return feed
}

const TEXT_KEYS = ['bookId', 'title', 'author', 'month', 'description'] as const
const METRIC_KEYS = ['words', 'readers', 'score', 'selected'] as const
const RECORD_KEYS = ['id', ...TEXT_KEYS, 'kind', ...METRIC_KEYS, 'tags']

/**
 * The comparisons also refuse NaN and Infinity. Fractions are allowed.
 */
const isMetric = (value: unknown) => value === null || (typeof value === 'number' && value >= 0 && value < Infinity)

function isIpRecord(value: unknown): value is IpRecord {
  if (!isRecord(value) || !hasKeys(value, RECORD_KEYS, ['tierLevel', 'ratingCount'])) return false
  // The defaults let records without these two keys pass; the record itself is not filled in.
  const { id, kind, tags, tierLevel = null, ratingCount = null } = value
  return (
    isIpId(id) &&
    isOneOf(kind, IP_KINDS) &&
    TEXT_KEYS.every((key) => typeof value[key] === 'string') &&
    METRIC_KEYS.every((key) => isMetric(value[key])) &&
    isMetric(ratingCount) &&
    isOneOf(tierLevel, [...IP_TIER_LEVELS, null]) &&
    Array.isArray(tags) &&
    tags.every((tag) => typeof tag === 'string')
  )
}

function checkedRecord(value: unknown): IpRecord {
  if (!isIpRecord(value)) throw new Error('共享基线记录无效')
  return value
}

/**
 * Returns the parsed object itself, so the fields keep the order of the line, which matters where
 * a record is stored or hashed as JSON text. A malformed line throws the parser's own error.
 */
export const parseIpCloudRecord = (line: string): IpRecord => checkedRecord(JSON.parse(line))

/** The change as it came. */
export function parseIpCloudChange(value: unknown, release: Pick<IpCloudRelease, 'day'>): IpCloudChange {
  if (!isRecord(value)) throw new Error('云端增量记录无效')
  const { op, id, item } = value
  // A removal with an extra key or a bad id falls through to the next line and is refused there.
  if (op === 'remove' && hasKeys(value, ['op', 'id']) && isIpId(id)) return { op, id }
  if (op !== 'upsert' || !hasKeys(value, ['op', 'item'])) throw new Error('云端增量操作无效')
  const { record, firstDay, changedDay, baseline } = asRecord(item)
  // Days in this form compare correctly as text. For a release of 2026-11-11, a work first stored
  // on 2026-11-05 may have changed from that day up to the 11th, but not on the 12th.
  const isTimed =
    hasKeys(asRecord(item), ['record', 'firstDay', 'changedDay', 'baseline']) &&
    isIpDay(firstDay) &&
    firstDay <= release.day &&
    (changedDay === '' || (isIpDay(changedDay) && changedDay >= firstDay && changedDay <= release.day)) &&
    typeof baseline === 'boolean'
  if (!isTimed) throw new Error('云端记录时间信息无效')
  return { op, item: { record: checkedRecord(record), firstDay, changedDay, baseline } }
}

interface IpCloudPlan {
  latest: IpCloudRelease
  /** To be applied in this order: one full snapshot, or a chain of changes. */
  updates: IpCloudRelease[]
  /**
   * True when the snapshot of the one release in `updates` is to be read, false when their deltas
   * are. False with no updates means that the range is current.
   */
  full: boolean
}

/** How a range comes from the release that it holds to the newest one. */
export function ipCloudPlan(feed: IpCloudFeed, month: string, fromMonth: string, headId?: string): IpCloudPlan {
  // `filter` makes a new array, so sorting it leaves the order of the feed alone.
  const candidates = feed.releases
    .filter((release) => release.month === month && release.fromMonth === fromMonth)
    .sort((a, b) => (a.completed < b.completed ? 1 : -1))
  const latest = candidates[0]
  if (!latest) throw new Error(`云端尚未发布 ${fromMonth} 起、${month} 月的日报；本机历史保留，请等待该范围发布`)
  if (latest.id === headId) return { latest, updates: [], full: false }
  const chain: IpCloudRelease[] = []
  // Walks back from the newest release. If r3 builds on r2 and r2 on r1, a machine that holds r1
  // gets [r2, r3]; `unshift` puts the older change first.
  for (let release: IpCloudRelease | undefined = latest; release?.delta; ) {
    const { from }: { from: string } = release.delta
    chain.unshift(release)
    // Tested before the lookup, so the held release need not be in the catalogue any more.
    if (from === headId) return { latest, updates: chain, full: false }
    release = candidates.find(({ id }) => id === from)
  }
  // Reached when the chain breaks off before the held release, or when nothing is held.
  return { latest, updates: [latest], full: true }
}
