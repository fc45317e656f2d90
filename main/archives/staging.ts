// The files of an import wait in a folder of their own until all of them have been unpacked and checked.
import { renameSync } from 'node:fs'
import { lstat, mkdir, readdir, readFile, rename, rm, rmdir, statfs } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ARCHIVE_STAGING_FOLDER } from '@main/backups/regenerable'
import { syncDirectory, writeFileAtomic } from '@main/support/atomic-file'
import { relativeManagedPath } from '@main/support/managed-path'
import { unlessMissing } from '@main/support/missing'
import type { WorkspaceStore } from '@main/workspace/store'
import { isProjectId } from '@shared/projects/id'
import { asRecord, asText, parseJson } from '@shared/values'
import type { ArchiveFile } from './archive-file'

/** Left free for the database, which has the records still to write. */
const SPARE_BYTES = 64 * 2 ** 20

/** No project can have this id: the files of a new project wait in a folder that is named after it. */
const OF_AN_OVERWRITE = '_overwrite'

/** Which waiting file takes the place of which other. Once the records are written, the list has the second name. */
const PLANNED = 'planned.json'
const DUE = 'due.json'

export interface Delivery {
  entry: string
  destination: string
  /** Otherwise a file that exists stays as it is. */
  replaces: boolean
}

type StagedFile = Delivery & { staged: string }

/** `onWritten` is called in the moment of the commit. */
type WriteRecords = (onWritten: () => void) => Promise<void>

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

/** Also after a hard end in the middle of it: what has moved already is not there any more. */
async function finishReplacements(dataDirectory: string, folder: string): Promise<void> {
  const due = await unlessMissing(readFile(join(folder, DUE), 'utf8'))
  for (const [name, path] of Object.entries(asRecord(parseJson(due)))) {
    await unlessMissing(rename(join(folder, name), join(dataDirectory, asText(path))))
  }
  await rm(join(folder, DUE), { force: true })
}

/** What cannot take its place now waits for the next start. */
async function clearStaging(dataDirectory: string): Promise<void> {
  const root = join(dataDirectory, ARCHIVE_STAGING_FOLDER)
  for (const name of (await unlessMissing(readdir(root))) ?? [])
    await finishReplacements(dataDirectory, join(root, name))
  await removeFolder(root)
}

/** New files are in place before the records that name them; old ones are replaced only once those are written. */
async function deliver(dataDirectory: string, files: StagedFile[], folder: string, writeRecords: WriteRecords) {
  const added: string[] = []
  const replaced: Record<string, string | undefined> = {}
  let isWritten = false
  try {
    for (const file of files) {
      if (await exists(file.destination)) {
        if (file.replaces) replaced[basename(file.staged)] = relativeManagedPath(dataDirectory, file.destination)
        continue
      }
      added.push(file.destination)
      await mkdir(dirname(file.destination), { recursive: true })
      await rename(file.staged, file.destination)
    }
    for (const folder of new Set(added.map(dirname))) await syncDirectory(folder)
    await writeFileAtomic(join(folder, PLANNED), JSON.stringify(replaced))
    await writeRecords(() => {
      isWritten = true
      renameSync(join(folder, PLANNED), join(folder, DUE))
    })
  } catch (error) {
    for (const file of isWritten ? [] : added) await takeOut(dataDirectory, file).catch(() => {})
    throw error
  }
  await finishReplacements(dataDirectory, folder)
}

/** One import at a time. Once everything is unpacked, `signal` no longer stops it. */
export async function importFiles(
  place: { dataDirectory: string; newProjectId?: string },
  source: { archive: ArchiveFile; deliveries: Delivery[]; signal: AbortSignal },
  writeRecords: WriteRecords,
): Promise<void> {
  const { dataDirectory, newProjectId = OF_AN_OVERWRITE } = place
  const { archive, deliveries, signal } = source
  const folder = join(dataDirectory, ARCHIVE_STAGING_FOLDER, newProjectId)
  try {
    await clearStaging(dataDirectory)
    const files = await unpackAll(archive, deliveries, folder, signal)
    signal.throwIfAborted()
    await deliver(dataDirectory, files, folder, writeRecords)
  } finally {
    // What stays is seen to at the next start.
    await clearStaging(dataDirectory).catch(() => {})
  }
}

/**
 * After a hard end: files whose records were written take their places. The others go, and so do those of a new project
 * that were in place already.
 */
export async function removeImportLeftovers(workspace: Pick<WorkspaceStore, 'dataDirectory' | 'readProject'>) {
  const { dataDirectory } = workspace
  for (const projectId of (await unlessMissing(readdir(join(dataDirectory, ARCHIVE_STAGING_FOLDER)))) ?? []) {
    if (!isProjectId(projectId) || (await workspace.readProject(projectId))) continue
    await removeFolder(join(dataDirectory, 'assets', 'projects', projectId))
  }
  await clearStaging(dataDirectory)
}
