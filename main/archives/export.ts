import { createReadStream, type ReadStream } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { writeFileAtomic } from '@main/support/atomic-file'
import { APP_VERSION } from '@main/support/installation'
import { unlessMissing } from '@main/support/missing'
import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cannotWrite } from '@main/transfer/file-answers'
import { knowledgeDocumentCodec, referenceWorkCodec } from '@main/workspace/rows/library'
import { readOwnedDocuments } from '@main/workspace/rows/owned-documents'
import { statement } from '@main/workspace/rows/statements'
import { projectReadOptions } from '@main/workspace/snapshot/project'
import { readWorkspaceSnapshot } from '@main/workspace/snapshot/read'
import type { WorkspaceStore } from '@main/workspace/store'
import { buildManifest, entriesOf, MANIFEST_ENTRY } from '@shared/archives/entries'
import { collectAppAssetPaths, referenceTextEntry } from '@shared/archives/files'
import type { ArchiveRecords } from '@shared/archives/types'
import { isAssetRelativePath } from '@shared/images/references'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { isPlainFileName } from '@shared/transfer/file-names'
import { uniqueBy } from '@shared/values'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { ZipFile } from 'yazl'
import { MAX_JSON_BYTES } from './archive-file'
import { createDeletedFileCheck } from './deleted-files'

const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC'
const IN_LIST = 'IN (SELECT value FROM json_each(?))'
const listOf = (texts: string[]) => JSON.stringify(texts.filter(Boolean))

/** The project's own documents, then the others that go along. */
function readProjectKnowledgeDocuments(db: SqliteDatabase, projectId: string, otherIds: string[]) {
  const select = (condition: string, value: string): KnowledgeDocument[] =>
    statement(db, `SELECT * FROM knowledge_documents WHERE ${condition} ${NEWEST_FIRST}`)
      .all(value)
      .map(knowledgeDocumentCodec.fromRow)
  return uniqueBy(
    [...select('project_id = ?', projectId), ...select(`id ${IN_LIST}`, listOf(otherIds))],
    ({ id }) => id,
  )
    .filter(({ id }) => id)
    .map((document) => ({ ...document, projectId: document.projectId || projectId }))
}

/** As they are stored, all from one moment. */
function readArchiveRecords(db: SqliteDatabase, projectId: string): ArchiveRecords {
  return inReadTransaction(db, () => {
    const parts = projectReadOptions(projectId, { bodies: true, versions: true })
    const { projects, workspaces } = readWorkspaceSnapshot(db, { ...parts, humanizedSources: true })
    const [project, workspace] = [projects[0], workspaces[projectId]]
    if (!project || !workspace) throw new Error('未找到要导出的当前项目。')
    const documents = readOwnedDocuments(db)
    // Not only those that the project writes by: a fusion board is built on others, and documents of others are filed here.
    const workIds = [
      ...project.selectedReferenceWorkIds,
      ...(workspace.fusionWorkspace?.selectedReferenceWorkIds ?? []),
      ...documents.flatMap((document) => (document.projectId === projectId ? [...document.owners].slice(0, 1) : [])),
    ]
    const referenceWorks = statement(db, `SELECT * FROM reference_works WHERE id ${IN_LIST} ${NEWEST_FIRST}`)
      .all(listOf(workIds))
      .map(referenceWorkCodec.fromRow)
    const takenIds = new Set(referenceWorks.map(({ id }) => id))
    const ofWorks = documents.filter(({ owners }) => [...owners].some((id) => takenIds.has(id)))
    const knowledgeDocuments = readProjectKnowledgeDocuments(
      db,
      projectId,
      ofWorks.map(({ id }) => id),
    )
    return { project, workspace, referenceWorks, knowledgeDocuments }
  })
}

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
