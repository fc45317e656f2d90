import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { describeLosses, isTeamCopy } from '@renderer/storage/project-losses'
import { useAppStore } from '@renderer/store'
import { loadWorkspaceCloudProjectPreviews } from '@renderer/store/cloud-projects'
import { noteOfNamesake } from '@shared/projects/display'
import type { ProjectRecord } from '@shared/projects/types'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import { useMessage } from 'naive-ui'

const LONG_NOTICE = { duration: 4000 }
const GOES_WITH_IT = '本机项目资料、任务记录、审核草稿、受管图片/音视频、项目专属 Skill，以及当前和历史画布与缓存'
const AND_BACKUPS = '并清理仅包含已删除项目的自动备份'

/** Asks, then deletes. The question stays open when the deletion fails. */
export function useProjectDeletion() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  /** A copy that was imported has the title of its original. */
  function nameOf(project: ProjectRecord): string {
    const note = noteOfNamesake(project, store.projects)
    return `“${project.title}”${note && `（${note}）`}`
  }

  async function deleteLocally(projectId: string, done: string): Promise<boolean> {
    try {
      const { warning, pendingSessionCleanup } = await store.deleteProject(projectId)
      if (warning) message.warning(warning, LONG_NOTICE)
      else message.success(`${done}${pendingSessionCleanup ? '，会话文件将在下次启动时自动清理' : ''}`)
      return true
    } catch (error) {
      message.error(storageErrorMessage(error), LONG_NOTICE)
      return false
    }
  }

  async function archiveThenDelete(projectId: string): Promise<boolean> {
    const answer = await platformApi.archiveWorkspaceCloudProject({ projectId })
    if (!answer.success) {
      message.error(answer.error || '移到团队回收站失败')
      return false
    }
    const isDeleted = await deleteLocally(projectId, '已移到团队回收站并清理本机项目')
    if (!isDeleted) message.warning('团队云作品已移到回收站，但本机项目仍保留；请重试本机删除')
    return isDeleted
  }

  /** A team's copy outlives the local one, unless it is put away as well. */
  async function requestDeleteTeamProject(project: ProjectRecord): Promise<boolean> {
    const { id } = project
    const { orders, unshared } = await describeLosses(store, project)
    const isDeleted = await confirm({
      title: '删除团队云作品',
      content: `${orders}${nameOf(project)}已绑定团队云。两种操作都会永久删除${GOES_WITH_IT}，${AND_BACKUPS}；包含未删除项目的共用备份保留。可选择仅移除本机副本，或将团队云作品移到回收站，那样队友也看不到它了，直到有人从回收站恢复。${unshared}`,
      positiveText: '移到团队回收站',
      negativeText: '仅从本机移除',
      danger: true,
      accept: () => archiveThenDelete(id),
      acceptOther: () => deleteLocally(id, '已清理本机项目，团队云副本仍然保留'),
    })
    if (isDeleted) void loadWorkspaceCloudProjectPreviews({ force: true, silent: true })
    return isDeleted
  }

  return async (project: ProjectRecord): Promise<boolean> => {
    if (isTeamCopy(project.id)) return requestDeleteTeamProject(project)
    const { orders } = await describeLosses(store, project)
    return confirm({
      title: '确认删除项目',
      content: `${orders}确定要删除${nameOf(project)}吗？${GOES_WITH_IT}将永久删除，${AND_BACKUPS}，无法撤销；包含未删除项目的共用备份保留。`,
      positiveText: '确认删除',
      danger: true,
      accept: () => deleteLocally(project.id, '已删除项目并清理本机资产'),
    })
  }
}
