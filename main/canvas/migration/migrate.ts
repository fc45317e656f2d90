import { randomUUID } from 'node:crypto'
import { constants, existsSync } from 'node:fs'
import { cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { canvasUsersOf } from '@main/projects/canvas-users'
import { syncDirectory, writeFileAtomic } from '@main/support/atomic-file'
import { logError } from '@main/support/log-error'
import { unlessMissing } from '@main/support/missing'
import { SQLITE_COMPANIONS } from '@main/support/sqlite'
import { canvasMigrationPrefix, stableVqCanvasLegacyUserId, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { isProjectId } from '@shared/projects/id'
import { nowIso } from '@shared/values'
import {
  findMovedLibrary,
  hasLibraryDatabase,
  isBlankLibrary,
  JOINED_MARKER,
  libraryDatabase,
  readJoined,
} from './libraries'
import { backUpDatabase, copyDatabase, isIntactDatabase, mergeDatabase } from './merge-databases'

export interface LibraryMigration {
  status: 'migrated' | 'skipped'
  /** The users whose libraries were joined; none after a skip. */
  sourceUserIds: string[]
  /** The user whose library is the project's. */
  targetUserId: string
}

/** All but the database, which comes row by row. A file that is there already wins. */
async function copyFiles(userFolder: string, to: string): Promise<void> {
  const database = libraryDatabase(userFolder)
  const leftOut = new Set([
    join(userFolder, JOINED_MARKER),
    ...['', ...SQLITE_COMPANIONS].map((ending) => database + ending),
  ])
  await cp(userFolder, to, {
    recursive: true,
    force: false,
    preserveTimestamps: true,
    mode: constants.COPYFILE_FICLONE,
    filter: (path) => !leftOut.has(path),
  })
}

async function joinDatabases(userFolders: readonly string[], target: string, workFolder: string): Promise<void> {
  for (const [index, userFolder] of userFolders.entries()) {
    const copy = join(workFolder, `${index}.db`)
    await copyDatabase(libraryDatabase(userFolder), copy)
    if (!isIntactDatabase(copy)) {
      logError('[canvas] a damaged library was left out of the migration:', libraryDatabase(userFolder))
    } else if (existsSync(target)) mergeDatabase(target, copy)
    else await backUpDatabase(copy, target)
  }
}

/** One migration's folders, side by side in the folder of the canvas users. */
function placesOf(dataRoot: string, targetUserId: string) {
  const users = join(dataRoot, 'users')
  const prefix = canvasMigrationPrefix(targetUserId)
  const target = join(users, targetUserId)
  const replaced = join(users, `${prefix}replaced`)

  return {
    users,
    target,
    staging: join(users, prefix + randomUUID()),

    async replaceTarget(folder: string): Promise<void> {
      await unlessMissing(rename(target, replaced))
      await rename(folder, target)
      await syncDirectory(users)
    },

    /** Removes what attempts have left, also those that a crash ended. A target that was only moved aside comes back. */
    async tidy(): Promise<void> {
      if (!existsSync(target)) await unlessMissing(rename(replaced, target))
      const rests = ((await unlessMissing(readdir(users))) ?? []).filter((name) => name.startsWith(prefix))
      for (const name of rests) await rm(join(users, name), { recursive: true, force: true })
    },
  }
}

/** The project's library, also where the data folder lay elsewhere when it was made; else those of its chapters. */
async function findLibraries(dataRoot: string, projectId: string) {
  const targetUserId = stableVqCanvasUserId(dataRoot, { projectId })
  const folderOf = (userId: string) => join(dataRoot, 'users', userId)
  const hasTarget = await hasLibraryDatabase(folderOf(targetUserId))
  const isInUse = async (folder: string) => !isBlankLibrary(folder) || (await readJoined(folder)).length > 0
  if (hasTarget && (await isInUse(folderOf(targetUserId)))) return { targetUserId, sourceUserIds: [], sources: [] }

  const earlier = canvasUsersOf(dataRoot, projectId).filter(({ userId }) => userId !== targetUserId)
  const sources: string[] = []
  const moved: string[] = []
  for (const { userId, chapterId } of earlier) {
    if (!(await hasLibraryDatabase(folderOf(userId)))) continue
    sources.push(folderOf(userId))
    if (userId !== stableVqCanvasLegacyUserId(dataRoot, { projectId, chapterId })) moved.push(folderOf(userId))
  }
  const movedLibrary = await findMovedLibrary(moved)
  if (movedLibrary) return { targetUserId: basename(movedLibrary), sourceUserIds: [], sources: [] }
  return { targetUserId, sourceUserIds: earlier.map(({ userId }) => userId), sources: hasTarget ? [] : sources }
}

/** The database of the project's boards, whether there is one or not. */
export async function findProjectDatabase(dataRoot: string, projectId: string): Promise<string> {
  const { targetUserId } = await findLibraries(dataRoot, projectId)
  return libraryDatabase(join(dataRoot, 'users', targetUserId))
}

/**
 * Where a moved data folder was not recognised, the project went on in a new library, and its earlier boards were hidden.
 * An episode whose board is missing or blank gets it from there: once, since an author may empty a board.
 */
async function takeInOtherLibraries(
  dataRoot: string,
  projectId: string,
  targetUserId: string,
  workFolder: string,
): Promise<string[]> {
  const folderOf = (userId: string) => join(dataRoot, 'users', userId)
  const target = folderOf(targetUserId)
  const joined = await readJoined(target)
  const others: string[] = []
  for (const { userId } of canvasUsersOf(dataRoot, projectId)) {
    const isOther = userId !== targetUserId && !joined.includes(userId)
    if (isOther && (await hasLibraryDatabase(folderOf(userId)))) others.push(userId)
  }
  if (others.length === 0) return []
  await mkdir(workFolder)
  for (const userId of others) {
    const copy = join(workFolder, `${userId}.db`)
    await copyDatabase(libraryDatabase(folderOf(userId)), copy)
    if (!isIntactDatabase(copy)) continue
    await copyFiles(folderOf(userId), target)
    mergeDatabase(libraryDatabase(target), copy, { overBlankBoards: true })
  }
  const marker = { version: 1, projectId, sourceUserIds: [...joined, ...others], targetUserId, migratedAt: nowIso() }
  await writeFileAtomic(join(target, JOINED_MARKER), `${JSON.stringify(marker)}\n`)
  return others
}

/**
 * Finds the project's library. Where earlier versions gave each chapter one of its own, those are joined to it first;
 * they stay as they are.
 */
export async function migrateLegacyProjectLibraries(folder: string, project: string): Promise<LibraryMigration> {
  const [dataRoot, projectId] = [folder.trim(), project.trim()]
  if (!dataRoot) throw new Error('砚舟画布 数据目录缺失，无法迁移旧画布')
  if (!isProjectId(projectId)) throw new Error('砚舟画布 项目 ID 无效，无法迁移旧画布')
  const places = placesOf(dataRoot, stableVqCanvasUserId(dataRoot, { projectId }))
  await places.tidy()
  const { targetUserId, sourceUserIds, sources } = await findLibraries(dataRoot, projectId)
  if (!sources.length) {
    const taken = await takeInOtherLibraries(dataRoot, projectId, targetUserId, places.staging)
      .catch((error): string[] => {
        // The boards that are here can be worked on all the same. The next start tries again.
        logError('[canvas] the boards of an earlier library could not be taken in:', error)
        return []
      })
      .finally(places.tidy)
    return { status: taken.length > 0 ? 'migrated' : 'skipped', sourceUserIds: taken, targetUserId }
  }

  const merged = join(places.staging, 'user')
  try {
    await mkdir(join(merged, 'library'), { recursive: true })
    const folders = existsSync(places.target) ? [places.target, ...sources] : sources
    for (const userFolder of folders) await copyFiles(userFolder, merged)
    await joinDatabases(sources, libraryDatabase(merged), places.staging)
    const marker = { version: 1, projectId, sourceUserIds, targetUserId, migratedAt: nowIso() }
    await writeFile(join(merged, JOINED_MARKER), `${JSON.stringify(marker)}\n`, { flag: 'wx' })
    await places.replaceTarget(merged)
  } finally {
    await places.tidy().catch((error) => logError('[canvas] tidying up after a migration failed:', error))
  }
  return { status: 'migrated', sourceUserIds, targetUserId }
}
