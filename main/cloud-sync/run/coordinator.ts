import { clamp, trimmedText } from '@shared/values'

/** Stands for one run over all projects. */
const ALL_PROJECTS = '__all__'

export interface SyncRequest {
  /** Absent for all projects. */
  projectId?: string
  reason?: string
  /** Without the wait for further requests. */
  immediate?: boolean
}

export interface CoordinatorOptions {
  run(request: { reason: string; projectId?: string }): Promise<unknown>
  /** Quiet time after the latest request. */
  debounceMs?: number
  /** The longest time by which further requests can put off a run. */
  maxWaitMs?: number
  concurrency?: number
}

/** All that is asked for one project, or for all of them: it waits for its timer, then for a free slot, then runs. */
interface Item {
  key: string
  projectId?: string
  reason: string
  firstScheduledAt: number
  timer?: NodeJS.Timeout
  /** Asked for again during its run. */
  rerun: boolean
}

export type WorkspaceCloudSyncCoordinator = ReturnType<typeof createWorkspaceCloudSyncCoordinator>

/** Decides when the cloud is synchronized. What a run does, and whether it is repeated after a failure, is its own business. */
export function createWorkspaceCloudSyncCoordinator(options: CoordinatorOptions) {
  const debounceMs = Math.max(0, options.debounceMs ?? 2000)
  const maxWaitMs = Math.max(debounceMs, options.maxWaitMs ?? 10_000)
  const concurrency = clamp(options.concurrency ?? 2, 1, 4)

  const pending = new Map<string, Item>()
  const ready: Item[] = []
  const inFlight = new Set<string>()
  const waiters = new Set<() => void>()
  let stopped = false

  const keyOf = (projectId?: string) => trimmedText(projectId) || ALL_PROJECTS
  const tellWaiters = () => {
    for (const check of [...waiters]) check()
  }

  const isKeyIdle = (key: string) => !pending.has(key) && !inFlight.has(key)
  /** A run over all projects works on each of them too. */
  const isIdle = (projectId?: string) => isKeyIdle(keyOf(projectId)) && isKeyIdle(ALL_PROJECTS)

  function arm(item: Item, delayMs: number): void {
    clearTimeout(item.timer)
    item.timer = setTimeout(() => {
      item.timer = undefined
      if (inFlight.has(item.key)) item.rerun = true
      else if (!ready.includes(item)) ready.push(item)
      drain()
    }, delayMs)
  }

  /** Runs of single projects overtake the one over all. */
  function drain(): void {
    while (!stopped && inFlight.size < concurrency && ready.length > 0) {
      const [item] = ready.splice(
        Math.max(
          0,
          ready.findIndex(({ key }) => key !== ALL_PROJECTS),
        ),
        1,
      )
      void run(item!)
    }
  }

  async function run(item: Item): Promise<void> {
    inFlight.add(item.key)
    try {
      await options.run({ reason: item.reason, projectId: item.projectId })
    } catch {}
    inFlight.delete(item.key)
    if (stopped) return tellWaiters()
    if (item.rerun) {
      item.rerun = false
      item.firstScheduledAt = Date.now()
      arm(item, 0)
    } else if (!item.timer) {
      pending.delete(item.key)
    }
    tellWaiters()
    drain()
  }

  function schedule(request: SyncRequest): void {
    if (stopped) return
    const key = keyOf(request.projectId)
    const now = Date.now()
    const item = pending.get(key) ?? {
      key,
      ...(key !== ALL_PROJECTS && { projectId: key }),
      reason: '',
      firstScheduledAt: now,
      rerun: false,
    }
    pending.set(key, item)
    item.reason = trimmedText(request.reason) || 'scheduled'
    if (inFlight.has(key)) item.rerun = true
    else
      arm(
        item,
        request.immediate === true ? 0 : Math.min(debounceMs, Math.max(0, item.firstScheduledAt + maxWaitMs - now)),
      )
  }

  return {
    schedule,
    isIdle,

    /** Asks for a fresh run and waits until nothing is left to do. False when that takes longer than `timeoutMs`. */
    flush(projectId?: string, timeoutMs = 4000): Promise<boolean> {
      schedule({ reason: 'flush', projectId, immediate: true })
      return new Promise((resolve) => {
        const settle = (isDone: boolean) => {
          clearTimeout(timer)
          waiters.delete(check)
          resolve(isDone)
        }
        const check = () => {
          if (isIdle(projectId)) settle(true)
        }
        const timer = setTimeout(() => settle(false), Math.max(0, timeoutMs))
        waiters.add(check)
        check()
      })
    },

    /** Runs under way go on to their end; no other begins. */
    stop(): void {
      stopped = true
      for (const { timer } of pending.values()) clearTimeout(timer)
      pending.clear()
      ready.length = 0
      tellWaiters()
    },
  }
}
