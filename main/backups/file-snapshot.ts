// How one plain file gets into a backup.
import { type BigIntStats, constants } from 'node:fs'
import { chmod, copyFile, link, lstat, mkdir, open, rm, statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { hashFile } from '@main/support/file-digests'
import { CLEAN_UP_ADVICE } from '@shared/channels/backups'
import { asRecord, errorCode } from '@shared/values'
import type { BackupFileIndexEntry } from './manifest'

export const PRIVATE_FILE_MODE = 0o600
const PRIVATE_DIRECTORY_MODE = 0o700
const DIGEST_ATTEMPTS = 2

interface FileSnapshotRequest {
  source: string
  target: string
  /** The same file in the backup before, and what that backup's manifest says of it. */
  previous?: { path: string; indexEntry: unknown }
  spareBytes: number
  signal?: AbortSignal
}

const statusOf = (path: string) => lstat(path, { bigint: true })
const ownerOnlyMode = ({ mode }: BigIntStats) => Number(mode) & ~(constants.S_IFMT | 0o077)
const identityOf = ({ dev, ino, size, mtimeNs }: BigIntStats) => `${dev}:${ino}:${size}:${mtimeNs}`

export async function makePrivateDirectory(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  await chmod(path, PRIVATE_DIRECTORY_MODE)
}

/** For the folder of all backups. An author may have linked it to another disk, which is not always there. */
export function makeBackupFolder(path: string): Promise<void> {
  return makePrivateDirectory(path).catch((error) => {
    if (errorCode(error) === 'ENOSPC') throw error
    throw new Error(`备份目录无法使用：${path}。如果它在移动硬盘上，请接上硬盘后重新启动。`, { cause: error })
  })
}

export class NoRoomError extends Error {
  constructor() {
    super(`磁盘可用空间不足，已停止备份，把空间留给写作。${CLEAN_UP_ADVICE}`)
  }
}

/** A backup must not take the room that the author's own saves need. */
export async function assertRoomFor(target: string, bytes: number, spareBytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(dirname(target))
  if (bavail * bsize < bytes + spareBytes) throw new NoRoomError()
}

/** Later backups trust the index entry and link to the copy, so its bytes must be on the disk first. */
export async function sealCopy(path: string, mode: number, signal?: AbortSignal): Promise<BackupFileIndexEntry> {
  await chmod(path, PRIVATE_FILE_MODE)
  const file = await open(path, 'r+')
  await file.sync().finally(() => file.close())
  const entry = { size: (await lstat(path)).size, sha256: await hashFile(path, signal), mode }
  await chmod(path, mode)
  return entry
}

async function stableFileDigest(path: string, signal?: AbortSignal) {
  for (let attempt = 0; attempt < DIGEST_ATTEMPTS; attempt++) {
    const status = await statusOf(path)
    const sha256 = await hashFile(path, signal)
    const identity = identityOf(status)
    if (identity === identityOf(await statusOf(path))) {
      return { identity, entry: { size: Number(status.size), sha256, mode: ownerOnlyMode(status) } }
    }
  }
  throw new Error(`文件在备份期间持续变化：${path}`)
}

async function holdsTheSame(previous: NonNullable<FileSnapshotRequest['previous']>, wanted: BackupFileIndexEntry) {
  const status = await statusOf(previous.path)
  if (!status.isFile() || Number(status.size) !== wanted.size || ownerOnlyMode(status) !== wanted.mode) return false
  const { size, sha256 } = asRecord(previous.indexEntry)
  const isIndexed = size === wanted.size && typeof sha256 === 'string'
  return wanted.sha256 === (isIndexed ? sha256 : await hashFile(previous.path))
}

/** What the backup before says of a source that has not been touched since. Nothing when it must be read. */
async function knownDigest({ source, previous }: FileSnapshotRequest) {
  const { sha256, identity } = asRecord(previous?.indexEntry)
  const status = await statusOf(source)
  if (typeof sha256 !== 'string' || identity !== identityOf(status)) return undefined
  return { identity: identityOf(status), entry: { size: Number(status.size), sha256, mode: ownerOnlyMode(status) } }
}

/** Shares an unchanged file with the backup before, and copies any other. */
export async function snapshotFile(request: FileSnapshotRequest): Promise<BackupFileIndexEntry> {
  const { source, target, previous, spareBytes, signal } = request
  const { identity, entry } = (await knownDigest(request)) ?? (await stableFileDigest(source, signal))

  async function reuse(): Promise<boolean> {
    if (!previous || !(await holdsTheSame(previous, entry))) return false
    await link(previous.path, target)
    return identity === identityOf(await statusOf(source))
  }
  if (await reuse().catch(() => false)) return { ...entry, identity }

  await assertRoomFor(target, entry.size, spareBytes)
  // A link that is already there is the earlier backup's file, which must never be written into.
  await rm(target, { force: true })
  await copyFile(source, target, constants.COPYFILE_EXCL)
  return { ...(await sealCopy(target, entry.mode, signal)), identity }
}
