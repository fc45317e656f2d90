import { createReadStream, type ReadStream } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { writeFileAtomic } from '@main/support/atomic-file'
import { APP_VERSION } from '@main/support/installation'
import { unlessMissing } from '@main/support/missing'
import { cannotWrite } from '@main/transfer/file-answers'
import type { WorkspaceStore } from '@main/workspace/store'
import { buildManifest, entriesOf, MANIFEST_ENTRY } from '@shared/archives/entries'
import { collectAppAssetPaths, referenceTextEntry } from '@shared/archives/files'
import type { ArchiveRecords } from '@shared/archives/types'
import { isAssetRelativePath } from '@shared/images/references'
import { isPlainFileName } from '@shared/transfer/file-names'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { ZipFile } from 'yazl'
import { MAX_JSON_BYTES } from './archive-file'
import { createDeletedFileCheck } from './deleted-files'
import { readArchiveRecords } from './stored-records'

interface ArchivedFile {
  name: string
  path: string
  size: number
  mtime: Date
}

/** Pictures and sound are compressed already; a harder try only costs time. */
const FILE_COMPRESSION_LEVEL = 1

const TOO_LARGE = '作品的文字和历史版本超过 500 MB，归档后将无法导入。请退出后复制整个数据文件夹来备份或搬家。'

/** No link is followed. A file that is just being written has a temporary name, and would be gone before it is read. */
async function* walk(dataDirectory: string, folder: string): AsyncGenerator<string> {
  for (const entry of (await unlessMissing(readdir(join(dataDirectory, folder), { withFileTypes: true }))) ?? []) {
    const name = `${folder}/${entry.name}`
    if (!isAssetRelativePath(name)) continue
    if (entry.isDirectory()) yield* walk(dataDirectory, name)
    else if (!name.endsWith('.tmp')) yield name
  }
}

async function listFiles(
  dataDirectory: string,
  records: ArchiveRecords,
  isDeleted: (path: string, file: string) => boolean,
): Promise<ArchivedFile[]> {
  const { project, workspace, referenceWorks } = records
  const paths = new Map<string, string>()
  for (const { id } of referenceWorks) {
    if (isPlainFileName(id)) paths.set(referenceTextEntry(id), referenceNovelPath(dataDirectory, id))
  }
  const add = (name: string) => paths.set(name, join(dataDirectory, name))
  // Stored records of older versions may lack some of the lists.
  const chapters = workspace.chapters.map((chapter) => ({ ...chapter, content: '', humanizedContent: '' }))
  collectAppAssetPaths(project, normalizeWorkspace({ ...workspace, chapters, chapterVersions: [] })).forEach(add)
  for await (const name of walk(dataDirectory, `assets/projects/${project.id}`)) {
    if (!isDeleted(name, join(dataDirectory, name))) add(name)
  }

  const files: ArchivedFile[] = []
  for (const [name, path] of paths) {
    const status = await unlessMissing(lstat(path))
    if (status?.isFile()) files.push({ name, path, size: status.size, mtime: status.mtime })
  }
  return files
}

/** One file is open at a time, and `filePath` is replaced only by a complete archive. */
async function writeZip(filePath: string, files: ArchivedFile[], entries: Map<string, unknown>, signal: AbortSignal) {
  const texts = Array.from(entries, ([name, value]) => [name, Buffer.from(JSON.stringify(value))] as const)
  // Better no archive than one that is found out on the new machine.
  if (texts.reduce((sum, [, { length }]) => sum + length, 0) > MAX_JSON_BYTES) throw new Error(TOO_LARGE)
  const zip = new ZipFile()
  const output = zip.outputStream.pipe(new PassThrough({ signal }))
  let reading: ReadStream | undefined
  const fail = (error: Error) => output.destroy(error)
  // The write meets the error when it reads on.
  output.on('error', () => {})
  zip.on('error', fail)
  for (const { name, path, size, mtime } of files) {
    zip.addReadStreamLazy(name, { size, mtime, compressionLevel: FILE_COMPRESSION_LEVEL }, (provide) => {
      if (output.destroyed) return
      reading = createReadStream(path).on('error', fail)
      provide(null, reading)
    })
  }
  for (const [name, text] of texts) zip.addBuffer(text, name)
  zip.end()
  try {
    await writeFileAtomic(filePath, output.iterator({ destroyOnReturn: false }))
  } catch (error) {
    signal.throwIfAborted()
    throw output.errored ?? cannotWrite(error)
  } finally {
    output.destroy()
    reading?.destroy()
  }
}

/** `acceptMissing` throws unless the archive may lack these files: it could replace an older one that has them. */
export async function exportProjectArchive(
  {
    workspace,
    acceptMissing,
  }: {
    workspace: Pick<WorkspaceStore, 'dataDirectory' | 'flushWorkspace' | 'ensureWorkspaceDb' | 'steps'>
    acceptMissing(names: readonly string[]): Promise<void>
  },
  { projectId, filePath }: { projectId: string; filePath: string },
  signal: AbortSignal,
): Promise<void> {
  await workspace.flushWorkspace()
  const missing = await workspace.steps.beforeProjectFilesRead(projectId, signal)
  if (missing.length > 0) await acceptMissing(missing)
  const db = await workspace.ensureWorkspaceDb()
  const records = readArchiveRecords(db, projectId)
  const entries = entriesOf(records)
  const isDeleted = createDeletedFileCheck(db, records, entries.values())
  const files = await listFiles(workspace.dataDirectory, records, isDeleted)
  const manifest = buildManifest(records, files.length, APP_VERSION)
  await writeZip(filePath, files, new Map([[MANIFEST_ENTRY, manifest], ...entries]), signal)
}
