import { relative } from 'node:path'
import { logWarning } from '@main/support/log-error'
import { errorMessage } from '@shared/values'
import { type ProjectAssetPaths, type ProjectAssetQuery, projectAssetPaths } from './asset-paths'
import { removeManagedPath, statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { deferProjectSessions, projectSessionPaths } from './pending-sessions'
import { userDataRoot } from './places'
import { cleanProjectSharedJson, readSharedJsonFiles, type SharedJsonQuery } from './shared-json'

export interface AssetDeletion extends ProjectAssetQuery, SharedJsonQuery {
  /** Only the leftovers of a project that is already deleted. */
  deletedOnly?: boolean
}

export interface RemovedProject {
  pendingSessionCleanup: boolean
  /** What stayed behind although the project is gone, in a sentence for the author. */
  warning?: string
}

/** Makes every refusal that the files can cause, and touches nothing. */
export function preflightProjectLocalAssets(deletion: AssetDeletion): ProjectAssetPaths {
  const found = projectAssetPaths(deletion)
  validateCleanupPaths(userDataRoot(deletion.dataDir), found.paths)
  readSharedJsonFiles(deletion)
  return found
}

/**
 * Safe to repeat after a failure: what is already gone is passed over. Session folders wait for the next start.
 * The records go after the files: as long as the project is listed, a deletion that failed half-way can be asked for again.
 */
export async function deleteProjectLocalAssets(
  deletion: AssetDeletion,
  purgeRecords: () => Promise<void> = async () => {},
): Promise<RemovedProject> {
  const { dataDir, projectId, deletedOnly } = deletion
  const { paths, chapterIds } = preflightProjectLocalAssets(deletion)
  const sessions = new Set(projectSessionPaths(dataDir, projectId, chapterIds))
  const failures: string[] = []
  for (const path of paths) {
    if (sessions.has(path) || !statIfPresent(path)) continue
    await removeManagedPath(userDataRoot(dataDir), path).catch((error) => {
      failures.push(`${relative(dataDir, path)}: ${errorMessage(error)}`)
    })
  }
  if (failures.length > 0) {
    console.warn('[project-cleanup] file deletion failed', projectId, failures)
    throw new Error(`有 ${failures.length} 处项目文件暂时无法清理，请关闭相关文件后在存储空间中重试。`)
  }
  await purgeRecords()
  // On a full disk only what has gone so far makes room for these files.
  let pendingSessionCleanup = false
  try {
    pendingSessionCleanup = await deferProjectSessions(dataDir, projectId, chapterIds)
    await cleanProjectSharedJson(deletion)
    return { pendingSessionCleanup }
  } catch (error) {
    if (deletedOnly) throw error
    logWarning('[project-cleanup] leftovers kept', error)
    return { pendingSessionCleanup, warning: '项目已删除，部分残留未清理，可在存储空间中重试。' }
  }
}
