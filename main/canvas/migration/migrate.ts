import { randomUUID } from 'node:crypto'
import { constants, existsSync } from 'node:fs'
import { cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { syncDirectory } from '@main/support/atomic-file'
import { logError } from '@main/support/log-error'
import { unlessMissing } from '@main/support/missing'
import { SQLITE_COMPANIONS } from '@main/support/sqlite'
import { canvasMigrationPrefix, stableVqCanvasUserId } from '@shared/canvas/scope-storage'
import { isProjectId } from '@shared/projects/id'
import { nowIso } from '@shared/values'
import { findLegacyUserIds, hasLibraryDatabase, libraryDatabase } from './legacy-libraries'
import { backUpDatabase, copyDatabase, isIntactDatabase, mergeDatabase } from './merge-databases'

const MARKER = '.vq-project-library-migration'

export interface LibraryMigration {
  status: 'migrated' | 'skipped'
  /** The users whose libraries were found; none after a skip. */
  sourceUserIds: string[]
  targetUserId: string
}

/** All but the database, which comes row by row. A file that is there already wins. */
async function copyFiles(userFolder: string, to: string): Promise<void> {
  const database = libraryDatabase(userFolder)
  const leftOut = new Set([join(userFolder, MARKER), ...['', ...SQLITE_COMPANIONS].map((ending) => database + ending)])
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
 * Joins the libraries that a project's chapters had in earlier versions to the one of the project, unless that has its
 * database already. The old libraries stay as they are.
 */
export async function migrateLegacyProjectLibraries(folder: string, project: string): Promise<LibraryMigration> {
  const [dataRoot, projectId] = [folder.trim(), project.trim()]
  if (!dataRoot) throw new Error('砚舟画布 数据目录缺失，无法迁移旧画布')
  if (!isProjectId(projectId)) throw new Error('砚舟画布 项目 ID 无效，无法迁移旧画布')
  const targetUserId = stableVqCanvasUserId(dataRoot, { projectId })
  const skipped: LibraryMigration = { status: 'skipped', sourceUserIds: [], targetUserId }
  const places = placesOf(dataRoot, targetUserId)
  await places.tidy()
  if (await hasLibraryDatabase(places.target)) return skipped

  const sourceUserIds = await findLegacyUserIds(dataRoot, projectId)
  const sources: string[] = []
  for (const userId of sourceUserIds) {
    const userFolder = join(places.users, userId)
    if (await hasLibraryDatabase(userFolder)) sources.push(userFolder)
  }
  if (!sources.length) return skipped

  const merged = join(places.staging, 'user')
  try {
    await mkdir(join(merged, 'library'), { recursive: true })
    const folders = existsSync(places.target) ? [places.target, ...sources] : sources
    for (const userFolder of folders) await copyFiles(userFolder, merged)
    await joinDatabases(sources, libraryDatabase(merged), places.staging)
    const marker = { version: 1, projectId, sourceUserIds, targetUserId, migratedAt: nowIso() }
    await writeFile(join(merged, MARKER), `${JSON.stringify(marker)}\n`, { flag: 'wx' })
    await places.replaceTarget(merged)
  } finally {
    await places.tidy().catch((error) => logError('[canvas] tidying up after a migration failed:', error))
  }
  return { status: 'migrated', sourceUserIds, targetUserId }
}
