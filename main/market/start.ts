import { AiTaskError } from '@main/ai/runner/task-run'
import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import { runWithSqliteBusyRetry } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiResultOf } from '@shared/ai/tasks/table'
import type { AiSettingsInput, AiTaskResult } from '@shared/ai/types'
import { asRecord } from '@shared/values'
import type { AskAi, MarketTask } from './analysis'
import { createFanqieFetcher } from './fanqie'
import { getMarketNovelDetail, listMarketNovels } from './library'
import { createMarketPipeline } from './pipeline'
import { createQidianFetcher } from './qidian'
import { createMarketRuns, type WithDb } from './runs'
import { createMarketSites, readMarketOrigins } from './sites'
import { markInterruptedMarketWork } from './store'
import { createPageTransports, type TransportOptions } from './transports'

interface MarketOptions {
  channels: HostChannels
  env: NodeJS.ProcessEnv
  desktop: Pick<TransportOptions, 'renderHtml'>
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'steps'>
  ai: Pick<AiService, 'runAiTask' | 'recordRun'>
}

/** The kind's handler has read the model's reply into this shape. */
const resultOf = <Kind extends MarketTask>(result: AiTaskResult) => result as AiResultOf<Kind>

export function createAskWith(ai: MarketOptions['ai']) {
  /** Whatever a task cost goes into the project's call log. */
  return (settings: AiSettingsInput, signal: AbortSignal): AskAi =>
    async <Kind extends MarketTask>(task: Kind, context: object) => {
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
}
