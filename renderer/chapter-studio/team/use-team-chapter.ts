// The formal text that a team shares, as the studio shows it for the open chapter.
import { saveFirst } from '@renderer/archives/save-first'
import { resultOf } from '@renderer/cloud-sync/answers'
import { isTeamsWork } from '@renderer/cloud-sync/scope'
import { whileShown } from '@renderer/design/while-shown'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { CanonicalChapterSyncStatus } from '@shared/cloud-sync/chapter-status'
import type { CloudWorkspaceConflict } from '@shared/cloud-sync/conflicts'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef, watch } from 'vue'

export type ConflictResolution = 'remote' | 'local' | 'copy'

const RESOLVED: Record<ConflictResolution, string> = {
  copy: '已保留冲突副本并采用团队云正文',
  local: '已将本机正文更新为团队正式版',
  remote: '已采用团队云正文',
}

export function useTeamChapter() {
  const store = useAppStore()
  const message = useMessage()
  const lastStatus = shallowRef<CanonicalChapterSyncStatus>()
  const canonicalConflict = shallowRef<CloudWorkspaceConflict>()
  const canonicalConflictVisible = ref(false)
  const resolvingCanonicalConflict = ref(false)

  const isSelected = ({ projectId, chapterId }: { projectId: string; chapterId: string }) =>
    projectId === store.selectedProjectId && chapterId === store.selectedChapterId

  const isTeamWork = computed(() => isTeamsWork(store.selectedProjectId))
  const canonicalChapterSyncStatus = computed(() =>
    lastStatus.value && isSelected(lastStatus.value) ? lastStatus.value : undefined,
  )

  function applyCanonicalChapterSyncStatus(status: CanonicalChapterSyncStatus): void {
    if (isSelected(status)) lastStatus.value = status
  }

  async function loadCanonicalChapterSyncStatus(projectId: string, chapterId: string): Promise<void> {
    if (!projectId || !chapterId) return
    const answer = await platformApi.getCanonicalChapterSyncStatus({ projectId, chapterId }).catch(() => undefined)
    if (answer?.success) applyCanonicalChapterSyncStatus(answer.result)
  }

  async function openCanonicalChapterConflict(projectId: string, chapterId: string): Promise<void> {
    const answer = await platformApi.getWorkspaceCloudConflicts({ projectId })
    if (!answer.success) return void message.error(answer.error || '读取正文冲突失败')
    const conflict = answer.result.find(
      ({ entityType, entityId }) => entityType === 'chapter' && entityId === chapterId,
    )
    if (!conflict) {
      void loadCanonicalChapterSyncStatus(projectId, chapterId)
      return void message.info('当前正文冲突已经处理')
    }
    canonicalConflict.value = conflict
    canonicalConflictVisible.value = true
  }

  /** The first upload of the open chapter. */
  async function handleSyncCanonicalChapter(): Promise<void> {
    const chapter = { projectId: store.selectedProjectId, chapterId: store.selectedChapterId }
    if (!chapter.projectId || !chapter.chapterId) return
    const openConflict = () => openCanonicalChapterConflict(chapter.projectId, chapter.chapterId)
    if (canonicalChapterSyncStatus.value?.state === 'conflict') return openConflict()
    try {
      await saveFirst(store, '本地保存失败，未执行首次正文上传')
    } catch (error) {
      return void message.error(errorMessage(error))
    }
    const answer = await platformApi.syncCanonicalChapterNow(chapter)
    if (answer.result) applyCanonicalChapterSyncStatus(answer.result)
    if (!answer.success) message.error(answer.error || '团队正式正文同步失败')
    else if (answer.result.state === 'conflict') await openConflict()
    else if (answer.result.error) message.error(answer.result.error)
    else if (answer.result.state === 'synced') message.success('当前章节已完成首次正文上传')
  }

  async function resolveCanonicalChapterConflict(resolution: ConflictResolution): Promise<void> {
    const conflict = canonicalConflict.value
    if (!conflict || resolvingCanonicalConflict.value) return
    resolvingCanonicalConflict.value = true
    try {
      // The last words belong to the text that is kept, as the team's or as a copy.
      await saveFirst(store, '处理前保存当前项目失败')
      const answer = await platformApi.resolveWorkspaceCloudConflict({ conflictId: conflict.id, resolution })
      const { resolved } = resultOf(answer, '处理正文冲突失败')
      canonicalConflictVisible.value = false
      canonicalConflict.value = undefined
      // The team's text has changed again since, or another window has settled it.
      if (!resolved) return await openCanonicalChapterConflict(conflict.projectId, conflict.entityId)
      void loadCanonicalChapterSyncStatus(store.selectedProjectId, store.selectedChapterId)
      message.success(RESOLVED[resolution])
    } catch (error) {
      message.error(errorMessage(error, '处理正文冲突失败'))
    } finally {
      resolvingCanonicalConflict.value = false
    }
  }

  whileShown((signal) => {
    signal.addEventListener('abort', platformApi.onCanonicalChapterSyncStatus(applyCanonicalChapterSyncStatus))
    const stop = watch(
      () => [isTeamWork.value, store.selectedProjectId, store.selectedChapterId] as const,
      ([isTeam, projectId, chapterId]) => isTeam && void loadCanonicalChapterSyncStatus(projectId, chapterId),
      { immediate: true },
    )
    signal.addEventListener('abort', stop)
  })

  return {
    isTeamWork,
    canonicalChapterSyncStatus,
    canonicalConflict,
    canonicalConflictVisible,
    resolvingCanonicalConflict,
    openCanonicalChapterConflict,
    handleSyncCanonicalChapter,
    resolveCanonicalChapterConflict,
  }
}
