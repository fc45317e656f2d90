import { lstatSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { canvasMigrationPrefix, stableVqCanvasLegacyUserId, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { isProjectId, LIBRARY_PROJECT_ID } from '@shared/projects/id'
import { sha256Hex } from '@shared/text/sha256'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { unsharedCanvasImportPaths } from './canvas-imports'
import { listIfPresent, statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { jimengOutputRoot } from './jimeng-tasks'
import { projectSessionPaths, readPendingSessions } from './pending-sessions'
import {
  canvasPath,
  isLegacyCanvasDocument,
  legacyCanvasPath,
  type ProjectPlace,
  projectAssetDirectory,
  userDataRoot,
} from './places'

const SCOPE_FILE_NAME = /^[\da-f-]{36}\.json$/
const MAX_SCOPE_FILE_BYTES = 4096

export interface ProjectAssetQuery extends ProjectPlace {
  chapterIds: readonly string[]
  jimengOutputPaths?: readonly string[]
  /** The other projects. */
  protectedProjectIds?: readonly string[]
}

export interface ProjectAssetPaths {
  /** In the order in which they are removed; most do not exist. */
  paths: string[]
  /** The given chapters, and those that the canvas data name. */
  chapterIds: string[]
  pendingSessionCleanup: boolean
}

const readJsonRecord = (file: string) => asRecord(parseJson(readFileSync(file, 'utf8')))

function canvasUsers({ dataDir, projectId }: ProjectPlace, chapterIds: readonly string[]): string[] {
  const dataRoot = canvasPath(dataDir)
  return [
    stableVqCanvasUserId(dataRoot, { projectId }),
    ...chapterIds.map((chapterId) => stableVqCanvasLegacyUserId(dataRoot, { projectId, chapterId })),
  ]
}

function readScopeFile(file: string): UnknownRecord {
  try {
    return lstatSync(file).size <= MAX_SCOPE_FILE_BYTES ? readJsonRecord(file) : {}
  } catch {
    // What cannot be read proves no ownership.
    return {}
  }
}

function chaptersOfScopeFiles(place: ProjectPlace): string[] {
  const folder = canvasPath(place.dataDir, 'project-scopes')
  if (statIfPresent(folder)?.isDirectory() === false) throw new Error('画布归属目录类型无效，已停止清理')
  return listIfPresent(folder).flatMap((entry) => {
    if (!entry.isFile() || !SCOPE_FILE_NAME.test(entry.name)) return []
    const { projectId, chapterId } = readScopeFile(join(folder, entry.name))
    if (projectId !== place.projectId || typeof chapterId !== 'string' || !chapterId) return []
    return canvasUsers(place, [chapterId]).some((user) => entry.name === `${user}.json`) ? [chapterId] : []
  })
}

/** What a migration of the canvas library left when it was cut off. */
function migrationFolders({ dataDir, projectId }: ProjectPlace): string[] {
  const prefix = canvasMigrationPrefix(stableVqCanvasUserId(canvasPath(dataDir), { projectId }))
  return listIfPresent(canvasPath(dataDir, 'users'))
    .filter(({ name }) => name.startsWith(prefix))
    .map(({ name }) => canvasPath(dataDir, 'users', name))
}

function chaptersOfLegacyCanvas({ dataDir, projectId }: ProjectPlace): string[] {
  const folder = legacyCanvasPath(dataDir, 'episodes', projectId)
  validateCleanupPaths(userDataRoot(dataDir), [folder])
  return listIfPresent(folder).flatMap((entry) => (entry.isDirectory() && isProjectId(entry.name) ? [entry.name] : []))
}

function legacyCanvasDocuments({ dataDir, projectId }: ProjectPlace): string[] {
  return listIfPresent(legacyCanvasPath(dataDir, 'projects'))
    .filter((entry) => entry.isFile() && isLegacyCanvasDocument(entry.name))
    .map(({ name }) => legacyCanvasPath(dataDir, 'projects', name))
    .filter((file) => readJsonRecord(file).projectId === projectId)
}

function jimengOutputs({ dataDir, jimengOutputPaths = [] }: ProjectAssetQuery): string[] {
  const outputRoot = jimengOutputRoot(userDataRoot(dataDir))
  const paths = jimengOutputPaths.map((path) => resolve(path))
  if (!paths.every((path) => relativeManagedPath(outputRoot, path))) throw new Error('即梦任务输出目录越界')
  return paths
}

/** Every path that a project owns outside the databases. */
export function projectAssetPaths(query: ProjectAssetQuery): ProjectAssetPaths {
  const { dataDir, projectId } = query
  if (!isProjectId(projectId)) throw new Error('项目 ID 无效，未清理任何文件')
  const root = userDataRoot(dataDir)
  validateCleanupPaths(root, [canvasPath(dataDir), legacyCanvasPath(dataDir, 'projects')])

  const pending = readPendingSessions(dataDir, projectId)
  const chapterIds = [
    ...new Set([
      ...query.chapterIds.filter(Boolean),
      ...(pending?.chapterIds ?? []),
      ...chaptersOfLegacyCanvas(query),
      ...chaptersOfScopeFiles(query),
    ]),
  ]
  const users = canvasUsers(query, chapterIds)
  const canvas = (...segments: string[]) => canvasPath(dataDir, ...segments)
  const paths = [
    ...(projectId.toLowerCase() === LIBRARY_PROJECT_ID ? [] : [projectAssetDirectory(dataDir, projectId)]),
    join(root, 'project-skills', projectId),
    legacyCanvasPath(dataDir, 'episodes', projectId),
    legacyCanvasPath(dataDir, 'runtime', 'outputs', projectId),
    ...unsharedCanvasImportPaths({ ...query, users }),
    canvas('outputs', projectId),
    ...users.flatMap((user) => [canvas('project-scopes', `${user}.json`), canvas('users', user)]),
    ...migrationFolders(query),
    ...users.map((user) => canvas('vq-media-tasks', sha256Hex(canvas('users', user, 'library')))),
    ...projectSessionPaths(dataDir, projectId, chapterIds),
    ...jimengOutputs(query),
    ...legacyCanvasDocuments(query),
  ]
  return { paths, chapterIds, pendingSessionCleanup: pending !== undefined }
}
