import { relative } from 'node:path'
import { errorMessage } from '@shared/values'
import { type ProjectAssetPaths, type ProjectAssetQuery, projectAssetPaths } from './asset-paths'
import { removeManagedPath, statIfPresent, validateCleanupPaths } from './cleanup-paths'
import { deferProjectSessions, projectSessionPaths } from './pending-sessions'
import { userDataRoot } from './places'
import { cleanProjectSharedJson, readSharedJsonFiles, type SharedJsonQuery } from './shared-json'

export type AssetDeletion = ProjectAssetQuery & SharedJsonQuery

/** Makes every refusal that the files can cause, and touches nothing. */
export function preflightProjectLocalAssets(deletion: AssetDeletion): ProjectAssetPaths {
  const found = projectAssetPaths(deletion)
  validateCleanupPaths(userDataRoot(deletion.dataDir), found.paths)
  readSharedJsonFiles(deletion)
  return found
}

/** Session folders stay. Answers how many other paths could not be removed. */
export async function removeProjectFiles(
  { dataDir, projectId }: AssetDeletion,
  { paths, chapterIds }: ProjectAssetPaths,
): Promise<number> {
  const sessions = new Set(projectSessionPaths(dataDir, projectId, chapterIds))
  const failures: string[] = []
  for (const path of paths) {
    if (sessions.has(path) || !statIfPresent(path)) continue
    await removeManagedPath(userDataRoot(dataDir), path).catch((error) => {
      failures.push(`${relative(dataDir, path)}: ${errorMessage(error)}`)
    })
  }
  if (failures.length > 0) console.warn('[project-cleanup] file deletion failed', projectId, failures)
  return failures.length
}

/** Safe to repeat after a failure: what is already gone is passed over. Session folders wait for the next start. */
export async function deleteProjectLocalAssets(deletion: AssetDeletion): Promise<{ pendingSessionCleanup: boolean }> {
  const found = preflightProjectLocalAssets(deletion)
  const failures = await removeProjectFiles(deletion, found)
  // On a full disk only what has gone so far makes room for what is written from here on.
  const pendingSessionCleanup = await deferProjectSessions(deletion.dataDir, deletion.projectId, found.chapterIds)
  if (failures > 0) throw new Error(`有 ${failures} 处项目文件暂时无法清理，请关闭相关文件后在存储空间中重试。`)
  await cleanProjectSharedJson(deletion)
  return { pendingSessionCleanup }
}
