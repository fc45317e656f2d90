import { type Envelope, request } from './define'

/** Where a file of the rank trend feed came from, and when. */
interface TrendsFileSource {
  fromCache: boolean
  /** In milliseconds since the epoch. */
  fetchedAt: number
  mirror: string
}

interface TrendsFile extends TrendsFileSource {
  /** The JSON as the feed has it. */
  data: unknown
}

/** A failure still names the source of the old copy, if there is one. */
export type TrendsFetchResult = Envelope<TrendsFile, TrendsFileSource>

export const trendsRequests = {
  /** Reads one file of the feed. `force` passes over a fresh copy in the cache. */
  fetchFanqieTrends: request<{ path: string; force?: boolean }, TrendsFile, TrendsFileSource>(
    'plotvane:fanqie-trends-fetch',
    '抓取失败',
  ),
}
