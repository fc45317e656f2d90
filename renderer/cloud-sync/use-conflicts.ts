import { saveFirst } from '@renderer/archives/save-first'
import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { findSyncOverview, refreshCloudSyncOverview } from '@renderer/store/cloud-projects'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import type { CloudPushOutcome } from '@shared/cloud-sync/outcomes'
import { listed } from '@shared/text/listed'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, type Ref, ref } from 'vue'
import { resultOf } from './answers'
import { cloudConflictTitle } from './labels'
import { canResolveCloudConflictsLocally } from './scope'
import { useOpenedList } from './use-opened-list'

type Resolution = 'local' | 'remote' | 'copy'
type Report = Pick<ReturnType<typeof useMessage>, 'success' | 'warning'>

const FAILED = '处理同步确认失败'
const WORK: Record<Resolution, string> = { local: '使用本机版本', remote: '使用云端版本', copy: '另存为副本' }

async function readConflicts(projectId: string): Promise<CloudWorkspaceConflict[]> {
  const conflicts = resultOf(await platformApi.getWorkspaceCloudConflicts({ projectId }), '读取同步确认失败')
  if (conflicts.length === 0) await refreshCloudSyncOverview()
  return conflicts
}

function reportOne(report: Report, resolution: Resolution, push?: CloudPushOutcome): void {
  if (resolution === 'copy') report.success('已保留云端章节，并将本机稿另存为“冲突副本”')
  else if (resolution === 'remote') report.success('已使用云端版本')
  else if (push?.error) report.warning(`已保留本机版本，稍后继续上传：${push.error}`)
  else report.success('已保留本机版本')
}

/** `drafts` are texts of which the team has another version until they are published. */
function reportAllKept(report: Report, count: number, drafts: number, push?: CloudPushOutcome): void {
  const left = [
    drafts > 0 && `其中 ${drafts} 份正文队友还看不到，请在写作页点“更新全部团队版”`,
    push?.conflicts.length && `还有 ${push.conflicts.length} 项需要再次确认`,
    push?.error && `稍后可重试上传：${push.error}`,
  ].filter(Boolean)
  if (left.length > 0) report.warning(`已保留本机版本，${left.join('；')}`)
  else report.success(`已保留本机版本${push?.pushed ? '，并上传到云端' : ''}（${count} 项）`)
}

/** A chapter that the team has deleted goes with all that was made for it here, and so does the way to its canvas. */
const losesText = ({ entityType, localDeleted, remoteDeleted }: CloudWorkspaceConflict) =>
  entityType === 'chapter' && remoteDeleted && !localDeleted

/** The open differences of one work, and the ways to settle them. */
export function useConflicts(show: Readonly<Ref<boolean>>, projectId: () => string) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  /** The id of a conflict, or "all". */
  const resolving = ref('')
  const canKeepLocal = computed(() => canResolveCloudConflictsLocally(projectId()))
  const list = useOpenedList(show, projectId, { read: readConflicts, failure: '读取内容差异失败' })

  /** Reads the list anew. Nobody decides about all of it while there is one that he has not seen. */
  async function hasSeen(target: string): Promise<boolean> {
    const seen = new Set(list.items.value.map(({ id }) => id))
    await list.reload()
    const isKnown = target !== 'all' || list.items.value.every(({ id }) => seen.has(id))
    if (!isKnown) message.warning('刚刚又有新的内容差异，请看过列表再处理')
    return isKnown && !list.error.value
  }

  async function mayUseCloud(target: string): Promise<boolean> {
    const lost = list.items.value.filter(({ id }) => target === 'all' || target === id).filter(losesText)
    if (lost.length === 0) return true
    const titles = lost.map((conflict) => `“${cloudConflictTitle(conflict)}”`)
    return confirm({
      title: '连同本机正文一起删除？',
      content: `队友删除了${listed(titles, '章')}，而你在本机改过，或为它做过分镜、画布。使用云端会把本机的正文、历史版本和分镜稿一起删除，画布也不能再打开。要留下你做的，请取消后对它选“另存为副本”。`,
      positiveText: '删除并使用云端',
      danger: true,
    })
  }

  async function resolve(target: string, resolution: Resolution, progress: string, work: () => Promise<void>) {
    if (resolving.value) return
    if (resolution !== 'remote' && !canKeepLocal.value) {
      message.error('请先在设置里切换到该作品所属团队，再保留本机版本。')
      return
    }
    resolving.value = target
    let waiting: ReturnType<typeof message.loading> | undefined
    try {
      if (!(await hasSeen(target)) || (resolution === 'remote' && !(await mayUseCloud(target)))) return
      waiting = message.loading(progress, { duration: 0 })
      await saveFirst(store, '处理前保存当前项目失败')
      await work()
      await list.reload()
    } catch (error) {
      message.error(errorMessage(error, FAILED))
      // The cloud's side may have changed, which is then what there is to decide about.
      await list.reload()
    } finally {
      waiting?.destroy()
      resolving.value = ''
    }
  }

  const resolveProjectCloudConflict = ({ id: conflictId, entityId }: CloudWorkspaceConflict, resolution: Resolution) =>
    resolve(conflictId, resolution, `正在${WORK[resolution]}...`, async () => {
      const answer = await platformApi.resolveWorkspaceCloudConflict({ conflictId, resolution })
      const { resolved, localPush } = resultOf(answer, FAILED)
      if (resolved) return reportOne(message, resolution, localPush)
      await list.reload()
      const isOpen = list.items.value.some((conflict) => conflict.entityId === entityId)
      message.warning(isOpen ? '云端版本又有变化，请重新对比后决定' : '该同步确认已被其他设备处理，列表已刷新')
    })

  function resolveAllProjectCloudConflicts(resolution: 'local' | 'remote') {
    const progress = resolution === 'remote' ? '正在使用云端版本完成同步...' : '正在保留本机版本...'
    const project = projectId()
    const isTeamText = findSyncOverview(project)?.formalChapterSyncMode === 'explicit-team-version'
    const isDraft = ({ entityType, localDeleted }: CloudWorkspaceConflict) =>
      isTeamText && entityType === 'chapter' && !localDeleted
    const drafts = list.items.value.filter(isDraft).length
    return resolve('all', resolution, progress, async () => {
      const answer = await platformApi.resolveWorkspaceCloudProjectConflicts({ projectId: project, resolution })
      const { resolved, localPush } = resultOf(answer, FAILED)
      await refreshCloudSyncOverview()
      if (resolved === 0) message.success('当前作品没有待确认的同步项')
      else if (resolution === 'local') reportAllKept(message, resolved, drafts, localPush)
      else message.success(`已使用云端版本同步（${resolved} 项）`)
    })
  }

  return { list, resolving, canKeepLocal, resolveProjectCloudConflict, resolveAllProjectCloudConflicts }
}
