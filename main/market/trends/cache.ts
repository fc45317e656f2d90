import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { asRecord, asText, parseJson } from '@shared/values'

export interface TrendsCacheRecord {
  /** In milliseconds since the epoch. */
  fetchedAt: number
  /** The name of the mirror that served it. */
  mirror: string
  data: unknown
}

/** One file per file of the feed. Its name is a digest, since the paths come from outside. */
export function createTrendsCache(cacheDir: string, { repo, branch }: { repo: string; branch: string }) {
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
