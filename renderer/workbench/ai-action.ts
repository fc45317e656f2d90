import { type AiRequest, flawOf, isAiCanceled } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { useAppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { messagesOf } from '@renderer/store/other-work'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed } from 'vue'

interface Action extends Pick<AiTaskInput, 'key' | 'kind' | 'label' | 'panel'> {
  /** The error text when nobody gives one. */
  fallback: string
}

/** A request of a panel that belongs to the project which asked, whichever is open when the answer comes. */
export function useAiAction({ fallback, ...task }: Action) {
  const store = useAppStore()
  const projectId = store.selectedProjectId
  const message = messagesOf(store, projectId, useMessage())
  const key = `${task.key}:${projectId}`
  const running = computed(() => store.isAiTaskRunning(key))

  /** `use` takes the result in and answers the report of success. */
  async function run<Kind extends TypedTaskKind>(
    description: string,
    request: AiRequest<Kind>,
    use: (result: AiResultOf<Kind>, projectId: string) => string,
  ): Promise<void> {
    if (running.value) return
    try {
      const { result } = await requestTrackedAi(
        { ...task, key, description, projectId },
        { failureText: fallback, ...request },
      )
      if (!store.projects.some(({ id }) => id === projectId)) throw new Error('项目已不存在，本次结果未保存')
      const report = use(result, projectId)
      const flaw = flawOf(result)
      if (flaw) message.warning(flaw)
      else message.success(report)
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, fallback))
    }
  }

  return { running, run, stop: () => store.cancelAiTask(key) }
}
