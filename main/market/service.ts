import type { Desktop } from '@desktop/types'
import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import { withDbOf } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import type { MarketPlatform } from '@shared/market/types'
import { createAskWith } from './ask'
import { createFanqieFetcher } from './fanqie'
import { getMarketNovelDetail, listMarketNovels } from './library'
import { createMarketPipeline } from './pipeline'
import { createQidianFetcher } from './qidian'
import { createMarketRuns } from './runs'
import { createMarketSites, readMarketOrigins } from './sites'
import { INTERRUPTED, markInterruptedMarketWork } from './store'
import { createPageTransports } from './transports'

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
