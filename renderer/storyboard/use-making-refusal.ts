import { isOffered, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { isBeingSplit } from '@renderer/store/split-runs'
import { isAnyEpisodeInCloudWork } from '@renderer/storyboard/cloud/unfinished-tasks'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'

/** What the canvases of the episodes are still making. Nobody could reach them any more. */
async function listCanvasOrders(projectId: string, chapterIds: readonly string[]): Promise<string[]> {
  if (!isOffered('listVqCanvasOrders')) return []
  const answer = await platformApi.listVqCanvasOrders({ projectId, chapterIds })
  if (!answer.success) throw new Error(answer.error)
  return answer.result
}

/** Warns, and answers true, while something is being made for one of the episodes: whoever deletes it loses that. */
export function useMakingRefusal(): (chapterIds: readonly string[], warning: string) => Promise<boolean> {
  const store = useAppStore()
  const message = useMessage()

  return async (chapterIds, warning) => {
    try {
      const isDrama = store.currentProject?.projectKind === 'short-drama'
      const isMadeInCloud = isDrama && (await isAnyEpisodeInCloudWork(store.selectedProjectId, chapterIds))
      const isHeld = isMadeInCloud || chapterIds.some(isBeingSplit)
      if (isHeld) message.warning(warning)
      const orders = isDrama && !isHeld ? await listCanvasOrders(store.selectedProjectId, chapterIds) : []
      if (orders.length) {
        message.warning(`画布正在生成${orders.join('、')}，费用不退。请等它完成，或在画布上取消后再删除。`)
      }
      return isHeld || orders.length > 0
    } catch (error) {
      message.warning(`暂时无法确认云端是否正在为它生成内容，没有删除：${errorMessage(error)}`)
      return true
    }
  }
}
