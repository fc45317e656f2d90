import type { Desktop } from '@desktop/types'
import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import { withDbOf } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import { createLinePause } from '@shared/ai/line-pause'
import type { AiResultOf } from '@shared/ai/tasks/table'
import type { AiSettingsInput, AiTaskResult } from '@shared/ai/types'
import type { MarketPlatform } from '@shared/market/types'
import type { AskAi, MarketTask } from './analysis'
import { createFanqieFetcher } from './fanqie'
import { getMarketNovelDetail, listMarketNovels } from './library'
import { createMarketPipeline } from './pipeline'
import { createQidianFetcher } from './qidian'
import { createMarketRuns } from './runs'
import { createMarketSites, readMarketOrigins } from './sites'
import { INTERRUPTED, markInterruptedMarketWork } from './store'
import { createPageTransports } from './transports'

/** The kind's handler has read the model's reply into this shape. */
const resultOf = <Kind extends MarketTask>(result: AiTaskResult) => result as AiResultOf<Kind>

/**
 * Whatever a task has cost goes into the project's call log. While the line is down, a task waits: a book that fails
 * loses the chapters that were paid for. `tell` hears of the wait.
 */
function createAskWith(ai: Pick<AiService, 'runAiTask' | 'recordRun'>) {
  return (settings: AiSettingsInput, signal: AbortSignal, tell: (isWaiting: boolean) => void): AskAi => {
    const line = createLinePause((notice) => tell(notice !== undefined))
    const repeating = { isStopped: () => signal.aborted }

    async function ask<Kind extends MarketTask>(task: Kind, context: object): Promise<AiResultOf<Kind>> {
      try {
        const request = { task, settings: { ...settings }, context: { ...context } }
        const { result, meta } = await ai.runAiTask(request, undefined, signal)
        ai.recordRun(meta)
        return resultOf<Kind>(result)
      } catch (error) {
        signal.throwIfAborted()
        if (error instanceof AiTaskError) ai.recordRun(error.aiRunMeta)
        throw error
      }
    }

    return (task, context) =>
      line
        .repeat(() => ask(task, context), repeating)
        .catch((error) => {
          signal.throwIfAborted()
          throw error
        })
  }
}

export interface MarketOptions {
  channels: Pick<HostChannels, 'broadcast'>
  desktop: Pick<Desktop, 'renderHtml'>
  env: NodeJS.ProcessEnv
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb'>
  ai: Pick<AiService, 'runAiTask' | 'recordRun'>
}

export type MarketService = Awaited<ReturnType<typeof createMarketService>>

const FETCHERS: Record<MarketPlatform, typeof createQidianFetcher> = {
  qidian: createQidianFetcher,
  fanqie: createFanqieFetcher,
}

/** To be made once per process: whatever still counts as running then was cut off by the end of the last one. */
export async function createMarketService({ channels, desktop, env, workspace, ai }: MarketOptions) {
  const sites = createMarketSites(readMarketOrigins(env))
  const withDb = withDbOf(workspace.ensureWorkspaceDb)
  await withDb(markInterruptedMarketWork)

  const runs = createMarketRuns({
    withDb,
    fetcherOf(platform, signal) {
      const transports = createPageTransports({ renderHtml: desktop.renderHtml, signal })
      return FETCHERS[platform](transports, sites)
    },
    emit: (progress) => channels.broadcast('onMarketPipelineProgress', progress),
  })

  return {
    ...createMarketPipeline({ sites, runs, withDb, askWith: createAskWith(ai) }),
    list: (request: Parameters<typeof listMarketNovels>[1]) => withDb((db) => listMarketNovels(db, request)),
    detail: (novelId: unknown) => withDb((db) => getMarketNovelDetail(db, novelId)),
    stop: runs.stop,
    stopForQuit: () => runs.stop(INTERRUPTED),
    lockForDeletion: runs.lockForDeletion,
  }
}
