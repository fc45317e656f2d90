import type { AiService } from '@main/ai/service'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { HostChannels } from '@main/channels/types'
import type { WorkspaceStore } from '@main/workspace/store'
import { asText } from '@shared/values'
import type { MarketOptions, MarketService } from './service'

interface Options extends MarketOptions {
  channels: HostChannels
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'steps'>
  ai: MarketOptions['ai'] & Pick<AiService, 'withCancellableAiTask'>
}

/** Scans the rank lists of two novel sites, and takes the openings of their books apart. */
export function startMarket(options: Options): LifecycleSteps {
  const { channels, workspace, ai } = options
  let started: Promise<MarketService> | undefined

  function service(): Promise<MarketService> {
    started ??= import('./service')
      .then(({ createMarketService }) => createMarketService(options))
      .catch((error) => {
        started = undefined
        throw error
      })
    return started
  }

  channels.handle('scanMarketRank', async (request) => {
    const market = await service()
    return { success: true, result: await market.runMarketRankScan(request ?? {}) }
  })
  channels.handle('analyzeMarketNovel', (request) =>
    ai.withCancellableAiTask(asText(request?.clientTaskId), async (signal) => {
      const market = await service()
      return { success: true as const, result: await market.runMarketSingleNovelAnalysis(request ?? {}, signal) }
    }),
  )
  channels.handle('retryMarketAnalysis', (request) =>
    ai.withCancellableAiTask(asText(request?.clientTaskId), async (signal) => {
      const market = await service()
      return { success: true as const, result: await market.retryMarketNovelAnalysis(request ?? {}, signal) }
    }),
  )
  channels.handle('listMarketNovels', async (request) => {
    const market = await service()
    return { success: true, result: await market.list(request ?? {}) }
  })
  channels.handle('getMarketNovelDetail', async (request) => {
    const market = await service()
    return { success: true, result: await market.detail(request?.novelId) }
  })

  workspace.steps.add('market', {
    lockForDeletion: async (projectId, deletion) =>
      started ? (await started).lockForDeletion(projectId, deletion) : deletion(),
    closeForDeletion: async ({ projectId }) => (await started)?.stop('项目正在删除', projectId),
  })
  return { finish: async () => (await started)?.stopForQuit() }
}
