// A reading in the cloud goes on when the page is closed, and whoever comes back has paid for what it found.
import { platformApi } from '@renderer/platform/api'
import type { CoReadingTask } from '@shared/co-reading/types'
import { isOneOf } from '@shared/values'
import { shallowRef, watch } from 'vue'

export const isActive = (task: CoReadingTask | undefined) =>
  task !== undefined && isOneOf(task.status, ['queued', 'pending', 'running'])

/** The newest that is under way, or whose candidates nobody has looked at. */
export const waitingCoReading = (tasks: readonly CoReadingTask[]): CoReadingTask | undefined =>
  tasks
    .filter((task) => isActive(task) || task.status === 'review')
    .sort((a, b) => b.createdAt.localeCompare(a.createdAt))[0]

/** Read anew for each work, and by `refresh`. Where there is none, or nothing can be read, it says nothing. */
export function useWaitingCoReading(projectId: () => string) {
  const waiting = shallowRef<CoReadingTask>()

  async function refresh(): Promise<void> {
    const asked = projectId()
    const answer = asked ? await platformApi.listCoReading?.(asked).catch(() => undefined) : undefined
    if (asked === projectId()) waiting.value = answer?.success ? waitingCoReading(answer.result.tasks) : undefined
  }

  watch(projectId, refresh, { immediate: true })
  return { waiting, refresh }
}
