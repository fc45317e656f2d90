import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { abortable, deferred } from '@shared/async/waits'
import { asRecord, asText, finiteNumber, isOneOf, parseJson } from '@shared/values'
import { discardBody } from '../answers'
import { readServerEvents, type ServerEvent } from './event-stream'
import {
  backOffMs,
  type DesktopTaskHint,
  type DesktopTaskKey,
  type DesktopTaskSnapshot,
  isTaskStatus,
  TASK_KINDS,
} from './status'

const BATCH_SIZE = 100
const STREAM_SILENCE_MS = 45_000
const SWEEP_INTERVAL_MS = 60_000
const UNUSED_ENTRY_MS = 120_000
const RECONNECT_JITTER_MS = 500

export interface ObserverIntervals {
  /** How long a snapshot is trusted while the event stream lives. */
  healthyMs?: number
  /** How long it is trusted without the stream. */
  fallbackMs?: number
}

export interface TaskObserverOptions extends ObserverIntervals {
  connect(signal: AbortSignal): Promise<Response>
  read(keys: DesktopTaskKey[]): Promise<DesktopTaskSnapshot[]>
  onHint?(hint: DesktopTaskHint): void
  onAccountHint?(): void
  now?(): number
}

interface Entry {
  key: DesktopTaskKey
  snapshot?: DesktopTaskSnapshot
  /** Zero forces a read. */
  checkedAt: number
  touchedAt: number
  /** Raised by every hint, so that a read which was under way meanwhile is not trusted. */
  revision: number
  waiters: Set<() => void>
}

const nameOf = ({ kind, id }: { kind?: unknown; id?: unknown }) => `${kind}:${id}`

function wake({ waiters }: Entry): void {
  for (const waiter of waiters) waiter()
}

/** Watches the cloud tasks of one account: events say when to look, and batched reads say what happened. */
export class DesktopTaskObserver {
  private readonly entries = new Map<string, Entry>()
  private readonly dirty = new Set<string>()
  private refreshing?: Promise<void>
  private streamController?: AbortController
  private sweepTimer?: NodeJS.Timeout
  private stopped = false
  private connected = false
  private lastByteAt = 0
  private failures = 0
  private retryAt = 0

  constructor(private readonly options: TaskObserverOptions) {}

  private now(): number {
    // A clock that is set back would end all reading until it has caught up.
    return this.options.now?.() ?? performance.now()
  }

  interval(): number {
    const { healthyMs = 30_000, fallbackMs = 5000 } = this.options
    return this.connected && this.now() - this.lastByteAt < STREAM_SILENCE_MS ? healthyMs : fallbackMs
  }

  start(): void {
    if (this.stopped || this.streamController) return
    this.streamController = new AbortController()
    void this.runStream(this.streamController.signal)
    this.sweepTimer = setInterval(() => this.sweep(), SWEEP_INTERVAL_MS).unref()
  }

  stop(): void {
    this.stopped = true
    this.connected = false
    this.streamController?.abort()
    clearInterval(this.sweepTimer)
    this.entries.forEach(wake)
    this.entries.clear()
  }

  /** The task's snapshot. It may be older than one interval while status reads are backing off. */
  async read(key: DesktopTaskKey, signal?: AbortSignal): Promise<DesktopTaskSnapshot> {
    this.assertUsable(signal)
    this.start()
    const entry = this.entry(key)
    if (!entry.snapshot || !entry.checkedAt || this.now() - entry.checkedAt >= this.interval()) {
      this.dirty.add(nameOf(key))
      await abortable(this.flush(), signal)
    }
    this.assertUsable(signal)
    if (!entry.snapshot) throw new Error('Task status temporarily unavailable; retain original task')
    return entry.snapshot
  }

  /** Returns when it is worth reading again: the snapshot was replaced, the stream broke, or an interval passed. */
  async wait(key: DesktopTaskKey, previous: DesktopTaskSnapshot, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted()
    if (this.stopped) return
    const entry = this.entry(key)
    if (entry.snapshot !== previous) return
    const { promise, resolve } = deferred()
    const timer = setTimeout(() => {
      // A timer may fire a moment before the clock agrees, which would cost a whole further interval.
      entry.checkedAt = 0
      resolve()
    }, this.interval())
    entry.waiters.add(resolve)
    try {
      await abortable(promise, signal)
    } finally {
      clearTimeout(timer)
      entry.waiters.delete(resolve)
    }
  }

  /** Without a task, everything unfinished is read again. */
  hint(task?: DesktopTaskHint): void {
    if (this.stopped) return
    for (const [name, entry] of this.entries) {
      const isMeant = task ? name === nameOf(task) : !entry.snapshot || isTaskStatus(entry.snapshot.status, 'running')
      if (!isMeant) continue
      entry.revision++
      this.invalidate(entry)
    }
    if (task) this.options.onHint?.(task)
    if (this.dirty.size) this.flush().catch(() => {})
  }

  private assertUsable(signal?: AbortSignal): void {
    signal?.throwIfAborted()
    if (this.stopped) throw new Error('Task observation session changed')
  }

  private entry({ id, kind }: DesktopTaskKey): Entry {
    const key = { id, kind }
    const entry = this.entries.get(nameOf(key)) ?? { key, checkedAt: 0, touchedAt: 0, revision: 0, waiters: new Set() }
    entry.touchedAt = this.now()
    this.entries.set(nameOf(key), entry)
    return entry
  }

  private invalidate(entry: Entry): void {
    entry.checkedAt = 0
    this.dirty.add(nameOf(entry.key))
  }

  private sweep(): void {
    for (const [name, { waiters, touchedAt }] of this.entries) {
      if (!waiters.size && this.now() - touchedAt > UNUSED_ENTRY_MS) this.entries.delete(name)
    }
  }

  private async flush(): Promise<void> {
    if (this.refreshing) {
      await this.refreshing
      if (this.dirty.size && !this.stopped) await this.flush()
    } else if (this.now() >= this.retryAt) {
      this.refreshing = this.readDirtyTasks()
      await this.refreshing
    }
  }

  private async readDirtyTasks(): Promise<void> {
    try {
      // Callers of the same moment join in.
      await nextTurn()
      while (this.dirty.size && !this.stopped) await this.readBatch([...this.dirty].slice(0, BATCH_SIZE))
    } catch (error) {
      const askedPause = finiteNumber(asRecord(error).retryAfterMs) ?? 0
      this.retryAt = this.now() + Math.max(askedPause, backOffMs(++this.failures))
      throw error
    } finally {
      this.refreshing = undefined
    }
  }

  private async readBatch(names: string[]): Promise<void> {
    for (const name of names) this.dirty.delete(name)
    const entries = names.flatMap((name) => this.entries.get(name) ?? [])
    if (!entries.length) return
    const revisions = entries.map(({ revision }) => revision)
    const rows = new Map((await this.options.read(entries.map(({ key }) => key))).map((row) => [nameOf(row), row]))
    for (const [index, entry] of entries.entries()) {
      const row = rows.get(nameOf(entry.key))
      if (!row) continue
      entry.snapshot = row
      entry.checkedAt = this.now()
      if (entry.revision !== revisions[index]) this.invalidate(entry)
      wake(entry)
    }
    this.failures = 0
    this.retryAt = 0
  }

  private async runStream(signal: AbortSignal): Promise<void> {
    let failures = 0
    while (!signal.aborted) {
      // A stream that fails is no error: the waiting callers poll until it is back.
      await this.listen(signal).catch(() => {})
      failures = this.connected ? 1 : failures + 1
      this.connected = false
      this.entries.forEach(wake)
      const pause = backOffMs(failures) + Math.random() * RECONNECT_JITTER_MS
      await sleep(pause, undefined, { signal, ref: false }).catch(() => {})
    }
  }

  private async listen(signal: AbortSignal): Promise<void> {
    const response = await this.options.connect(signal)
    if (!response.ok || !response.body || !response.headers.get('content-type')?.includes('text/event-stream')) {
      await discardBody(response)
      throw new Error(`Task notifications unavailable: ${response.status}`)
    }
    this.connected = true
    this.lastByteAt = this.now()
    for await (const event of readServerEvents(response.body, () => (this.lastByteAt = this.now()))) this.receive(event)
  }

  private receive({ name, data }: ServerEvent): void {
    if (name === 'ready') this.hint()
    if (name === 'ready' || name === 'balance') this.options.onAccountHint?.()
    if (name !== 'task') return
    const { taskId, kind, projectId } = asRecord(parseJson(data))
    if (typeof taskId === 'string' && isOneOf(kind, TASK_KINDS)) {
      this.hint({ id: taskId, kind, projectId: asText(projectId) })
    }
  }
}
