// Brings a range of the store to the newest published release: by the changes since its own one where the feed still
// has them, else by a whole snapshot.
import { randomUUID } from 'node:crypto'
import { mkdir, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type IpCloudChange,
  type IpCloudFile,
  type IpCloudRelease,
  ipCloudPlan,
  parseIpCloudChange,
  parseIpCloudRecord,
  seedIpCloudRelease,
} from '@shared/ip-monitor/feed'
import type { IpRange } from '@shared/ip-monitor/settings'
import { isSameValue } from '@shared/values'
import type { IpMonitorSources } from '../messages'
import { ipCloudScope } from '../store/config'
import type { IpMonitorStore } from '../store/store'
import { downloadIpCloudFile, type HttpGet, readIpCloudFeed } from './download'
import { CLOUD_SYNC_CANCELED, forIpCloudLines } from './lines'

const BATCH_ROWS = 200
const TIME_LIMIT_MS = 15 * 60_000
/** A report names every work, and passes through the database's log on its way. */
const BYTES_PER_WORK = 2500
/** Left free for the books. */
const SPARE_BYTES = 200 * 1024 ** 2

export interface IpCloudSync {
  store: IpMonitorStore
  /** The worker's root; downloads pass through its cache. */
  root: string
  sources: IpMonitorSources
  range: IpRange
  onProgress(message: string, fetched: number, total: number): void
  fetch?: HttpGet
  signal?: AbortSignal
  trigger?: 'manual' | 'auto'
}

/** The feed may move to another address; its files keep their names. */
function withoutOrigin({ snapshot, delta, ...release }: IpCloudRelease) {
  const named = <File extends IpCloudFile>(file: File) => ({ ...file, url: new URL(file.url).pathname })
  return { ...release, snapshot: named(snapshot), delta: delta ? named(delta) : undefined }
}

/** The daily sync runs unasked, and no report is ever deleted: it must not take the room that the next saves need. */
async function assertRoomFor(folder: string, { total }: IpCloudRelease): Promise<void> {
  const { blocks, bavail, bsize } = await statfs(folder)
  // Some network disks tell nothing.
  if (!blocks || bavail * bsize >= total * BYTES_PER_WORK + SPARE_BYTES) return
  throw new Error('磁盘可用空间不足，没有同步 IP 日报，把空间留给写作；本机日报保留')
}

export async function syncIpCloud(sync: IpCloudSync): Promise<{ updated: boolean; release: IpCloudRelease }> {
  const { store, root, sources, range, onProgress, trigger = 'manual' } = sync
  const { fetch: http = fetch, signal = AbortSignal.timeout(TIME_LIMIT_MS) } = sync
  const { feedOrigin, seed } = sources
  if (!feedOrigin) throw new Error('云端 IP 日报地址未配置，本机日报保留')

  async function stageLines(path: string, release: IpCloudRelease, full: boolean, expected: number): Promise<void> {
    const isSeed = full && release.snapshot.format === 'seed-v1'
    const message = full ? '正在载入云端快照…' : '正在应用云端增量…'
    let batch: IpCloudChange[] = []
    let count = 0

    function changeOf(line: string): IpCloudChange {
      if (isSeed) {
        const record = parseIpCloudRecord(line)
        return { op: 'upsert', item: { record, firstDay: release.day, changedDay: '', baseline: true } }
      }
      const change = parseIpCloudChange(JSON.parse(line), release)
      if (full && change.op === 'remove') throw new Error('完整快照包含移除操作')
      return change
    }

    function handOver(): void {
      if (!batch.length) return
      store.stageCloud(batch)
      batch = []
      onProgress(message, count, expected)
    }

    await forIpCloudLines(path, signal, (line) => {
      if (count === expected) throw new Error('云端 IP 条数超出预期')
      batch.push(changeOf(line))
      count++
      if (batch.length === BATCH_ROWS) handOver()
    })
    handOver()
    if (count < expected) throw new Error('云端 IP 条数不足，未修改日报')
  }

  async function apply(release: IpCloudRelease, full: boolean): Promise<void> {
    const { delta } = release
    const file = full || !delta ? release.snapshot : delta
    const expected = full || !delta ? release.total : delta.upserts + delta.removes
    const folder = join(root, 'cache', 'ip-monitor')
    const path = join(folder, `${randomUUID()}.cloud.tmp`)
    onProgress(full ? '正在下载云端最新快照…' : '正在下载云端增量…', 0, expected)
    // A sync that was killed has left its download behind.
    await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { recursive: true })
    await assertRoomFor(join(root, 'data'), release)
    try {
      await downloadIpCloudFile(file, path, http, signal)
      store.beginCloudStage()
      await stageLines(path, release, full, expected)
      if (signal.aborted) throw new Error(CLOUD_SYNC_CANCELED)
      store.commitCloud(release, full, trigger)
      onProgress(full ? '云端快照已载入' : '云端增量已应用', expected, expected)
    } finally {
      store.clearCloudStage()
      await rm(path, { force: true }).catch(() => {})
    }
  }

  onProgress('正在检查云端 IP 版本…', 0, 0)
  const feed = await readIpCloudFeed(feedOrigin, seed, http, signal)
  const plan = () => ipCloudPlan(feed, range.month, range.fromMonth, store.cloudHead(range)?.id)
  const head = store.cloudHead(range)
  const { latest } = plan()
  if (head && head.completed > latest.completed) throw new Error('云端返回了较旧版本，本机较新日报保留')
  if (head?.id === latest.id && !isSameValue(withoutOrigin(head), withoutOrigin(latest)))
    throw new Error('云端同一版本内容发生变化，本机日报保留')
  const seedRelease = seed && seedIpCloudRelease(feedOrigin, seed)
  if (!head && seedRelease && ipCloudScope(seedRelease) === ipCloudScope(range)) store.adoptCloudSeed(seedRelease)

  const { updates, full } = plan()
  for (const release of updates) await apply(release, full)
  store.cloudChecked(range)
  return { updated: updates.length > 0, release: latest }
}
