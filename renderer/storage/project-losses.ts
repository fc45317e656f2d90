import { describeAwaited } from '@renderer/ai/awaited'
import { describeUnshared } from '@renderer/cloud-sync/unshared'
import { describeReferenceJobs } from '@renderer/long-text-decomposition/reference-jobs'
import type { AppStore } from '@renderer/store'
import { findSyncOverview } from '@renderer/store/cloud-projects'
import { isAnyEpisodeInCloudWork } from '@renderer/storyboard/cloud/unfinished-tasks'
import type { ProjectRecord } from '@shared/projects/types'

export function isTeamCopy(projectId: string): boolean {
  const sync = findSyncOverview(projectId)
  return sync?.ownerType === 'team' && !!sync.cloudProjectId
}

async function isInCloudWork(store: AppStore, projectId: string): Promise<boolean> {
  // A work that cannot be read can still be deleted.
  if (!(await store.ensureProjectWorkspace(projectId))) return false
  const chapterIds = store.getProjectWorkspace(projectId).chapters.map(({ id }) => id)
  return isAnyEpisodeInCloudWork(projectId, chapterIds)
}

/** What is under way for it, and comes to nobody once it is gone. */
async function describeOrders(store: AppStore, { id, projectKind }: ProjectRecord): Promise<string> {
  const isInCloud = projectKind === 'short-drama' && (await isInCloudWork(store, id).catch(() => false))
  const ofBooks = await describeReferenceJobs(id).catch(() => undefined)
  return (describeAwaited(id) ?? '') + (isInCloud ? '云端正在生成分镜，删除后就收不到了。' : '') + (ofBooks ?? '')
}

/** What the team has not got, and nobody could bring back. */
async function warnOfUnshared(project: ProjectRecord): Promise<string> {
  const unshared = isTeamCopy(project.id) && (await describeUnshared(project))
  return unshared ? `\n\n团队云里没有本机最新的${unshared}，删除后无法找回。` : ''
}

/** For every question before a project is deleted on this machine: what stands before it, and what behind it. */
export async function describeLosses(store: AppStore, project: ProjectRecord) {
  const [orders, unshared] = await Promise.all([describeOrders(store, project), warnOfUnshared(project)])
  return { orders, unshared }
}
