import { randomUUID } from 'node:crypto'
import { constants, existsSync } from 'node:fs'
import { cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { canvasUsersOf } from '@main/projects/canvas-users'
import { syncDirectory } from '@main/support/atomic-file'
import { logError } from '@main/support/log-error'
import { unlessMissing } from '@main/support/missing'
import { SQLITE_COMPANIONS } from '@main/support/sqlite'
import { canvasMigrationPrefix, stableVqCanvasLegacyUserId, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { isProjectId } from '@shared/projects/id'
import { nowIso } from '@shared/values'
import { findMovedLibrary, hasLibraryDatabase, isBlankLibrary, JOINED_MARKER, libraryDatabase } from './libraries'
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

/**
 * Finds the project's library, also where the data folder lay elsewhere when it was made. Where earlier versions gave
 * each chapter a library of its own, those are joined to the project's; they stay as they are.
 */
export async function migrateLegacyProjectLibraries(folder: string, project: string): Promise<LibraryMigration> {
  const [dataRoot, projectId] = [folder.trim(), project.trim()]
  if (!dataRoot) throw new Error('砚舟画布 数据目录缺失，无法迁移旧画布')
  if (!isProjectId(projectId)) throw new Error('砚舟画布 项目 ID 无效，无法迁移旧画布')
  const targetUserId = stableVqCanvasUserId(dataRoot, { projectId })
  const skipped: LibraryMigration = { status: 'skipped', sourceUserIds: [], targetUserId }
  const places = placesOf(dataRoot, targetUserId)
  await places.tidy()
  if ((await hasLibraryDatabase(places.target)) && !isBlankLibrary(places.target)) return skipped

  const earlier = canvasUsersOf(dataRoot, projectId).filter(({ userId }) => userId !== targetUserId)
  const sourceUserIds = earlier.map(({ userId }) => userId)
  const sources: string[] = []
  const moved: string[] = []
  for (const { userId, chapterId } of earlier) {
    const userFolder = join(places.users, userId)
    if (!(await hasLibraryDatabase(userFolder))) continue
    sources.push(userFolder)
    if (userId !== stableVqCanvasLegacyUserId(dataRoot, { projectId, chapterId })) moved.push(userFolder)
  }
  const movedLibrary = await findMovedLibrary(moved)
  if (movedLibrary) return { ...skipped, targetUserId: basename(movedLibrary) }
  if (!sources.length || (await hasLibraryDatabase(places.target))) return skipped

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
