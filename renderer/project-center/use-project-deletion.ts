import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import type { ProjectRecord } from '@shared/projects/types'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import { useMessage } from 'naive-ui'

const LONG_NOTICE = { duration: 4000 }
const WHAT_GOES_WITH_IT =
  '本机项目资料、任务记录、审核草稿、受管图片/音视频、项目专属 Skill，以及当前和历史画布与缓存将永久删除，' +
  '并清理仅包含已删除项目的自动备份，无法撤销；包含未删除项目的共用备份保留。'

/** Asks, then deletes. The question stays open when the deletion fails. */
export function useProjectDeletion() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  async function deleteLocally(projectId: string): Promise<boolean> {
    try {
      const { warning, pendingSessionCleanup } = await store.deleteProject(projectId)
      if (warning) message.warning(warning, LONG_NOTICE)
      else message.success(`已删除项目并清理本机资产${pendingSessionCleanup ? '，会话文件将在下次启动时自动清理' : ''}`)
      return true
    } catch (error) {
      message.error(storageErrorMessage(error), LONG_NOTICE)
      return false
    }
  }

  return ({ id, title }: ProjectRecord) =>
    confirm({
      title: '确认删除项目',
      content: `确定要删除“${title}”吗？${WHAT_GOES_WITH_IT}`,
      positiveText: '确认删除',
      danger: true,
      accept: () => deleteLocally(id),
    })
}
