import { logError } from '@main/support/log-error'
import { withTimeLimit } from '@shared/async/waits'
import { errorMessage } from '@shared/values'

export const APP_QUIT_CLEANUP_TIMEOUT_MS = 12_000
const FORCED_STEP_TIMEOUT_MS = 5000

type Step = () => unknown

/** When a subject wants to be called; every step is optional. Only a failure of `flush` or `finish` stops anything; others are logged. */
export interface LifecycleSteps {
  /** Before the main window opens, one subject after the other. The user waits for this. */
  prepare?: Step
  /** Once the main window is open; nobody waits for it. */
  start?: Step
  /** Before a window closes: write what pages have left with the host. A failure is put to the user, who may stay. */
  flush?: Step
  /** At quit, all subjects at once: bring work to an end. A failure cancels the quit, so leave the subject usable. */
  finish?: Step
  /** When the quit has run out of time: end at once whatever `finish` is still waiting for. */
  abort?: Step
  /** After all have finished or been aborted, one after the other: write what is held in memory. */
  save?: Step
  /** The process is certain to end: release everything. The subject added last stops first. */
  stop?: Step
}

export interface Lifecycle {
  /** `name` is the tag of its log lines. */
  add(name: string, steps: LifecycleSteps): void
}

class QuitTimeoutError extends Error {
  constructor(timeoutMs: number) {
    super(`应用退出清理超过 ${timeoutMs}ms，已强制结束后台进程`)
  }
}

function withQuitTimeout<T>(work: Promise<T>, timeoutMs: number): Promise<T> {
  return withTimeLimit(work, timeoutMs, () => new QuitTimeoutError(timeoutMs))
}

export type LifecycleRunner = ReturnType<typeof createLifecycle>

export function createLifecycle() {
  const subjects: { name: string; steps: LifecycleSteps }[] = []
  type Subject = (typeof subjects)[number]

  async function run({ name, steps }: Subject, step: keyof LifecycleSteps, limitMs?: number) {
    const work = Promise.resolve().then(steps[step])
    await (limitMs ? withQuitTimeout(work, limitMs) : work).catch((error) =>
      logError(`[${name}] ${step} failed:`, error),
    )
  }

  async function finishAndSave(isOverdue: () => boolean) {
    await Promise.all(subjects.map(async ({ steps }) => steps.finish?.()))
    for (const subject of subjects) if (!isOverdue()) await run(subject, 'save')
  }

  async function abortAndSave() {
    await Promise.all(subjects.map((subject) => run(subject, 'abort', FORCED_STEP_TIMEOUT_MS)))
    for (const subject of subjects) await run(subject, 'save', APP_QUIT_CLEANUP_TIMEOUT_MS)
  }

  return {
    add: (name: string, steps: LifecycleSteps) => void subjects.push({ name, steps }),
    async prepare() {
      for (const subject of subjects) await run(subject, 'prepare')
    },
    start() {
      for (const subject of subjects) void run(subject, 'start')
    },
    /** Every subject is asked, so that the user hears of all that would be lost. */
    async flush() {
      const problems: string[] = []
      for (const { steps } of subjects) {
        const work = Promise.resolve().then(steps.flush)
        await work.catch((error) => problems.push(errorMessage(error, '保存失败')))
      }
      if (problems.length > 0) throw new Error(problems.join(''))
    },
    /** Rejects when a subject could not finish in order; one that hangs is aborted instead. */
    async cleanUp(): Promise<'finished' | 'timed-out'> {
      let overdue = false
      try {
        await withQuitTimeout(
          finishAndSave(() => overdue),
          APP_QUIT_CLEANUP_TIMEOUT_MS,
        )
        return 'finished'
      } catch (error) {
        if (!(error instanceof QuitTimeoutError)) throw error
        overdue = true
        logError('[app] quit cleanup timed out; forcing canvas and sidecar shutdown:', error)
        await abortAndSave()
        return 'timed-out'
      }
    },
    abortAndSave,
    async stop() {
      for (const subject of subjects.toReversed()) await run(subject, 'stop', FORCED_STEP_TIMEOUT_MS)
    },
  }
}
