// The files of an import wait in a folder of their own until all of them have been unpacked and checked.
import { lstat, mkdir, readdir, rename, rm, rmdir, statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ARCHIVE_STAGING_FOLDER } from '@main/backups/regenerable'
import { syncDirectory } from '@main/support/atomic-file'
import { relativeManagedPath } from '@main/support/managed-path'
import { unlessMissing } from '@main/support/missing'
import type { WorkspaceStore } from '@main/workspace/store'
import { isProjectId } from '@shared/projects/id'
import type { ArchiveFile } from './archive-file'

/** Left free for the database, which has the records still to write. */
const SPARE_BYTES = 64 * 2 ** 20

/** No project can have this id: the files of a new project wait in a folder that is named after it. */
const OF_AN_OVERWRITE = '_overwrite'

export interface Delivery {
  entry: string
  destination: string
  /** Otherwise a file that exists stays as it is. */
  replaces: boolean
}

type StagedFile = Delivery & { staged: string }

const exists = async (path: string) => (await unlessMissing(lstat(path))) !== undefined
const removeFolder = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 })

async function unpackAll(archive: ArchiveFile, deliveries: Delivery[], folder: string, signal: AbortSignal) {
  const files: StagedFile[] = []
  for (const [index, delivery] of deliveries.entries()) {
    const isNeeded = delivery.replaces || !(await exists(delivery.destination))
    if (isNeeded) files.push({ ...delivery, staged: join(folder, String(index)) })
  }
  await mkdir(folder, { recursive: true })
  const bytes = files.reduce((sum, { entry }) => sum + (archive.sizes.get(entry) ?? 0), 0)
  const { bavail, bsize } = await statfs(folder)
  if (bytes + SPARE_BYTES > bavail * bsize) {
    throw new Error(`磁盘可用空间不足：导入需要约 ${Math.ceil((bytes + SPARE_BYTES) / 2 ** 20)} MB，请先释放一些空间。`)
  }
  for (const { entry, staged } of files) await archive.unpack(entry, staged, signal)
  return files
}

async function takeOut(dataDirectory: string, file: string): Promise<void> {
  await rm(file, { force: true })
  // Ends with the error of the first folder that holds something else.
  for (let folder = dirname(file); relativeManagedPath(dataDirectory, folder); folder = dirname(folder)) {
    await rmdir(folder)
  }
}

/** New files are in place before the records that name them; old ones are replaced only once those are written. */
async function deliver(dataDirectory: string, files: StagedFile[], writeRecords: () => Promise<void>): Promise<void> {
  const added: string[] = []
  const replacements: StagedFile[] = []
  try {
    for (const file of files) {
      if (await exists(file.destination)) {
        if (file.replaces) replacements.push(file)
        continue
      }
      added.push(file.destination)
      await mkdir(dirname(file.destination), { recursive: true })
      await rename(file.staged, file.destination)
    }
    for (const folder of new Set(added.map(dirname))) await syncDirectory(folder)
    await writeRecords()
  } catch (error) {
    for (const file of added) await takeOut(dataDirectory, file).catch(() => {})
    throw error
  }
  for (const { staged, destination } of replacements) await rename(staged, destination)
}

/** One import at a time. Once everything is unpacked, `signal` no longer stops it. */
export async function importFiles(
  place: { dataDirectory: string; newProjectId?: string },
  source: { archive: ArchiveFile; deliveries: Delivery[]; signal: AbortSignal },
  writeRecords: () => Promise<void>,
): Promise<void> {
  const root = join(place.dataDirectory, ARCHIVE_STAGING_FOLDER)
  try {
    await removeFolder(root)
    const files = await unpackAll(
      source.archive,
      source.deliveries,
      join(root, place.newProjectId ?? OF_AN_OVERWRITE),
      source.signal,
    )
    source.signal.throwIfAborted()
    await deliver(place.dataDirectory, files, writeRecords)
  } finally {
    // What stays is removed at the next start.
    await removeFolder(root).catch(() => {})
  }
}

/** After a hard end: the waiting files go, and so do those of a new project whose records were never written. */
export async function removeImportLeftovers(workspace: Pick<WorkspaceStore, 'dataDirectory' | 'readProject'>) {
  const root = join(workspace.dataDirectory, ARCHIVE_STAGING_FOLDER)
  for (const projectId of (await unlessMissing(readdir(root))) ?? []) {
    if (!isProjectId(projectId) || (await workspace.readProject(projectId))) continue
    await removeFolder(join(workspace.dataDirectory, 'assets', 'projects', projectId))
  }
  await removeFolder(root)
}
