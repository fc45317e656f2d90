import { readdir, rename, stat } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { buildWorkspaceImageInventory, writeWorkspaceImageInventory } from '@main/image-inventory/inventory'
import { syncDirectory, writePrivateFile } from '@main/support/atomic-file'
import { hashFile } from '@main/support/file-digests'
import { openDatabase } from '@main/support/sqlite'
import { slashedPath } from '@shared/images/references'
import { asRecord, errorMessage } from '@shared/values'
import { type CopyRun, copyEntry } from './copy-entry'
import {
  assertRoomFor,
  makeBackupFolder,
  makePrivateDirectory,
  NoRoomError,
  PRIVATE_FILE_MODE,
  sealCopy,
} from './file-snapshot'
import {
  BACKUP_ENTRY_NAMES,
  type BackupReason,
  backupName,
  filesBeside,
  IMAGE_INVENTORY_KEY,
  MANIFEST_FILE_NAME,
  mirrorOf,
  partialPathOf,
  SAFETY_BACKUP_PATTERN,
  SAFETY_DIR_NAME,
  WORKSPACE_DATABASE_KEY,
} from './layout'
import { type BackupManifest, MANIFEST_FORMAT_VERSION } from './manifest'
import {
  cleanupOldBackups,
  cleanupPartialBackups,
  type ListedBackup,
  listBackupDirs,
  newestBackup,
  removeTree,
} from './retention'
import { shouldExcludeFromRecords, surveySources } from './sources'
import { createWorkspaceDatabaseBackupAtPath } from './sqlite-snapshot'

const MINUTE_MS = 60_000

const DEFAULT_LIMITS = {
  startupMinIntervalMs: 6 * 60 * MINUTE_MS,
  cloudBackupMinIntervalMs: 30 * MINUTE_MS,
  maxBackups: 10,
  maxBackupBytes: 20 * 1024 ** 3,
  maxDiskShare: 0.5,
  spareBytes: 200 * 1024 ** 2,
}

export interface UserDataBackupOptions extends Partial<typeof DEFAULT_LIMITS> {
  userDataPath: string
  backupRoot: string
  reason: BackupReason
  appVersion: string
  now?: Date
}

export interface UserDataBackupResult extends Pick<BackupManifest, 'copiedEntries' | 'failedEntries'> {
  /** The backup root when the backup was skipped. */
  path: string
  skipped: boolean
  /** From this one on, the pictures are too many to be backed up. */
  isNowPartial?: boolean
}

function shouldSkipBackup(options: Required<UserDataBackupOptions>, newest: ListedBackup, signature: string): boolean {
  const age = options.now.getTime() - (Date.parse(newest.manifest.createdAt) || newest.mtimeMs)
  if (age < 0) return false
  if (options.reason === 'startup') return age < options.startupMinIntervalMs
  const isUnchanged = newest.manifest.sourceSignature === signature
  return options.reason === 'before-cloud-sync' && isUnchanged && age < options.cloudBackupMinIntervalMs
}

/** Boards, jobs and skills. Answers what kept some of them out. */
async function copyRecords(run: CopyRun, target: string): Promise<UserDataBackupResult['failedEntries']> {
  const failedEntries: UserDataBackupResult['failedEntries'] = []
  try {
    await makePrivateDirectory(run.mirror)
    for (const name of BACKUP_ENTRY_NAMES)
      await copyEntry(run, name).catch((error) => failedEntries.push({ name, error: errorMessage(error) }))
    run.signal?.throwIfAborted()
    await rename(run.mirror, target)
  } finally {
    await removeTree(run.mirror)
  }
  return failedEntries
}

/**
 * Texts, boards, jobs and skills are what cannot be made again, and they are small beside the pictures. It is no whole
 * backup, and pushes out none. Nothing when none is due.
 */
async function backUpRecordsAlone(
  options: Required<UserDataBackupOptions>,
  previous: ListedBackup | undefined,
  signal: AbortSignal | undefined,
): Promise<UserDataBackupResult | undefined> {
  const { userDataPath, backupRoot, reason, now } = options
  const spareBytes = options.spareBytes / 10
  const [since, until] = [options.startupMinIntervalMs, -1].map((age) =>
    backupName('startup', new Date(now.getTime() - age)),
  )
  const earlier = await readdir(join(backupRoot, SAFETY_DIR_NAME)).catch(() => [])
  const isRecent = (name: string) => SAFETY_BACKUP_PATTERN.test(name) && name > since! && name < until!
  if (reason === 'startup' && earlier.some(isRecent)) return undefined
  const sourcePath = join(userDataPath, WORKSPACE_DATABASE_KEY)
  const { path } = await createWorkspaceDatabaseBackupAtPath({ sourcePath, backupRoot, reason, now, spareBytes })
  const target = filesBeside(path)
  const mirror = partialPathOf(target)
  const isLeftOut = shouldExcludeFromRecords
  const run: CopyRun = { userDataPath, mirror, previous, fileIndex: {}, spareBytes, signal, isLeftOut }
  const failedEntries = await copyRecords(run, target)
  const wasToldOf = (name: string) => name.endsWith('-startup-files') && name > (previous?.name ?? '')
  const isNowPartial = reason === 'startup' && !earlier.some(wasToldOf)
  return { path, copiedEntries: [WORKSPACE_DATABASE_KEY], failedEntries, skipped: false, isNowPartial }
}

const failureOf = (failures: readonly string[], cause?: unknown) =>
  new Error(`用户数据备份失败：${failures.join('；')}`, { cause })

/** What the pictures of the backup are, and who names them. Their hashes are known from the copying. */
async function takeImageInventory({ userDataPath, mirror, fileIndex }: CopyRun): Promise<void> {
  const db = openDatabase(join(mirror, WORKSPACE_DATABASE_KEY), { readonly: true })
  const target = join(mirror, IMAGE_INVENTORY_KEY)
  try {
    const inventory = await buildWorkspaceImageInventory({
      db,
      dataDir: join(userDataPath, 'data'),
      async digestOf(path) {
        const taken = fileIndex[slashedPath(relative(userDataPath, path))]
        return taken ?? { size: (await stat(path)).size, sha256: await hashFile(path) }
      },
    })
    await writeWorkspaceImageInventory(target, inventory)
  } finally {
    db.close()
  }
  fileIndex[IMAGE_INVENTORY_KEY] = await sealCopy(target, PRIVATE_FILE_MODE)
}

/** Tries every entry while there is room, so that the error names all that failed. */
async function copyEntries(run: CopyRun): Promise<string[]> {
  const copied: string[] = []
  const failures: string[] = []
  let cause: unknown
  for (const name of BACKUP_ENTRY_NAMES) {
    try {
      if (!(await copyEntry(run, name))) continue
      if (run.fileIndex[WORKSPACE_DATABASE_KEY] && name === 'data') await takeImageInventory(run)
      copied.push(name)
    } catch (error) {
      run.signal?.throwIfAborted()
      failures.push(`${name}: ${errorMessage(error)}`)
      cause ??= error
      if (error instanceof NoRoomError) break
    }
  }
  if (failures.length) throw failureOf(failures, cause)
  return copied
}

/** A folder becomes a backup only by its last step, the move to its final name. */
export async function createUserDataBackupAtPath(
  given: UserDataBackupOptions,
  signal?: AbortSignal,
): Promise<UserDataBackupResult> {
  const options = { ...DEFAULT_LIMITS, now: new Date(), ...given }
  const { userDataPath, backupRoot, reason, appVersion, spareBytes, now } = options
  await makeBackupFolder(backupRoot)
  await cleanupPartialBackups(backupRoot)
  await cleanupOldBackups(backupRoot, options)

  const backups = await listBackupDirs(backupRoot)
  const previous = newestBackup(backups, now) ?? backups[0]
  const { signature, estimatedBytes } = await surveySources(userDataPath, signal)
  const skipped = { path: backupRoot, copiedEntries: [], failedEntries: [], skipped: true }
  if (previous && shouldSkipBackup(options, previous, signature)) return skipped
  const backUpRecords = () => backUpRecordsAlone(options, previous, signal)
  if (estimatedBytes > options.maxBackupBytes) {
    const records = (await backUpRecords()) ?? skipped
    if (records.failedEntries.length === 0) return records
    throw failureOf(records.failedEntries.map(({ name, error }) => `${name}: ${error}`))
  }

  const path = join(backupRoot, backupName(reason, now))
  const partial = partialPathOf(path)
  const run: CopyRun = { userDataPath, mirror: mirrorOf(partial), previous, fileIndex: {}, spareBytes, signal }
  let copiedEntries: string[]
  try {
    await makePrivateDirectory(run.mirror)
    // Without an earlier one to share files with, all are copied: half of that would fill the disk for nothing.
    if (!previous) await assertRoomFor(partial, estimatedBytes, spareBytes)
    copiedEntries = await copyEntries(run)
    const manifest: BackupManifest = {
      formatVersion: MANIFEST_FORMAT_VERSION,
      status: 'complete',
      reason,
      appVersion,
      createdAt: now.toISOString(),
      source: userDataPath,
      sourceSignature: signature,
      copiedEntries,
      failedEntries: [],
      fileIndex: run.fileIndex,
    }
    await writePrivateFile(join(partial, MANIFEST_FILE_NAME), JSON.stringify(manifest, null, 2))
    await rename(partial, path)
  } catch (error) {
    await removeTree(partial).catch(() => {})
    if (![error, asRecord(error).cause].some((reason) => reason instanceof NoRoomError)) {
      // One file that cannot be read, say on a dying disk, would keep the text out of every backup to come.
      if (reason === 'startup' && !signal?.aborted) await backUpRecords().catch(() => {})
      throw error
    }
    const alone = await backUpRecords().catch(() => {
      throw error
    })
    const failedEntries = [{ name: 'data', error: errorMessage(error) }]
    return { ...(alone ?? skipped), failedEntries, isNowPartial: false }
  }
  await syncDirectory(backupRoot)
  await cleanupOldBackups(backupRoot, options)
  return { path, copiedEntries, failedEntries: [], skipped: false }
}
