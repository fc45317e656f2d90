import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { canvasMigrationPrefix, stableVqCanvasLegacyUserId, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { isProjectId, LIBRARY_PROJECT_ID } from '@shared/projects/id'
import { asRecord, parseJson } from '@shared/values'
import { unsharedCanvasImportPaths } from './canvas-imports'
import { type CanvasUser, canvasScopeFile, canvasUsersOf, mediaTasksOf } from './canvas-users'
import { listIfPresent, validateCleanupPaths } from './cleanup-paths'
import { jimengOutputRoot } from './jimeng-tasks'
import { projectSessionPaths, readPendingSessions } from './pending-sessions'
import {
  canvasPath,
  isLegacyCanvasDocument,
  legacyCanvasPath,
  type ProjectPlace,
  projectAssetDirectory,
  projectSkillsDirectory,
  userDataRoot,
} from './places'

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

/** Those that served the project while the data lay elsewhere, and those that a scope file was never written for. */
function userIdsOf({ dataDir, projectId }: ProjectPlace, served: readonly CanvasUser[], chapterIds: readonly string[]) {
  const canvasRoot = canvasPath(dataDir)
  return [
    ...new Set([
      stableVqCanvasUserId(canvasRoot, { projectId }),
      ...chapterIds.map((chapterId) => stableVqCanvasLegacyUserId(canvasRoot, { projectId, chapterId })),
      ...served.map(({ userId }) => userId),
    ]),
  ]
}

/** What a migration of the canvas library left when it was cut off. */
function migrationFolders({ dataDir }: ProjectPlace, users: readonly string[]): string[] {
  const prefixes = users.map(canvasMigrationPrefix)
  return listIfPresent(canvasPath(dataDir, 'users'))
    .filter(({ name }) => prefixes.some((prefix) => name.startsWith(prefix)))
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

  const served = canvasUsersOf(canvasPath(dataDir), projectId)
  const pending = readPendingSessions(dataDir, projectId)
  const chapterIds = [
    ...new Set([
      ...query.chapterIds.filter(Boolean),
      ...(pending?.chapterIds ?? []),
      ...chaptersOfLegacyCanvas(query),
      ...served.map(({ chapterId }) => chapterId),
    ]),
  ]
  const users = userIdsOf(query, served, chapterIds)
  const canvas = (...segments: string[]) => canvasPath(dataDir, ...segments)
  const mediaTasks = new Set([
    ...users.map((user) => mediaTasksOf(canvas(), user)),
    ...served.flatMap((user) => user.mediaTasks || []),
  ])
  const paths = [
    projectSkillsDirectory(dataDir, projectId),
    legacyCanvasPath(dataDir, 'episodes', projectId),
    legacyCanvasPath(dataDir, 'runtime', 'outputs', projectId),
    ...unsharedCanvasImportPaths({ ...query, users }),
    canvas('outputs', projectId),
    ...users.flatMap((user) => [canvasScopeFile(canvas(), user), canvas('users', user)]),
    ...migrationFolders(query, users),
    ...[...mediaTasks].map((name) => canvas('vq-media-tasks', name)),
    ...projectSessionPaths(dataDir, projectId, chapterIds),
    ...jimengOutputs(query),
    ...legacyCanvasDocuments(query),
    // Last: as long as it is there, a deletion that was cut off goes on at the next start.
    ...(projectId.toLowerCase() === LIBRARY_PROJECT_ID ? [] : [projectAssetDirectory(dataDir, projectId)]),
  ]
  return { paths, chapterIds, pendingSessionCleanup: pending !== undefined }
}
