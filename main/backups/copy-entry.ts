import { lstat, readlink, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '@main/support/missing'
import { sqliteErrorKind } from '@main/support/sqlite'
import { assertRoomFor, makePrivateDirectory, snapshotFile } from './file-snapshot'
import { mirrorOf, WORKSPACE_DATABASE_KEY } from './layout'
import type { BackupFileIndexEntry } from './manifest'
import type { ListedBackup } from './retention'
import { isDatabaseName, type Position, shouldExcludeFromSnapshot, walk } from './sources'
import { createSqliteSnapshot, removeDatabase } from './sqlite-snapshot'

export interface CopyRun {
  userDataPath: string
  mirror: string
  previous?: ListedBackup
  /** Gets an entry for every file taken. */
  fileIndex: Record<string, BackupFileIndexEntry>
  /** What must stay free on the disk. */
  spareBytes: number
  signal?: AbortSignal
  /** Beside what no backup takes. */
  isLeftOut?(position: Position): boolean
}

async function takeFile(run: CopyRun, { key, path }: Position): Promise<void> {
  const { mirror, previous, fileIndex, spareBytes, signal } = run
  fileIndex[key] = await snapshotFile({
    source: path,
    target: join(mirror, key),
    previous: previous && { path: join(mirrorOf(previous.path), key), indexEntry: previous.manifest.fileIndex[key] },
    spareBytes,
    signal,
  })
}

/**
 * Databases are told by name and then by SQLite itself, not by a look at their header:
 * closing a live database's file anywhere in this process would drop the locks of all its connections.
 */
async function takeDatabase(run: CopyRun, position: Position): Promise<void> {
  const { key, path, status } = position
  const target = join(run.mirror, key)
  await assertRoomFor(target, Number(status.size), run.spareBytes)
  try {
    run.fileIndex[key] = await createSqliteSnapshot(path, target)
  } catch (error) {
    await removeDatabase(target)
    // The jobs of one subject that are damaged must not cost the books their backups.
    if (sqliteErrorKind(error) !== 'damaged' || key === WORKSPACE_DATABASE_KEY) throw error
    await takeFile(run, position)
  }
}

async function takePosition(run: CopyRun, position: Position): Promise<void> {
  const { key, path, status } = position
  const target = join(run.mirror, key)
  run.signal?.throwIfAborted()
  try {
    if (status.isDirectory()) await makePrivateDirectory(target)
    else if (status.isSymbolicLink()) await symlink(await readlink(path), target)
    else if (status.isFile()) await (isDatabaseName(key) ? takeDatabase : takeFile)(run, position)
  } catch (error) {
    const hasVanished = !(await unlessMissing(lstat(path)))
    if (!hasVanished) throw error
  }
}

/** Copies one top-level entry, its databases last. False when there is no such entry. */
export async function copyEntry(run: CopyRun, name: string): Promise<boolean> {
  const databases: Position[] = []
  let exists = false
  const isExcluded = (position: Position) => shouldExcludeFromSnapshot(position) || run.isLeftOut?.(position) === true
  for await (const position of walk(run.userDataPath, name, isExcluded)) {
    exists = true
    if (position.status.isFile() && isDatabaseName(position.key)) databases.push(position)
    else await takePosition(run, position)
  }
  for (const database of databases) await takePosition(run, database)
  // A link to a disk that is not there: backups without the entry would push out those that have it.
  if (!exists && (await unlessMissing(lstat(join(run.userDataPath, name))))) throw new Error('链接指向的目录不存在')
  return exists
}
