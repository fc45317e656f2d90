import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import { freezeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import type { StoryboardCreativeConfig } from '@shared/storyboard/types'
import { type Ref, ref } from 'vue'

/** The creative configuration as a setting of the project in which the dialog was opened. */
export function useProjectCreative(
  projectId: string,
  isForDocument: boolean,
  creative: Readonly<Ref<StoryboardCreativeConfig>>,
) {
  const store = useAppStore()
  const isSavingCreative = ref(false)

  /** Answers what was saved. Throws a message for the user. */
  async function saveCreative(): Promise<StoryboardCreativeConfig> {
    if (isForDocument) throw new Error('历史稿编辑仅用于本次操作，不能保存为项目配置。')
    if (!store.currentProject) throw new Error('当前项目已关闭，请重新打开后保存。')
    if (store.selectedProjectId !== projectId) throw new Error('项目已切换，请重新打开分镜窗口后保存。')
    const storyboardCreative = freezeStoryboardCreativeConfig(creative.value)
    isSavingCreative.value = true
    try {
      store.updateProject(projectId, { storyboardCreative })
      await persistResults('项目设置尚未保存，请重试。')
    } finally {
      isSavingCreative.value = false
    }
    if (store.selectedProjectId !== projectId) {
      throw new Error('保存期间项目已切换，原项目设置已保留；请重新打开分镜窗口后生成。')
    }
    return storyboardCreative
  }

  return { isSavingCreative, saveCreative }
}
