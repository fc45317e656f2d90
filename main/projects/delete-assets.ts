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

/** Safe to repeat after a failure: what is already gone is passed over. Session folders wait for the next start. */
export async function deleteProjectLocalAssets(deletion: AssetDeletion): Promise<{ pendingSessionCleanup: boolean }> {
  const { dataDir, projectId } = deletion
  const { paths, chapterIds } = preflightProjectLocalAssets(deletion)
  const sessions = new Set(projectSessionPaths(dataDir, projectId, chapterIds))
  const pendingSessionCleanup = await deferProjectSessions(dataDir, projectId, chapterIds)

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
  await cleanProjectSharedJson(deletion)
  return { pendingSessionCleanup }
}
