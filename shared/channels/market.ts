import type { AiSettingsInput } from '../ai/types'
import type { MarketNovelDetail, MarketNovelRecord, MarketPipelineProgress } from '../market/types'
import { hostEvent, request } from './define'

const FAILED = '市场扫榜操作失败'

export interface MarketListRequest {
  projectId: string
  /** One of the two sites; anything else means both. */
  platform?: string
  keyword?: string
  /** "rank", "scan_count", else the latest change first. */
  sortBy?: string
}

interface MarketAnalysisRequest {
  chapterLimit?: number
  settings?: AiSettingsInput
  /** By which `cancelAiTask` ends it. What was read so far stays, and the next analysis goes on from it. */
  clientTaskId?: string
}

/** Scans and analyses are answered when they have ended; until then `onMarketPipelineProgress` tells of them. */
export const marketRequests = {
  scanMarketRank: request<
    { projectId: string; rankUrl: string; platform?: string; chapterLimit?: number; bookLimit?: number },
    { result: { runId: number; novels: MarketNovelRecord[] } }
  >('plotvane:market-scan-rank', FAILED),
  analyzeMarketNovel: request<
    MarketAnalysisRequest & { projectId: string; novelUrl: string; platform?: string },
    { result: { runId: number; novel: MarketNovelDetail } }
  >('plotvane:market-analyze-novel', FAILED),
  /** Downloads only the chapters that are missing. */
  retryMarketAnalysis: request<MarketAnalysisRequest & { novelId: number }, { result: MarketNovelDetail }>(
    'plotvane:market-retry-analysis',
    FAILED,
  ),
  listMarketNovels: request<MarketListRequest, { result: MarketNovelRecord[] }>('plotvane:market-list-novels', FAILED),
  getMarketNovelDetail: request<{ novelId: number }, { result: MarketNovelDetail }>(
    'plotvane:market-novel-detail',
    FAILED,
  ),
}

export const marketEvents = {
  onMarketPipelineProgress: hostEvent<MarketPipelineProgress>('plotvane:market-pipeline-progress'),
}
