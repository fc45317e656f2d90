import { lstatSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SqliteDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath, getWorkspaceFilePath } from '@main/workspace/paths'
import {
  legacyVqCanvasImportSegment,
  vqCanvasImportSegment,
  windowsReservedPathSegment,
} from '@shared/canvas/scope-storage'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { listIfPresent, readManagedDatabase, statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { canvasPath, isLegacyCanvasDocument, legacyCanvasPath, type ProjectPlace, userDataRoot } from './places'
import { canvasImportReference, hasCanvasImportReference, readOtherProjectIds } from './references'

const MAX_TEXT_FILE_BYTES = 64 * 1024 * 1024

interface ImportOwner extends ProjectPlace {
  /** The project's own canvas users. */
  users: readonly string[]
  protectedProjectIds?: readonly string[]
}

/** The import segments that nobody else has been found to use. A search only ever takes some away. */
type Unshared = Set<string>

const legacySegmentOf = (projectId: string) => legacyVqCanvasImportSegment(projectId, 'project')

/** Two ids with one key can land in one folder where the file system ignores case. */
const aliasKey = (projectId: string) => legacySegmentOf(projectId).replace(/\.+$/, '').toLowerCase()

const hasAlias = (projectId: string, otherIds: readonly string[]) =>
  otherIds.some((id) => aliasKey(id) === aliasKey(projectId))

function candidateSegments({ projectId, protectedProjectIds = [] }: ImportOwner): string[] {
  const canonical = vqCanvasImportSegment(projectId, 'project')
  const legacy = legacySegmentOf(projectId)
  if (hasAlias(projectId, protectedProjectIds)) return canonical === legacy.toLowerCase() ? [] : [canonical]
  return windowsReservedPathSegment(legacy) ? [canonical] : [canonical, legacy]
}

function readCanvasText(file: string): string {
  const stats = lstatSync(file)
  if (!stats.isFile() || stats.size > MAX_TEXT_FILE_BYTES) throw new Error('画布工作流文件无法安全读取')
  return readFileSync(file, 'utf8')
}

function searchText(unshared: Unshared, text: string): void {
  const plain = text.toLowerCase().replaceAll('\\/', '/')
  for (const segment of unshared) if (plain.includes(canvasImportReference(segment))) unshared.delete(segment)
}

function searchRows(unshared: Unshared, db: SqliteDatabase, owner?: string): void {
  for (const segment of unshared) if (hasCanvasImportReference(db, segment, owner)) unshared.delete(segment)
}

function searchRecoveryFiles(unshared: Unshared, path: string): void {
  const stats = lstatSync(path)
  if (stats.isSymbolicLink()) throw new Error('画布恢复目录包含符号链接')
  if (!stats.isDirectory()) searchText(unshared, readCanvasText(path))
  else for (const { name } of listIfPresent(path)) searchRecoveryFiles(unshared, join(path, name))
}

function searchLibrary(unshared: Unshared, root: string, library: string): void {
  readManagedDatabase(root, join(library, 'workflows.db'), (db) => searchRows(unshared, db))
  for (const { name } of listIfPresent(library)) {
    if (name.startsWith('.workflow-')) searchRecoveryFiles(unshared, join(library, name))
  }
}

function searchWorkspace(unshared: Unshared, { dataDir, projectId }: ImportOwner): void {
  readManagedDatabase(userDataRoot(dataDir), getWorkspaceDbPath(dataDir), (db) => {
    if (hasAlias(projectId, readOtherProjectIds(db, projectId))) unshared.delete(legacySegmentOf(projectId))
    searchRows(unshared, db, projectId)
  })
  const legacyFile = getWorkspaceFilePath(dataDir)
  if (statIfPresent(legacyFile)) searchText(unshared, readCanvasText(legacyFile))
}

function searchCanvases(unshared: Unshared, { dataDir, projectId, users }: ImportOwner): void {
  const root = userDataRoot(dataDir)
  searchLibrary(unshared, root, canvasPath(dataDir, 'library'))
  validateCleanupPaths(root, [canvasPath(dataDir, 'users')])
  for (const entry of listIfPresent(canvasPath(dataDir, 'users'))) {
    if (users.includes(entry.name)) continue
    if (entry.isSymbolicLink()) throw new Error('画布用户目录包含符号链接')
    if (entry.isDirectory()) searchLibrary(unshared, root, canvasPath(dataDir, 'users', entry.name, 'library'))
  }
  for (const { name } of listIfPresent(legacyCanvasPath(dataDir, 'projects'))) {
    if (!isLegacyCanvasDocument(name)) continue
    const text = readCanvasText(legacyCanvasPath(dataDir, 'projects', name))
    if (asRecord(JSON.parse(text)).projectId !== projectId) searchText(unshared, text)
  }
}

/** The project's folders of imported reference images that nobody else uses. In doubt they all stay. */
export function unsharedCanvasImportPaths(owner: ImportOwner): string[] {
  const { dataDir, projectId } = owner
  const foldersOf = (segments: Unshared) => [...segments].map((segment) => canvasPath(dataDir, 'imports', segment))
  const unshared = new Set(candidateSegments(owner))
  validateCleanupPaths(userDataRoot(dataDir), [canvasPath(dataDir, 'imports'), ...foldersOf(unshared)])
  if (!foldersOf(unshared).some(statIfPresent)) return []
  try {
    searchWorkspace(unshared, owner)
    searchCanvases(unshared, owner)
    return foldersOf(unshared)
  } catch (error) {
    // The parser's message would quote the document.
    const reason = errorCode(error) || (error instanceof SyntaxError ? error.name : errorMessage(error))
    console.warn('[project-cleanup] retained imports because ownership could not be verified', projectId, reason)
    return []
  }
}
