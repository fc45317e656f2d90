// Reads every work of a range of months. The site pages only so far into a list, so the range is cut by word count
// into segments that are short enough; whatever does not add up ends the scan, and no half list is ever reported.
import { delay } from '@shared/async/waits'
import { grouped } from '@shared/ip-monitor/numbers'
import type { IpRecord } from '@shared/ip-monitor/record'
import { isPassingFailure } from './failures'
import { type IpListPage, ipPageUrl, parseIpPage, type WordRange } from './list-api'

const IP_SCAN_MAX_ROWS = 1_000_000
const SEGMENT_ROWS = 9000
/** Where the site stops counting: this total may stand for more. */
const PROVIDER_TOTAL_CAP = 10_000
const LEAF_CONCURRENCY = 8
const MAX_SEGMENT_PAGES = 495
const MAX_LEAF_PAGES = 450
const MAX_SPLIT_DEPTH = 55
const PAGE_SIZE = 20
const SMALL_PAGE_SIZE = 12
const PAUSE_UNIT_MS = 250
const MAX_REPEATS = 3

interface IpScanSegment extends WordRange {
  key: string
  total: number
}

export interface IpScanSink {
  /** Drops what an earlier pass accepted for the segment. */
  reset(segment: string): void
  /** Takes one page; may throw to stop the scan. */
  accept(records: IpRecord[], segment: string): void
}

export interface IpScan {
  siteOrigin: string
  /** The first on-shelf month. */
  month: string
  /** Answers the parsed body of an address of the list. */
  fetchPage(url: string): Promise<unknown>
  sink: IpScanSink
  onProgress(fetched: number, total: number): void
  /** Waits for a number of units; a test need not. */
  pause?: (units: number) => Promise<void>
}

const segmentOf = (words: WordRange, total: number): IpScanSegment => ({
  ...words,
  key: `${words.low}:${words.high ?? '*'}`,
  total,
})

const fits = ({ records }: IpListPage, { low, high = Number.POSITIVE_INFINITY }: WordRange): boolean =>
  (low === 0 && high === Number.POSITIVE_INFINITY) ||
  records.every(({ words }) => Number.isInteger(words) && words !== null && words >= low && words < high)

function splitPoint({ low, high }: WordRange, depth: number): number {
  const point = high === undefined ? Math.max(20_000, low * 2) : Math.floor((low + high) / 2)
  if (depth > MAX_SPLIT_DEPTH || point <= low || !Number.isSafeInteger(point))
    throw new Error('接口分段仍超过可翻页范围，未保存不完整日报')
  return point
}

const sumOf = (segments: readonly { total: number }[]) => segments.reduce((sum, { total }) => sum + total, 0)

/** Answers the number of different works that the sink has accepted. */
export async function scanIpRange(scan: IpScan): Promise<number> {
  const { siteOrigin, month, fetchPage, sink, onProgress } = scan
  const pause = scan.pause ?? ((units) => delay(units * PAUSE_UNIT_MS))
  let pageSize = PAGE_SIZE

  async function readPage(page: number, words: WordRange): Promise<IpListPage> {
    for (let repeat = 0; ; repeat++) {
      try {
        const result = parseIpPage(await fetchPage(ipPageUrl({ siteOrigin, month, page, pageSize, words })))
        if (!fits(result, words)) throw new Error('红果返回的记录不符合分段筛选，已停止同步；历史日报保持不变')
        return result
      } catch (error) {
        if (repeat === MAX_REPEATS || !isPassingFailure(error)) throw error
        console.warn('IP provider retry', { page, low: words.low, high: words.high, attempt: repeat + 1 })
        await pause(4 * 2 ** repeat)
      }
    }
  }

  async function readWholePage(page: number, segment: IpScanSegment): Promise<IpListPage> {
    const offset = (page - 1) * pageSize
    for (let repeat = 0; ; repeat++) {
      const result = await readPage(page, segment)
      const received = result.records.length
      const expected = Math.min(pageSize, Math.max(0, result.total - offset))
      const { hasMore = offset + received < result.total } = result
      if (received === expected && hasMore === offset + received < result.total) return result
      if (repeat === MAX_REPEATS) throw new Error('分页不完整，红果返回的条数或末页标记不一致；历史日报保持不变')
      const { low, high } = segment
      console.warn('IP page incomplete', { page, low, high, expected, received, attempt: repeat + 1 })
      await pause(4 * 2 ** repeat)
    }
  }

  const everything: WordRange = { low: 0 }
  let first = await readPage(1, everything)
  if (first.records.length < Math.min(pageSize, first.total)) {
    pageSize = SMALL_PAGE_SIZE
    first = await readPage(1, everything)
  }
  if (first.total > IP_SCAN_MAX_ROWS)
    throw new Error(
      `所选范围返回 ${grouped(first.total)} 条，超过单次 100 万条保护上限，请调整采集起点；历史日报保持不变`,
    )
  const maxLeafRows = Math.min(SEGMENT_ROWS, MAX_LEAF_PAGES * pageSize)

  async function findLeaves(segment: IpScanSegment, depth = 0): Promise<IpScanSegment[]> {
    const { low, high, total } = segment
    if (total <= maxLeafRows) return [segment]
    const point = splitPoint(segment, depth)
    const ranges: WordRange[] = [{ low, high: point }, high === undefined ? { low: point } : { low: point, high }]
    const answers = await Promise.allSettled(ranges.map((words) => readPage(1, words)))
    const halves = answers.map((answer, index) => {
      if (answer.status === 'rejected') throw answer.reason
      return segmentOf(ranges[index]!, answer.value.total)
    })
    const isCapped = total === PROVIDER_TOTAL_CAP
    if (!isCapped && sumOf(halves) > total + Math.max(10, total * 0.01))
      throw new Error('红果分段计数异常，已停止同步；历史日报保持不变')
    const leaves: IpScanSegment[] = []
    for (const half of halves) leaves.push(...(await findLeaves(half, depth + 1)))
    if (isCapped && sumOf(leaves) < total) throw new Error('红果分段数量不一致，已停止同步；历史日报保持不变')
    return leaves
  }

  const leaves = await findLeaves(segmentOf(everything, first.total))
  const expected = sumOf(leaves)
  const ids = new Set<string>()
  let fetched = 0
  const failures: unknown[] = []
  const report = () => onProgress(fetched, Math.max(expected, fetched, ids.size))
  const assertWithinLimit = (rows: number) => {
    if (rows > IP_SCAN_MAX_ROWS) throw new Error('范围已超过单次采集上限，历史日报保持不变')
  }

  async function readLeaf(leaf: IpScanSegment): Promise<void> {
    const ownIds = new Set<string>()
    let { total } = leaf
    sink.reset(leaf.key)
    for (let page = 1; (page - 1) * pageSize < total; page++) {
      if (failures.length) throw failures[0]
      if (page > MAX_SEGMENT_PAGES) throw new Error('分段数据增长超过接口分页上限，请重新同步；历史日报保持不变')
      const { records, total: current } = await readWholePage(page, leaf)
      total = current
      for (const { id } of records) {
        ownIds.add(id)
        ids.add(id)
      }
      assertWithinLimit(ids.size)
      sink.accept(records, leaf.key)
      fetched += records.length
      report()
    }
    // A work that left the list while it was read has moved others over a page's edge, unseen.
    const { total: atEnd } = await readPage(1, leaf)
    if (ownIds.size > atEnd) throw new Error('采集期间列表出现移除或顺序变动，请重试；历史日报保持不变')
  }

  async function readLeaves(): Promise<void> {
    for (let leaf = leaves.shift(); leaf && !failures.length; leaf = leaves.shift())
      await readLeaf(leaf).catch((error: unknown) => failures.push(error))
  }

  assertWithinLimit(expected)
  report()
  await Promise.all(Array.from({ length: LEAF_CONCURRENCY }, readLeaves))
  if (failures.length) throw failures[0]
  report()
  return ids.size
}
