import { isAiCanceled } from '@renderer/ai/client'
import { useConfirm } from '@renderer/design/confirm'
import { messagesOf } from '@renderer/store/other-work'
import { useProject } from '@renderer/store/use-project'
import { countWhenPlanned } from '@shared/fusion/outline-volumes'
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
import { itemsOfVolume } from './outline-rules'

export function useOutlineAi(reveal: (itemId: string) => unknown) {
  const { store, words } = useProject()
  const message = useMessage()
  const confirm = useConfirm()
  const mayMove = useMoveQuestion()
  const itemKey = itemExpansionKey(store.selectedProjectId)

  /** The last of all that were to be planned may be the ending. */
  async function mayGoOn(volume?: OutlineVolume): Promise<boolean> {
    const count = volume && countWhenPlanned(volume, store.outlineItems)
    if (!count) return true
    const { unit, counter, outline } = words.value
    const last = itemsOfVolume(store.outlineItems, volume.id).at(-1)?.title
    const between = counter === '集' ? '点“新增节点”，在标题里写上它的集号' : '在前一个节点的菜单里选“在后面新增节点”'
    return confirm({
      title: `${volume.title}的 ${count} ${counter}都有${outline}了，还要往后补吗？`,
      content: `新的${unit}会排在“${last}”后面（1 次 AI 调用）。要加在中间，请${between}。`,
      positiveText: '往后补',
    })
  }

  async function run(
    key: string,
    volume: OutlineVolume | undefined,
    failureText: string,
    expand: (project: ProjectRecord) => Promise<Expansion>,
  ) {
    if (!store.currentProject || store.isAiTaskRunning(key)) return
    if (!((await mayGoOn(volume)) && (await mayMove([{ volumeId: volume?.id }]))) || store.isAiTaskRunning(key)) return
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
      run(itemKey, expansionVolume(store), 'AI 扩写大纲失败，请检查模型配置', (project) =>
        expandOutline(store, project),
      ),
    handleExpandVolumeOutline: (volume: OutlineVolume) =>
      run(volumeExpansionKey(volume.id), volume, `${words.value.volume}批量大纲生成失败，请稍后重试`, (project) =>
        expandVolume(store, project, volume),
      ),
  }
}
