// Earlier versions gave every chapter a canvas library of its own. Here they are found again.
import { constants } from 'node:fs'
import { access, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { logError } from '@main/support/log-error'
import { unlessMissing } from '@main/support/missing'
import { stableVqCanvasLegacyUserId } from '@shared/canvas/scope-storage'
import { asRecord, trimmedText } from '@shared/values'

const SCOPE_FILE = /^([\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12})\.json$/

export const libraryDatabase = (userFolder: string) => join(userFolder, 'library', 'workflows.db')

export const hasLibraryDatabase = (userFolder: string): Promise<boolean> =>
  access(libraryDatabase(userFolder), constants.R_OK).then(
    () => true,
    () => false,
  )

/** Damage in one file of any project must not keep the canvas closed. */
async function readScopeFile(path: string) {
  try {
    return asRecord(JSON.parse(await readFile(path, 'utf8')))
  } catch (error) {
    logError(`[canvas] ${path} is unreadable and was left out of the migration:`, error)
    return {}
  }
}

/** The users that served one chapter of the project each, in ascending order. */
export async function findLegacyUserIds(dataRoot: string, projectId: string): Promise<string[]> {
  const folder = join(dataRoot, 'project-scopes')
  const userIds: string[] = []
  for (const fileName of (await unlessMissing(readdir(folder))) ?? []) {
    const [, userId] = SCOPE_FILE.exec(fileName) ?? []
    if (!userId) continue
    const scope = await readScopeFile(join(folder, fileName))
    const { chapterId } = scope
    const isLegacy =
      scope.projectId === projectId &&
      typeof chapterId === 'string' &&
      trimmedText(chapterId) !== '' &&
      stableVqCanvasLegacyUserId(dataRoot, { projectId, chapterId }) === userId
    if (isLegacy) userIds.push(userId)
  }
  return userIds.sort()
}
