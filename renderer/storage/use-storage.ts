import { useConfirm } from '@renderer/design/confirm'
import { forgetRemovedLongTextJobs } from '@renderer/long-text-decomposition/client'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { StorageCleanupRequest, StorageFolder, StorageOverview, StorageProjectUsage } from '@shared/storage/types'
import { errorMessage } from '@shared/values'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import { useMessage } from 'naive-ui'
import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { describeLosses } from './project-losses'
import { type CleanupOffer, formatSize, removalQuestion, SESSIONS_PENDING, WHAT_STAYED } from './texts'

export type Storage = ReturnType<typeof useStorage>

function useOverview() {
  const loading = ref(false)
  const scannedFiles = ref(0)
  const overview = shallowRef<StorageOverview>()
  const error = ref('')

  async function refresh(): Promise<void> {
    loading.value = true
    scannedFiles.value = 0
    error.value = ''
    try {
      const answer = await platformApi.getStorageOverview()
      if (!answer.success) throw new Error(answer.error)
      overview.value = answer.result
    } catch (cause) {
      error.value = storageErrorMessage(cause)
      overview.value = undefined
    } finally {
      loading.value = false
    }
  }

  onScopeDispose(platformApi.onStorageProgress((files) => (scannedFiles.value = files)))
  return { loading, scannedFiles, overview, error, refresh }
}

export function useStorage() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const scan = useOverview()
  const { overview, refresh } = scan
  const busy = ref(false)
  const outcome = ref('')
  const operationWarnings = ref<string[]>([])

  function forgetOutcome(): void {
    outcome.value = ''
    operationWarnings.value = []
  }

  /** False after a failure, which keeps its question open. The figures show what was done in either case. */
  async function operate(operation: () => Promise<void>): Promise<boolean> {
    busy.value = true
    forgetOutcome()
    try {
      await operation()
      return true
    } catch (cause) {
      message.error(storageErrorMessage(cause), { duration: 4000 })
      await refresh()
      return false
    } finally {
      busy.value = false
    }
  }

  async function clean(request: StorageCleanupRequest): Promise<void> {
    const answer = await platformApi.cleanupStorage(request)
    if (!answer.success) throw new Error(answer.error)
    const { reclaimedBytes, deletedProjectIds, pendingSessionCleanup } = answer.result
    const warnings = [...answer.result.warnings]
    if (request.kind === 'deleted-projects' && deletedProjectIds?.length)
      await store
        .cleanupDeletedProjectReviewDrafts(deletedProjectIds)
        .catch((error) => warnings.push(`审核草稿未清理，可重试：${errorMessage(error)}`))
    // The task panel would offer what is gone until the next start.
    if (request.kind === 'ended-jobs') await forgetRemovedLongTextJobs().catch(() => {})
    const freed = formatSize(reclaimedBytes)
    operationWarnings.value = warnings.map(storageErrorMessage)
    outcome.value = [
      `本次释放约 ${freed}。`,
      warnings.length ? '部分内容未清理，请查看下方提示后重试。' : WHAT_STAYED[request.kind],
      pendingSessionCleanup ? SESSIONS_PENDING : '',
    ].join('')
    await refresh()
    if (warnings.length) message.warning('部分文件已跳过，请查看清理结果')
    else message.success(`清理完成，释放约 ${freed}`)
  }

  async function remove({ id, title }: StorageProjectUsage): Promise<void> {
    const before = overview.value?.freeBytes ?? null
    const { warning, pendingSessionCleanup } = await store.deleteProject(id)
    await refresh()
    const after = overview.value?.freeBytes ?? null
    const gain = before === null || after === null ? '' : formatSize(Math.max(0, after - before))
    operationWarnings.value = warning ? [storageErrorMessage(warning)] : []
    outcome.value = [
      `已移除“${title}”的本机项目。`,
      gain && `磁盘可用空间增加 ${gain}（会受其他程序写入影响）。`,
      warning ? '部分残留未清理，请查看下方提示后重试。' : '仅包含已删除项目的自动备份一并清理；共用备份保留。',
      pendingSessionCleanup ? SESSIONS_PENDING : '',
    ].join('')
    if (warning) message.warning('项目已删除，部分残留可在下方重试清理')
    else message.success('已移除本机项目并清理文件')
  }

  let isAsking = false

  /** The host is asked first, and meanwhile the button takes a second click. */
  async function removeProject(usage: StorageProjectUsage): Promise<void> {
    if (isAsking) return
    isAsking = true
    try {
      const project = store.projects.find(({ id }) => id === usage.id)
      const { orders, unshared } = (project && (await describeLosses(store, project))) ?? {}
      const accept = () => operate(() => remove(usage))
      await confirm({ ...removalQuestion(usage, orders, unshared), danger: true, accept })
    } finally {
      isAsking = false
    }
  }

  return reactive({
    ...scan,
    busy,
    outcome,
    isWorking: computed(() => busy.value || scan.loading.value),
    warnings: computed(() => [...new Set([...operationWarnings.value, ...(overview.value?.warnings ?? [])])]),
    open(): Promise<void> {
      forgetOutcome()
      return refresh()
    },
    requestCleanup({ kind, question }: CleanupOffer): Promise<boolean> {
      const accept = () => operate(() => clean({ kind }))
      return question
        ? confirm({ ...question, positiveText: '确认清理', danger: kind !== 'database', accept })
        : accept()
    },
    cleanProjectCache: (projectId: string) => operate(() => clean({ kind: 'project-cache', projectId })),
    removeProject,
    async openFolder(folder: StorageFolder): Promise<void> {
      const answer = await platformApi.openStorageFolder(folder)
      if (!answer.success) message.error(answer.error || '打开文件夹失败')
    },
  })
}
