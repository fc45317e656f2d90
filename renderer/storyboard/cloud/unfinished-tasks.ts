import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { runConcurrent } from '@shared/async/run-concurrent'
import { isActiveStoryboardTask } from '@shared/storyboard-tasks/types'

const AT_ONCE = 6

/**
 * Whether the backend is making a storyboard of one of the episodes. A page knows only those that it has started itself,
 * and not even these after a reload. Rejects when the backend does not say.
 */
export async function isAnyEpisodeInCloudWork(projectId: string, chapterIds: readonly string[]): Promise<boolean> {
  const list = getPlatformBridgeOrNull()?.listStoryboards
  if (!list) return false
  let isFound = false
  const look = async (chapterId: string) => {
    const answer = await list(projectId, chapterId)
    if (answer.success) isFound ||= answer.result.tasks.some(isActiveStoryboardTask)
    // Without access to the work nothing of it can be deleted either.
    else if (!answer.accessLost) throw new Error(answer.error)
  }
  await runConcurrent(chapterIds, AT_ONCE, look, () => isFound)
  return isFound
}
