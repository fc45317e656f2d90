import { logWarning } from '@main/support/log-error'
import {
  emptyWriteAheadLog,
  inTransaction,
  openDatabase,
  runWithSqliteBusyRetry,
  type SqliteDatabase,
  sqliteErrorKind,
} from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { assertDeletedLocalProject, NOT_DELETED } from '@main/workspace/tombstones'
import { hasManagedDatabase, readManagedDatabase } from './cleanup-paths'
import { copyProjectLocalAssets } from './copy-assets'
import {
  type AssetDeletion,
  deleteProjectLocalAssets,
  preflightProjectLocalAssets,
  removeProjectFiles,
} from './delete-assets'
import { jimengTaskDatabasePath, readJimengOutputPaths } from './jimeng-tasks'
import { type ProjectPlace, userDataRoot } from './places'
import { deleteAbandonedAdaptationRun, deleteProjectLocalRecords, releaseLibraryDocuments } from './purge-records'
import { assertProjectFilesUnusedByOtherProjects, readOtherProjectIds } from './references'

interface ProjectRemoval extends ProjectPlace {
  chapterIds: readonly string[]
  /** Only the leftovers of a project that is already deleted. */
  deletedOnly?: boolean
}

/** Makes every refusal that the databases can cause, and adds what they know about the project's files. */
function checkOwnership(removal: ProjectRemoval): AssetDeletion {
  const { dataDir, projectId, deletedOnly } = removal
  const root = userDataRoot(dataDir)
  const protectedProjectIds = readManagedDatabase(root, getWorkspaceDbPath(dataDir), (db) => {
    if (deletedOnly) assertDeletedLocalProject(db, projectId)
    assertProjectFilesUnusedByOtherProjects(db, projectId)
    return readOtherProjectIds(db, projectId)
  })
  if (deletedOnly && !protectedProjectIds) throw new Error(NOT_DELETED)
  const jimengOutputPaths = readManagedDatabase(root, jimengTaskDatabasePath(root), (db) =>
    readJimengOutputPaths(db, root, projectId),
  )
  return { ...removal, protectedProjectIds, jimengOutputPaths }
}

/** On a full disk the log has to take the deletion without growing, which it does only once all it holds is in the file. */
function reuseLog(db: SqliteDatabase): void {
  try {
    db.pragma('wal_checkpoint(RESTART)')
  } catch (error) {
    logWarning('[project-cleanup] log not reused', error)
  }
}

async function purge(root: string, file: string, work: (db: SqliteDatabase) => void): Promise<void> {
  if (!hasManagedDatabase(root, file)) return
  const db = openDatabase(file, { fileMustExist: true, busyTimeoutMs: 0 })
  try {
    reuseLog(db)
    // The folder for temporary files may lie on the same full disk.
    db.pragma('temp_store = MEMORY')
    db.pragma('secure_delete = ON')
    // The files that go next do not come back after a power cut, and so must no record.
    db.pragma('synchronous = FULL')
    const run = () => runWithSqliteBusyRetry(() => inTransaction(db, () => work(db)))
    await run().catch((error) => {
      if (sqliteErrorKind(error) !== 'full') throw error
      // To write over the old texts takes as much room again as they do.
      db.pragma('secure_delete = FAST')
      return run()
    })
    // The log still holds what was deleted. The deletion stands, whatever becomes of that.
    await emptyWriteAheadLog(db).catch((error) => logWarning('[project-cleanup] log kept', error))
  } finally {
    db.close()
  }
}

/** All records at once and before any file, so that a deletion that is refused or cut off leaves the project whole. */
async function purgeProject(removal: ProjectRemoval): Promise<void> {
  const { dataDir, projectId } = removal
  const deletion = checkOwnership(removal)
  const files = preflightProjectLocalAssets(deletion)
  const purgeRecords = () =>
    purge(userDataRoot(dataDir), getWorkspaceDbPath(dataDir), (db) => {
      releaseLibraryDocuments(db, projectId)
      deleteAbandonedAdaptationRun(db, projectId)
      deleteProjectLocalRecords(db, projectId)
    })
  await purgeRecords().catch(async (error) => {
    if (sqliteErrorKind(error) !== 'full') throw error
    // Nothing else makes room for it.
    await removeProjectFiles(deletion, files)
    await purgeRecords()
  })
}

/** The records of the tasks go last: they alone know where their outputs lie. */
async function removeFiles(removal: ProjectRemoval): Promise<{ pendingSessionCleanup: boolean }> {
  const root = userDataRoot(removal.dataDir)
  const result = await deleteProjectLocalAssets(checkOwnership(removal))
  await purge(root, jimengTaskDatabasePath(root), (db) => deleteProjectLocalRecords(db, removal.projectId))
  return result
}

/** What the worker does. Each scans whole tables or moves many files, so none runs on the host's thread. */
export const projectLocalAssetOperations = {
  copy: copyProjectLocalAssets,
  /** Makes the refusals of `purge`, and finds all the chapters that have left files. */
  preflight: (removal: ProjectRemoval) => preflightProjectLocalAssets(checkOwnership(removal)).chapterIds,
  purge: purgeProject,
  removeFiles,
}

export type ProjectLocalAssetOperations = typeof projectLocalAssetOperations
