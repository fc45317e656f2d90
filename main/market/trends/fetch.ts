import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { logWarning } from '@main/support/log-error'
import type { TrendsFetchResult } from '@shared/channels/trends'
import { leavesTrendsRepository } from '@shared/market/trends-path'
import { asRecord, asText, errorMessage, parseJson } from '@shared/values'
import { createMirrorReader, type MirrorReadOptions, type TrendsSource } from './mirrors'

interface TrendsCacheRecord {
  /** In milliseconds since the epoch. */
  fetchedAt: number
  /** The name of the mirror that served it. */
  mirror: string
  data: unknown
}

/** One file per file of the feed. Its name is a digest, since the paths come from outside. */
function createTrendsCache(cacheDir: string, { repo, branch }: { repo: string; branch: string }) {
  function fileOf(path: string): string {
    const digest = sha256Of([repo, branch, path].join('\n'))
    return join(cacheDir, `${digest}.json`)
  }

  return {
    async readCache(path: string): Promise<TrendsCacheRecord | undefined> {
      const text = await readFile(fileOf(path), 'utf8').catch(() => undefined)
      const { fetchedAt, mirror, data } = asRecord(parseJson(text))
      if (typeof fetchedAt !== 'number' || data === undefined || data === null) return undefined
      return { fetchedAt, mirror: asText(mirror), data }
    },
    writeCache: (path: string, record: TrendsCacheRecord) => writeFileAtomic(fileOf(path), JSON.stringify(record)),
  }
}

const TIME_TO_LIVE_MS = 6 * 3600_000

interface TrendsFetchOptions extends MirrorReadOptions {
  filePath: string
  ttlMs?: number
  /** Pass over a fresh copy. */
  force?: boolean
  /** Answer with an old copy when no mirror does. */
  allowStaleFallback?: boolean
}

const answerFrom = (record: TrendsCacheRecord): TrendsFetchResult => ({ success: true, fromCache: true, ...record })

/** Reads the files of the rank trend feed through its mirrors and a cache. */
export function createTrendsReader(source: TrendsSource, cacheDir: string) {
  const fetchJsonFromMirrors = createMirrorReader(source)
  const { readCache, writeCache } = createTrendsCache(cacheDir, source)

  return async function fetchWithCache(options: TrendsFetchOptions): Promise<TrendsFetchResult> {
    const { filePath, ttlMs = TIME_TO_LIVE_MS, force = false, allowStaleFallback = true } = options
    const path = filePath.replace(/^\/+/, '').trim()
    if (!path) return { success: false, error: '缺少文件路径' }
    if (leavesTrendsRepository(path)) return { success: false, error: '文件路径无效' }

    const cached = await readCache(path)
    if (!force && cached && Date.now() - cached.fetchedAt < ttlMs) return answerFrom(cached)
    try {
      const record = { fetchedAt: Date.now(), ...(await fetchJsonFromMirrors(path, options)) }
      await writeCache(path, record).catch((error) => logWarning('[trends] not cached:', error))
      return { success: true, fromCache: false, ...record }
    } catch (error) {
      if (cached && allowStaleFallback) return answerFrom(cached)
      const failure = { success: false, error: errorMessage(error, '抓取失败') } as const
      if (!cached) return failure
      return { ...failure, fromCache: true, fetchedAt: cached.fetchedAt, mirror: cached.mirror }
    }
  }
}
