import { join } from 'node:path'
import type { Host } from '@main/app/host'
import { asRecord, asText } from '@shared/values'
import { createTrendsReader } from './fetch'
import { trendsSourceFrom } from './source'

interface TrendsDeps extends Pick<Host, 'channels' | 'dataDir' | 'env'> {
  /** The address of the cloud that the studio started for itself. */
  ownCloudUrl?: string
}

export function registerTrendsChannel({ channels, dataDir, env, ownCloudUrl }: TrendsDeps): void {
  const fetchWithCache = createTrendsReader(trendsSourceFrom(env, ownCloudUrl), join(dataDir, 'fanqie-trends-cache'))
  channels.handle('fetchFanqieTrends', (request) => {
    const { path, force } = asRecord(request)
    return fetchWithCache({ filePath: asText(path), force: force === true })
  })
}
