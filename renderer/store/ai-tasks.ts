import { platformApi } from '@renderer/platform/api'
import { whenAuthorIsThere } from '@renderer/platform/presence'
import { SLOW_MODEL_ADVICE } from '@shared/ai/remedy'
import { deferred, startLimit, type TimeLimit } from '@shared/async/waits'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import { errorMessage, uniqueId } from '@shared/values'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { payerChanges } from './account-resets'
import { sharedCloudSession } from './cloud-session'
import type { StoreCore } from './core'

const DEFAULT_TIMEOUT_MS = 180_000
/** Whatever it still sends by then, a model that has got so far is lost in its thoughts. */
const LONGEST_MS = 3_600_000
const RETENTION_MS = 30_000

export type AiTaskStage = 'running' | 'done' | 'error' | 'canceled'

interface AiTaskProgress {
  completed: number
  total: number
}

export interface AiTaskInput {
  /** One run of a key at a time. The keys of a family share a prefix that ends in a colon. */
  key: string
  kind: string
  label: string
  description?: string
  /** Whom or what it is for, where the label does not say so: of forty voices, one fails. */
  subject?: string
  panel?: string
  /** By default the open project. */
  projectId?: string
  /** By default the setting; 0 is no limit. */
  timeoutMs?: number
  /** For work that takes longer than the usual limit. An author who grants his model more time means this, too. */
  leastTimeoutMs?: number
  expiresAt?: number
  progress?: AiTaskProgress
  /** Nothing is ordered after what is under way. */
  isOneOrder?: boolean
  /** The page orders one item after the other. Once it has gone, nobody orders the rest. */
  isBatch?: boolean
  /** Stops the work. Without it the task cannot be canceled. It hears why, if the author has not asked for it. */
  onCancel?: (reason?: string) => unknown
}

export interface AiTaskRun extends AiTaskInput {
  projectId: string
  startedAt: number
  stage: AiTaskStage
  finishedAt?: number
  error?: string
  cancelRequested?: boolean
}

export type AiTasks = ReturnType<typeof createAiTasks>

const seconds = (ms: number) => Math.round(ms / 1000)
/** Each label once: a batch has many tasks of one. */
export const namesOfTasks = (tasks: Pick<AiTaskInput, 'label'>[]) =>
  [...new Set(tasks.map(({ label }) => `“${label}”`))].join('、')
const wholeCount = (value: number) => Math.max(0, Math.trunc(value) || 0)

async function callCancelHandler({ onCancel }: AiTaskInput, failureLabel: string, reason?: string): Promise<void> {
  try {
    await onCancel?.(reason)
  } catch (error) {
    console.error(`[aiTasks] ${failureLabel}`, error)
  }
}

/** The records, each with at most one timer: its expiry while it runs, its removal afterwards. */
function createRegister() {
  const runs = shallowRef<ReadonlyMap<string, AiTaskRun>>(new Map())
  const timers = new Map<string, TimeLimit>()

  function disarm(key: string): void {
    timers.get(key)?.end()
    timers.delete(key)
  }

  function arm(key: string, ms: number, action: () => void): void {
    disarm(key)
    timers.set(key, startLimit(ms, action))
  }

  function put(run: AiTaskRun): void {
    runs.value = new Map(runs.value).set(run.key, run)
  }

  function remove(key: string): void {
    disarm(key)
    runs.value = new Map([...runs.value].filter(([held]) => held !== key))
  }

  function clear(): void {
    for (const key of [...timers.keys()]) disarm(key)
    runs.value = new Map()
  }

  function running(key: string): AiTaskRun | undefined {
    const run = runs.value.get(key)
    return run?.stage === 'running' ? run : undefined
  }

  return { runs, arm, disarm, put, remove, clear, running }
}

/** The AI work that the interface is doing or has just done. It lives in memory only. */
export function createAiTasks({ state, resets, notices }: StoreCore) {
  const register = createRegister()
  onScopeDispose(register.clear)

  const all = computed(() => [...register.runs.value.values()].sort((a, b) => b.startedAt - a.startedAt))
  const runningAiTasks = computed(() => all.value.filter(({ stage }) => stage === 'running'))

  /** Work of several steps would take its next one for the account or team that comes after. */
  function endForPayer(runs: AiTaskRun[]): void {
    for (const run of runs) void callCancelHandler(run, 'cancel handler failed:', PAYER_CHANGED)
    // Whoever has signed out was asked, and the next author is not told of it.
    if (runs.length > 0 && sharedCloudSession.value) notices.call(`${namesOfTasks(runs)}：${PAYER_CHANGED}`)
  }

  resets.add(() => {
    const running = runningAiTasks.value
    register.clear()
    endForPayer(running)
  })

  function begin(input: AiTaskInput) {
    const configuredMs = state.appSettings.value.aiTimeoutSeconds * 1000
    const usualMs = configuredMs > 0 ? configuredMs : DEFAULT_TIMEOUT_MS
    const timeoutMs = input.timeoutMs ?? Math.max(usualMs, input.leastTimeoutMs ?? 0)
    const startedAt = Date.now()
    const expiresAt = input.expiresAt ?? (timeoutMs > 0 ? startedAt + timeoutMs : undefined)
    const projectId = input.projectId || state.selectedProjectId.value
    register.disarm(input.key)
    register.put({ ...input, projectId, startedAt, expiresAt, stage: 'running' })
    return { timeoutMs, startedAt, expiresAt }
  }

  function finalizeAiTask(key: string, stage: Exclude<AiTaskStage, 'running'>, error?: string): void {
    const run = register.runs.value.get(key)
    if (!run) return
    register.disarm(key)
    const ended: AiTaskRun = { ...run, stage: run.cancelRequested ? 'canceled' : stage, finishedAt: Date.now(), error }
    register.put(ended)
    const removeSoon = () => {
      if (register.runs.value.get(key) === ended) register.arm(key, RETENTION_MS, () => register.remove(key))
    }
    // Long work fails while its author is away, and nothing else tells of it afterwards.
    if (ended.stage === 'error') whenAuthorIsThere(removeSoon)
    else removeSoon()
  }

  /** Apply the result after this has answered, not inside `work`: work that timed out goes on running. */
  async function runTrackedAiTask<Result>(
    input: AiTaskInput,
    work: (run: { clientTaskId: string; noteSign(): void }) => Promise<Result>,
  ): Promise<Result> {
    if (register.running(input.key)) throw new Error(`AI 任务「${input.label}」正在进行中，请稍候。`)
    const clientTaskId = uniqueId('task')
    const { timeoutMs } = begin(input)
    const givenUp = deferred<never>()

    function giveUp(): void {
      // First: work that is canceled fails too, and with less to say.
      givenUp.reject(new Error(`AI 任务超时（${seconds(timeoutMs)}s），已自动取消。${SLOW_MODEL_ADVICE}`))
      void callCancelHandler(input, 'timeout cancel handler failed:')
      platformApi.cancelAiTask(clientTaskId).catch(() => undefined)
    }
    // A model that answers is paid for, however long it thinks.
    const silence = timeoutMs > 0 ? startLimit(timeoutMs, giveUp) : undefined
    const whole = timeoutMs > 0 ? startLimit(Math.max(timeoutMs, LONGEST_MS), giveUp) : undefined

    try {
      const outcome = work({ clientTaskId, noteSign: () => silence?.restart() })
      const result = await Promise.race([outcome, givenUp.promise])
      finalizeAiTask(input.key, 'done')
      return result
    } catch (error) {
      finalizeAiTask(input.key, 'error', errorMessage(error))
      throw error
    } finally {
      silence?.end()
      whole?.end()
    }
  }

  /** For work that the caller drives and ends itself. Its expiry ends only the record. */
  function registerManualTask(input: AiTaskInput): void {
    const { startedAt, expiresAt } = begin(input)
    if (expiresAt === undefined) return
    const ms = Math.max(0, expiresAt - startedAt)
    register.arm(input.key, ms, () =>
      finalizeAiTask(input.key, 'error', `AI 任务超时（${seconds(ms)}s），进度提示已结束。`),
    )
  }

  /** The task runs on until its owner ends it. */
  function cancelAiTask(key: string): void {
    const run = register.running(key)
    if (!run?.onCancel || run.cancelRequested) return
    register.put({ ...run, cancelRequested: true })
    void callCancelHandler(run, 'cancel handler failed:')
  }

  onScopeDispose(
    payerChanges.add(() => {
      const ending = runningAiTasks.value.filter((run) => !run.isOneOrder && run.onCancel && !run.cancelRequested)
      for (const run of ending) register.put({ ...run, cancelRequested: true })
      endForPayer(ending)
    }),
  )

  function dismissAiTask(key: string): void {
    if (!register.running(key)) register.remove(key)
  }

  function updateAiTaskProgress(key: string, progress: AiTaskProgress): void {
    const run = register.running(key)
    const total = wholeCount(progress.total)
    if (run) register.put({ ...run, progress: { completed: Math.min(total, wholeCount(progress.completed)), total } })
  }

  function updateAiTaskDescription(key: string, text: string): void {
    const run = register.running(key)
    const description = text.trim()
    if (run && description && description !== run.description) register.put({ ...run, description })
  }

  return {
    /** The newest first, as are the recent ones. */
    runningAiTasks,
    recentAiTasks: computed(() => all.value.filter(({ stage }) => stage !== 'running')),
    isAiTaskRunning: (key: string) => register.running(key) !== undefined,
    isAiTaskRunningWithPrefix: (prefix: string) => runningAiTasks.value.some(({ key }) => key.startsWith(prefix)),
    runTrackedAiTask,
    registerManualTask,
    finalizeAiTask,
    finalizeManualTask: finalizeAiTask,
    cancelAiTask,
    dismissAiTask,
    updateAiTaskProgress,
    updateAiTaskDescription,
  }
}
