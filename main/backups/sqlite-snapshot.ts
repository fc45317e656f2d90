import { readdir, rename, rm, stat, statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { syncDirectory } from '@main/support/atomic-file'
import { unlessMissing } from '@main/support/missing'
import { openDatabase, SQLITE_COMPANIONS } from '@main/support/sqlite'
import { assertRoomFor, makeBackupFolder, PRIVATE_FILE_MODE, sealCopy } from './file-snapshot'
import {
  type BackupReason,
  backupName,
  filesBeside,
  isDatedAhead,
  PARTIAL_MARK,
  partialPathOf,
  SAFETY_DIR_NAME,
  SQLITE_FILE_NAME,
} from './layout'
import type { BackupFileIndexEntry } from './manifest'
import { findLastBackups } from './rescue'

const DEFAULT_MAX_SAFETY_BACKUPS = 10
/** So many stay on a small disk as well. */
const FEWEST = 3
/** Room for many saves of text. More would keep an author with a nearly full disk from the books after an update. */
const DEFAULT_SPARE_BYTES = 5 * 1024 ** 2
/** A copy in several steps starts over whenever somebody writes in between. */
const ALL_PAGES = 0x7fffffff

export async function removeDatabase(path: string): Promise<void> {
  for (const suffix of ['', ...SQLITE_COMPANIONS]) await rm(path + suffix, { force: true })
}

/** A consistent image of a database that others go on writing to. */
export async function createSqliteSnapshot(sourcePath: string, targetPath: string): Promise<BackupFileIndexEntry> {
  const source = openDatabase(sourcePath, { readonly: true })
  try {
    // Reading first makes a file that is no database fail under its own error code.
    source.pragma('schema_version')
    await source.backup(targetPath, { progress: () => ALL_PAGES })
  } finally {
    source.close()
  }
  const copy = openDatabase(targetPath, { fileMustExist: true })
  try {
    // One self-contained file: in write-ahead mode every later reader would leave companions in the backup.
    copy.pragma('journal_mode = DELETE')
    if (copy.pragma('quick_check', { simple: true }) !== 'ok')
      throw Object.assign(new Error('SQLite quick_check 未通过'), { code: 'SQLITE_CORRUPT' })
  } finally {
    copy.close()
  }
  return sealCopy(targetPath, PRIVATE_FILE_MODE)
}

interface DatabaseBackupOptions {
  sourcePath: string
  backupRoot: string
  reason: BackupReason
  now?: Date
  maxBackups?: number
  /** The part that they may have of what the disk would have free without them. */
  maxDiskShare?: number
  /** What must stay free on the disk. */
  spareBytes?: number
}

/** Another copy may be under way, of this program or the last. */
const ABANDONED_AFTER_MS = 3_600_000

async function isAbandoned(path: string): Promise<boolean> {
  const status = path.includes(PARTIAL_MARK) ? await unlessMissing(stat(path)) : undefined
  return status !== undefined && Date.now() - status.mtimeMs > ABANDONED_AFTER_MS
}

/** Ten copies of a large library, made for as many imports, would leave the books no room. */
async function countAffordable(folder: string, newestFirst: readonly string[], maxDiskShare: number): Promise<number> {
  const sizes = await Promise.all(
    newestFirst.map(async (name) => (await unlessMissing(stat(join(folder, name))))?.size ?? 0),
  )
  const { bavail, bsize } = await statfs(folder)
  const fairBytes = (bavail * bsize + sizes.reduce((sum, size) => sum + size, 0)) * maxDiskShare
  let bytes = 0
  const firstBeyond = sizes.findIndex((size) => (bytes += size) > fairBytes)
  return firstBeyond < 0 ? sizes.length : Math.max(FEWEST, firstBeyond)
}

/** The workspace database alone, for when a whole backup is not made. */
export async function createWorkspaceDatabaseBackupAtPath(options: DatabaseBackupOptions) {
  const { sourcePath, backupRoot, reason, now = new Date() } = options
  const { maxBackups = DEFAULT_MAX_SAFETY_BACKUPS, maxDiskShare = 0.5, spareBytes = DEFAULT_SPARE_BYTES } = options
  const folder = join(backupRoot, SAFETY_DIR_NAME)
  const suffix = `-${SQLITE_FILE_NAME}`
  const path = join(folder, backupName(reason, now) + suffix)
  const partial = partialPathOf(path)
  await makeBackupFolder(backupRoot)
  await assertRoomFor(folder, (await stat(sourcePath)).size, spareBytes)
  await makeBackupFolder(folder)
  try {
    const { size, sha256 } = await createSqliteSnapshot(sourcePath, partial)
    await rename(partial, path)
    await syncDirectory(folder)

    const files = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile())
    const names = files.map(({ name }) => name).sort()
    const made = names.filter((name) => name.endsWith(suffix))
    const isAhead = (name: string) => isDatedAhead(name, now)
    const oldestFirst = [...made.filter(isAhead), ...made.filter((name) => !isAhead(name))]
    const fair = await countAffordable(folder, oldestFirst.toReversed(), maxDiskShare)
    const surplus = oldestFirst.slice(0, -Math.max(1, Math.min(Math.floor(maxBackups), fair)))
    const last = findLastBackups(dirname(backupRoot))
    for (const path of surplus.map((name) => join(folder, name)).filter((path) => !last.includes(path))) {
      await removeDatabase(path)
      await rm(filesBeside(path), { recursive: true, force: true })
    }
    for (const path of (await readdir(folder)).map((name) => join(folder, name)))
      if (await isAbandoned(path)) await rm(path, { recursive: true, force: true })
    return { path, size, sha256 }
  } finally {
    await removeDatabase(partial)
  }
}
