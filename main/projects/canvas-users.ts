import { lstatSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sha256Of } from '@main/support/file-digests'
import { asRecord, asText, parseJson } from '@shared/values'
import { listIfPresent, statIfPresent } from './cleanup-paths'

const SCOPE_FILE = /^([\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12})\.json$/
const MAX_SCOPE_FILE_BYTES = 4096

/** One user of the canvas, and with it one library. */
export interface CanvasUser {
  userId: string
  /** The chapter that it opened last. */
  chapterId: string
  /** The name of the folder that holds the library's unfinished orders; empty when an earlier version wrote the file. */
  mediaTasks: string
}

export const canvasScopeFile = (canvasRoot: string, userId: string) =>
  join(canvasRoot, 'project-scopes', `${userId}.json`)

/** The canvas names the folder by where the library lies, so a moved library looks for its orders elsewhere. */
export const mediaTasksOf = (canvasRoot: string, userId: string) =>
  sha256Of(join(canvasRoot, 'users', userId, 'library'))

function readScope(file: string) {
  try {
    const isSmall = lstatSync(file).size <= MAX_SCOPE_FILE_BYTES
    return asRecord(isSmall && parseJson(readFileSync(file, 'utf8')))
  } catch {
    // What cannot be read proves no ownership.
    return {}
  }
}

/**
 * The users whose scope file names the project, in ascending order. Their ids are made from the place of the data
 * folder, which may have been another one then, so the ids themselves tell nothing.
 */
export function canvasUsersOf(canvasRoot: string, projectId: string): CanvasUser[] {
  const folder = join(canvasRoot, 'project-scopes')
  if (statIfPresent(folder)?.isDirectory() === false) throw new Error('画布归属目录类型无效，已停止清理')
  const users = listIfPresent(folder).flatMap((entry) => {
    const [, userId] = SCOPE_FILE.exec(entry.name) ?? []
    if (!userId || !entry.isFile()) return []
    const scope = readScope(join(folder, entry.name))
    const [chapterId, mediaTasks] = [asText(scope.chapterId).trim(), asText(scope.mediaTasks)]
    if (scope.projectId !== projectId || !chapterId) return []
    return [{ userId, chapterId, mediaTasks: /^[\da-f]{64}$/.test(mediaTasks) ? mediaTasks : '' }]
  })
  return users.sort((one, other) => (one.userId < other.userId ? -1 : 1))
}
