import { isAiCanceled } from '@renderer/ai/client'
import { messagesOf } from '@renderer/store/other-work'
import { useProject } from '@renderer/store/use-project'
import type { OutlineVolume } from '@shared/outline/types'
import type { ProjectRecord } from '@shared/projects/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed } from 'vue'
import { useMoveQuestion } from './moved-episodes'
import {
  type Expansion,
  expandOutline,
  expandVolume,
  expansionVolume,
  itemExpansionKey,
  volumeExpansionKey,
} from './outline-expansion'

export function useOutlineAi(reveal: (itemId: string) => unknown) {
  const { store, words } = useProject()
  const message = useMessage()
  const mayMove = useMoveQuestion()
  const itemKey = itemExpansionKey(store.selectedProjectId)

  async function run(
    key: string,
    volumeId: string | undefined,
    failureText: string,
    expand: (project: ProjectRecord) => Promise<Expansion>,
  ) {
    if (!store.currentProject || store.isAiTaskRunning(key)) return
    if (!(await mayMove([{ volumeId }])) || store.isAiTaskRunning(key)) return
    const closing = messagesOf(store, store.selectedProjectId, message)
    try {
      const { firstItemId, notice, isWhole } = await expand(store.currentProject)
      if (isWhole) closing.success(notice)
      else closing.warning(notice, { duration: 10_000 })
      reveal(firstItemId)
    } catch (error) {
      if (!isAiCanceled(error)) closing.error(errorMessage(error, failureText))
    }
  }

  return {
    isExpanding: computed(() => store.isAiTaskRunning(itemKey)),
    isExpandingVolume: (volumeId: string) => store.isAiTaskRunning(volumeExpansionKey(volumeId)),
    /** The running tasks whose items will arrive in this volume. */
    tasksOf: (volumeId: string) =>
      store.runningAiTasks.filter(
        ({ key }) =>
          key === volumeExpansionKey(volumeId) || (key === itemKey && expansionVolume(store)?.id === volumeId),
      ),
    handleExpandOutline: () =>
      run(itemKey, expansionVolume(store)?.id, 'AI 扩写大纲失败，请检查模型配置', (project) =>
        expandOutline(store, project),
      ),
    handleExpandVolumeOutline: (volume: OutlineVolume) =>
      run(volumeExpansionKey(volume.id), volume.id, `${words.value.volume}批量大纲生成失败，请稍后重试`, (project) =>
        expandVolume(store, project, volume),
      ),
  }
}
