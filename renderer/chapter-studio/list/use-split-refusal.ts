import { useAppStore } from '@renderer/store'
import { isBeingSplit } from '@renderer/store/split-runs'
import { isAnyEpisodeInCloudWork } from '@renderer/storyboard/cloud/unfinished-tasks'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'

/** Warns, and answers true, while a text is being made for one of the episodes: whoever deletes it loses that text. */
export function useSplitRefusal(): (chapterIds: readonly string[], warning: string) => Promise<boolean> {
  const store = useAppStore()
  const message = useMessage()

  return async (chapterIds, warning) => {
    try {
      const isDrama = store.currentProject?.projectKind === 'short-drama'
      const isMadeInCloud = isDrama && (await isAnyEpisodeInCloudWork(store.selectedProjectId, chapterIds))
      const isHeld = isMadeInCloud || chapterIds.some(isBeingSplit)
      if (isHeld) message.warning(warning)
      return isHeld
    } catch (error) {
      message.warning(`暂时无法确认云端是否正在生成分镜，没有删除：${errorMessage(error)}`)
      return true
    }
  }
}
