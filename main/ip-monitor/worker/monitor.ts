import { chinaDay } from '@shared/ip-monitor/calendar'
import { IP_SHARED_BASELINE } from '@shared/ip-monitor/feed'
import { grouped } from '@shared/ip-monitor/numbers'
import type { IpMonitorProgress, IpMonitorState } from '@shared/ip-monitor/report'
import {
  effectiveIpMonth,
  type IpMonitorSettings,
  type IpRange,
  ipRangeStart,
  ipScheduleDue,
  resolveIpScanMode,
} from '@shared/ip-monitor/settings'
import { asRecord, errorMessage } from '@shared/values'
import { syncIpCloud } from '../feed/sync'
import type {
  IpCollectResult,
  IpParentMessage,
  IpWorkerCommand,
  IpWorkerCommands,
  IpWorkerData,
  IpWorkerMessage,
} from '../messages'
import { SITE_NOT_CONFIGURED, SYNC_CANCELED } from '../site/failures'
import { scanIpRange } from '../site/scan'
import { NO_BASE_SNAPSHOT } from '../store/scans'
import type { IpMonitorStore } from '../store/store'
import { createPageRequests } from './pages'

const SYNC_LIMIT_MS = 15 * 60_000
const COLLECTION_LIMIT_MS = 120 * 60_000

type Trigger = 'manual' | 'auto'

type Handlers = {
  [Command in IpWorkerCommand]: (
    payload: IpWorkerCommands[Command][0],
  ) => IpWorkerCommands[Command][1] | Promise<IpWorkerCommands[Command][1]>
}

function rangeOf(settings: IpMonitorSettings): IpRange {
  const month = effectiveIpMonth(settings)
  return { month, fromMonth: ipRangeStart(settings, month) }
}

interface IpMonitorParts extends IpWorkerData {
  store: IpMonitorStore
  post(message: IpWorkerMessage): void
}

/** All that the worker does, one message at a time. A slow command does not hold back the others. */
export function createIpMonitor({ store, post, root, sources, collector }: IpMonitorParts) {
  const pages = createPageRequests(post)
  let progress: IpMonitorProgress = { running: false, message: '尚未同步', fetched: 0, total: 0 }
  let exporting = false
  /** Nothing needs to be loaded before the first answer. */
  let baselineReady = collector === true || store.hasReports()
  let baselineError = ''
  let firstLoad: Promise<unknown> | undefined
  let cloudSync: { stop: AbortController; done: Promise<boolean> } | undefined
  let collectionCanceled = false

  function emit(change: Partial<IpMonitorProgress>): void {
    progress = { ...progress, ...change }
    post({ type: 'progress', progress })
  }

  function assertIdle(): void {
    if (progress.running) throw new Error('已有同步正在进行')
    if (exporting) throw new Error('正在导出日报，请稍后同步')
  }

  async function synchronize(range: IpRange, trigger: Trigger, signal: AbortSignal): Promise<boolean> {
    emit({ running: true, fetched: 0, total: 0, message: '正在检查云端 IP 版本…' })
    try {
      const onProgress = (message: string, fetched: number, total: number) => emit({ message, fetched, total })
      const { updated, release } = await syncIpCloud({ store, root, sources, range, onProgress, signal, trigger })
      baselineReady = true
      baselineError = ''
      const outcome = updated ? '云端日报已更新' : '已是云端最新版本'
      emit({ message: `${outcome} · 数据时间 ${release.completed.slice(0, 10)} · ${grouped(release.total)} 条` })
      return updated
    } catch (error) {
      const message = signal.aborted ? '云端同步已取消或超时，本机日报保留' : errorMessage(error, '云端同步失败')
      baselineError = message
      emit({ message })
      store.fail(store.start(range, trigger), message)
      throw new Error(message, { cause: error })
    } finally {
      emit({ running: false })
    }
  }

  async function run(trigger: Trigger): Promise<boolean> {
    assertIdle()
    const range = rangeOf(store.settings())
    store.markCloudAttempt(range)
    const stop = new AbortController()
    const timer = setTimeout(() => stop.abort(), SYNC_LIMIT_MS)
    cloudSync = { stop, done: synchronize(range, trigger, stop.signal) }
    try {
      return await cloudSync.done
    } finally {
      clearTimeout(timer)
      cloudSync = undefined
    }
  }

  /** What the schedule asks for. */
  async function tick(): Promise<boolean> {
    assertIdle()
    const settings = store.settings()
    return ipScheduleDue(settings, store.cloudAttemptedToday(rangeOf(settings))) && run('auto')
  }

  /** Loads the first report, once in the worker's life; later answers do not wait for another attempt. */
  async function ensureBaseline(): Promise<void> {
    if (baselineReady) return
    firstLoad ??= cloudSync?.done ?? run('auto')
    await firstLoad
  }

  const afterFirstLoad = () => ensureBaseline().catch(() => {})

  function assertNotCanceled(): void {
    if (collectionCanceled) throw new Error(SYNC_CANCELED)
  }

  async function collect(requestedMode: unknown): Promise<IpCollectResult> {
    if (!collector) throw new Error('普通客户端只读取云端数据，不能执行源站采集')
    assertIdle()
    const { siteOrigin } = sources
    if (!siteOrigin) throw new Error(SITE_NOT_CONFIGURED)
    const day = chinaDay()
    const range = rangeOf(store.settings())
    const baseDay = store.previousSnapshotDay(day, range)
    const mode = resolveIpScanMode(requestedMode, store.lastFullScanDay(range), day, baseDay !== '')
    // The scan takes up to two hours.
    if (mode === 'incremental' && !baseDay) throw new Error(NO_BASE_SNAPSHOT)
    const isFull = mode === 'full'
    const scanMonth = isFull ? range.fromMonth : range.month

    const runId = store.start(range, 'manual')
    collectionCanceled = false
    const message = isFull ? '正在读取 IP 列表…' : `正在读取 ${range.month} 上架 IP（增量）…`
    emit({ running: true, fetched: 0, total: 0, message })
    const timer = setTimeout(() => {
      collectionCanceled = true
      pages.failAll('同步超过 120 分钟，历史数据保持不变')
    }, COLLECTION_LIMIT_MS)
    try {
      const scanned = await scanIpRange({
        siteOrigin,
        month: scanMonth,
        async fetchPage(url) {
          assertNotCanceled()
          return pages.read(url)
        },
        sink: {
          reset: (segment) => store.clearSegment(runId, segment),
          accept(records, segment) {
            assertNotCanceled()
            store.stage(runId, records, segment)
          },
        },
        onProgress: (fetched, total) =>
          emit({ fetched, total, message: `采集 ${scanMonth} 起 · ${grouped(fetched)} / ${grouped(total)}` }),
      })
      assertNotCanceled()
      const { total, carried } = store.publish(runId, scanned, { mode, scanMonth, day })
      emit({
        message: isFull
          ? `同步完成 · ${scanMonth} 起 ${grouped(scanned)} 条`
          : `同步完成 · 增量扫描 ${grouped(scanned)} 条，沿用 ${grouped(carried)} 条，共 ${grouped(total)} 条`,
      })
      return { mode, scanned, total }
    } catch (error) {
      const reason = errorMessage(error, '同步失败')
      emit({ message: reason })
      store.fail(runId, reason)
      throw error
    } finally {
      clearTimeout(timer)
      emit({ running: false })
    }
  }

  function state(): IpMonitorState {
    const settings = store.settings()
    const range = rangeOf(settings)
    const head = store.cloudHead(range)
    const { day, total } = head ?? store.latestSuccess() ?? IP_SHARED_BASELINE
    return {
      settings,
      runs: store.runs(),
      progress,
      baseline: { ready: store.hasReports(), day, total, error: baselineError },
      cloud: { version: head?.id ?? '', completed: head?.completed ?? '', checked: store.cloudLastChecked(range) },
    }
  }

  const handlers: Handlers = {
    async state() {
      await afterFirstLoad()
      return state()
    },
    async query(query) {
      await afterFirstLoad()
      return store.report(query)
    },
    settings(value) {
      if (progress.running || exporting) throw new Error('请等同步或导出结束后再保存规则')
      return store.saveSettings(value)
    },
    run: () => run('manual'),
    tick,
    collect: (payload) => collect(asRecord(payload).mode),
    cancel() {
      collectionCanceled = true
      cloudSync?.stop.abort()
      pages.failAll(SYNC_CANCELED)
      return true
    },
    async export({ query, format, path }) {
      await ensureBaseline()
      if (progress.running || exporting) throw new Error('请等同步或导出结束后再导出日报')
      exporting = true
      try {
        return await store.export(query, format, path)
      } finally {
        exporting = false
      }
    },
  }

  async function answer(command: string, payload: unknown): Promise<unknown> {
    if (!Object.hasOwn(handlers, command)) throw new Error('未知的监控操作')
    // The parent has checked nothing; each command takes its payload as it comes.
    return handlers[command as IpWorkerCommand](payload as never)
  }

  return {
    async handle(message: IpParentMessage): Promise<void> {
      if ('type' in message) return pages.settle(message)
      const { id, command, payload } = message
      try {
        post({ id, success: true, result: await answer(command, payload) })
      } catch (error) {
        post({ id, success: false, error: errorMessage(error, '监控后台操作失败') })
      }
    },
  }
}
