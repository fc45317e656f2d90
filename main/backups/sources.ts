// Which files of the user-data directory go into a backup.
import type { BigIntStats } from 'node:fs'
import { lstat, readdir, readlink, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256Of } from '@main/support/file-digests'
import { unlessMissing } from '@main/support/missing'
import { BACKUP_ENTRY_NAMES, WORKSPACE_DATABASE_KEY } from './layout'
import {
  ARCHIVE_STAGING_FOLDER,
  IP_MONITOR_DATABASE,
  REGENERABLE_STORAGE_PATHS,
  UNFINISHED_COPIES,
} from './regenerable'

export interface Position {
  /** The path below the root with "/" between its segments, on every system. */
  key: string
  path: string
  status: BigIntStats
}

const DATABASE = /\.(?:db|sqlite3?)$/i
const DATABASE_COMPANION = /\.(?:db|sqlite3?)-(?:wal|shm|journal)$/i
const WRITE_AHEAD_LOG = /\.(?:db|sqlite3?)-wal$/i
/** What changes all the time or lives for a moment would make every backup fail. */
const FLEETING_FILE = /\.(?:tmp|log|lock|partial-\d+)$|\.tmp-[^/]*$/

const UNBACKED_FOLDERS = [
  ...REGENERABLE_STORAGE_PATHS,
  `data/${ARCHIVE_STAGING_FOLDER}`,
  `data/assets/projects/${UNFINISHED_COPIES}`,
  `project-skills/${UNFINISHED_COPIES}`,
]

const MARKET_DATA_KEY = `data/${IP_MONITOR_DATABASE}`
/** Ten backups with as much of it stay a small part of what all backups may take. */
const MAX_MARKET_BYTES = 64 * 1024 ** 2

export const isDatabaseName = (key: string): boolean => DATABASE.test(key)

/** It can be fetched anew, and must not cost the books their backups. */
const isLargeMarketData = (key: string, { size }: BigIntStats) => key === MARKET_DATA_KEY && size > MAX_MARKET_BYTES

export function shouldExcludeFromSnapshot({ key, status }: Position): boolean {
  if (status.isDirectory()) return UNBACKED_FOLDERS.includes(key)
  return FLEETING_FILE.test(key) || DATABASE_COMPANION.test(key) || isLargeMarketData(key, status)
}

/** Their files are pictures, voices and videos. */
const MEDIA_FOLDERS = ['data/assets', 'data/tidewren-canvas/outputs', 'jimeng-local/outputs']
const MEDIUM = /\.(?:png|jpe?g|webp|gif|bmp|avif|svg|mp4|mov|webm|mkv|m4v|mp3|wav|m4a|ogg|flac|aac)$/i

/** What a backup without pictures leaves out as well. The books' database lies beside it. */
export function shouldExcludeFromRecords({ key, status }: Position): boolean {
  if (status.isDirectory()) return MEDIA_FOLDERS.includes(key)
  return MEDIUM.test(key) || key === WORKSPACE_DATABASE_KEY || key.startsWith(MARKET_DATA_KEY)
}

/** Until a checkpoint, new text stands only in the write-ahead log. An empty one is what a reader leaves behind. */
function shouldExcludeFromSourceSignature(position: Position): boolean {
  if (position.key.startsWith(MARKET_DATA_KEY)) return shouldExcludeFromSnapshot(position)
  return WRITE_AHEAD_LOG.test(position.key) ? position.status.size === 0n : shouldExcludeFromSnapshot(position)
}

/**
 * A folder comes before what it holds, and what has vanished is absent. No link is followed but a top-level entry:
 * of a `data` that was moved to another disk, the link alone would be no backup.
 */
export async function* walk(
  root: string,
  key: string,
  isExcluded: (position: Position) => boolean = () => false,
): AsyncGenerator<Position> {
  const path = join(root, key)
  const status = await unlessMissing((key.includes('/') ? lstat : stat)(path, { bigint: true }))
  if (!status || isExcluded({ key, path, status })) return
  yield { key, path, status }
  if (!status.isDirectory()) return
  for (const name of (await unlessMissing(readdir(path))) ?? []) yield* walk(root, `${key}/${name}`, isExcluded)
}

/** Removes from a backup the market data that a new one would leave out. False when there are none. */
export async function removeLargeMarketData(mirror: string): Promise<boolean> {
  const path = join(mirror, MARKET_DATA_KEY)
  const status = await unlessMissing(lstat(path, { bigint: true }))
  if (!status || !isLargeMarketData(MARKET_DATA_KEY, status)) return false
  await rm(path)
  return true
}

/** `signature` changes whenever a source does; `estimatedBytes` is the size of a backup that shares nothing. */
export async function surveySources(userDataPath: string, signal?: AbortSignal) {
  const records: string[] = []
  let estimatedBytes = 0
  for (const entry of BACKUP_ENTRY_NAMES) {
    for await (const position of walk(userDataPath, entry, shouldExcludeFromSourceSignature)) {
      signal?.throwIfAborted()
      const { key, path, status } = position
      if (status.isSymbolicLink()) records.push(`${key}\0link\0${await unlessMissing(readlink(path))}`)
      if (!status.isFile()) continue
      records.push(`${key}\0file\0${status.size}\0${status.mtimeNs}`)
      if (!shouldExcludeFromSnapshot(position)) estimatedBytes += Number(status.size)
    }
  }
  return { signature: sha256Of(records.sort().join('\n')), estimatedBytes }
}
