import type { WithDb } from '@main/support/sqlite'
import { isStoppedByAuthor } from '@main/support/stop-reasons'
import type { MarketPipelineProgress, MarketPlatform } from '@shared/market/types'
import { errorMessage } from '@shared/values'
import type { MarketSiteFetcher } from './fetcher'
import { createMarketScanRun, finishMarketScanRun, INTERRUPTED, type MarketScanRun } from './store'

export type Step = Omit<MarketPipelineProgress, 'runId' | 'projectId' | 'platform'>

interface MarketRunPorts {
  withDb: WithDb
  fetcherOf(platform: MarketPlatform, signal: AbortSignal): MarketSiteFetcher
  emit(progress: MarketPipelineProgress): void
}

/** A run while it is under way. */
export interface OpenRun {
  runId: number
  projectId: string
  fetcher: MarketSiteFetcher
  signal: AbortSignal
  withDb: WithDb
  report(step: Step): void
}

interface RunPlan extends MarketScanRun {
  /** The text of a failure that has none. */
  failure: string
  /** The book that a failure names. */
  subject?: Pick<Step, 'novelId' | 'title'>
}

export type MarketRuns = ReturnType<typeof createMarketRuns>

/** Keeps the row of every run, tells the windows of it, and ends it with its project or with the studio. */
export function createMarketRuns({ withDb, fetcherOf, emit }: MarketRunPorts) {
  const underWay = new Set<{ projectId: string; stop: AbortController; ended: Promise<unknown> }>()
  const beingDeleted = new Set<string>()

  async function perform<T>(plan: RunPlan, signal: AbortSignal, work: Work<T>) {
    const { failure, subject, ...run } = plan
    const { projectId, platform } = run
    const runId = await withDb((db) => createMarketScanRun(db, run))
    const report = (step: Step) => emit({ runId, projectId, platform, ...step })
    try {
      const fetcher = fetcherOf(platform, signal)
      const { found, ending } = await work({ runId, projectId, fetcher, signal, withDb, report })
      await withDb((db) => finishMarketScanRun(db, runId))
      report({ phase: 'done', status: 'success', current: 1, total: 1, ...ending })
      return { runId, found }
    } catch (error) {
      const reason = errorMessage(error, failure)
      await withDb((db) => finishMarketScanRun(db, runId, reason))
      report({ phase: 'done', status: 'error', message: reason, current: 0, total: 1, ...subject, error: reason })
      throw new Error(reason, { cause: error })
    }
  }

  async function stop(reason: string, projectId?: string): Promise<void> {
    const affected = [...underWay].filter((run) => projectId === undefined || run.projectId === projectId)
    for (const run of affected) run.stop.abort(new Error(reason))
    await Promise.allSettled(affected.map(({ ended }) => ended))
  }

  return {
    /** `signal` aborts when the author stops the run, or at a quit. */
    async run<T>(plan: RunPlan, work: Work<T>, signal?: AbortSignal): Promise<{ runId: number; found: T }> {
      const { projectId } = plan
      if (beingDeleted.has(projectId)) throw new Error('项目正在删除，无法扫榜')
      const stop = new AbortController()
      const end = () => stop.abort(isStoppedByAuthor(signal) ? signal?.reason : new Error(INTERRUPTED))
      signal?.addEventListener('abort', end, { once: true })
      if (signal?.aborted) end()
      const ended = perform(plan, stop.signal, work)
      const entry = { projectId, stop, ended }
      underWay.add(entry)
      return ended.finally(() => underWay.delete(entry))
    },
    /** Ends the runs, and resolves when they have written how they ended. */
    stop,
    lockForDeletion<T>(projectId: string, deletion: () => Promise<T>): Promise<T> {
      beingDeleted.add(projectId)
      return deletion().finally(() => beingDeleted.delete(projectId))
    },
  }
}

/** Answers what it found, and the last step as the author sees it. */
type Work<T> = (run: OpenRun) => Promise<{ found: T; ending: Partial<Step> & Pick<Step, 'message'> }>
