// Held once for the interface: the author returns to the archive that was open.
import type { Confirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { resultOf } from '@renderer/platform/result'
import { cloudSessionScopeKey, sharedCloudSession } from '@renderer/store/cloud-session'
import { toJsonText } from '@shared/channels/video-analysis'
import { errorMessage, uniqueBy } from '@shared/values'
import type { VideoAnalysisArchive, VideoAnalysisJob } from '@shared/video-analysis/types'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import type { PageMessages } from './requests'
import { isInProgress } from './statuses'

/** A drama has a hundred episodes, and some are sent twice. */
const LISTED_JOBS = 200

/** The archives of analysed videos, and the jobs of the open one. Without messages a load fails quietly. */
export const useVideoArchives = defineStore('video-archives', () => {
  const archives = shallowRef<readonly VideoAnalysisArchive[]>([])
  const selectedArchiveId = ref('')
  const jobs = shallowRef<readonly VideoAnalysisJob[]>([])
  const statusFilter = ref('')
  const newArchiveName = ref('')
  const deletingArchiveId = ref('')
  const isLoadingArchives = ref(false)
  const isCreatingArchive = ref(false)
  const isRefreshing = ref(false)
  /** Why the last reading failed: a list that was not read is not empty. */
  const archivesFault = ref('')
  const jobsFault = ref('')
  /** A list that was asked for before the author made or deleted an archive is out of date. */
  let ownChanges = 0

  const selectedArchive = computed(() => archives.value.find(({ archiveId }) => archiveId === selectedArchiveId.value))
  const runningCount = computed(() => jobs.value.filter(isInProgress).length)

  function setArchives(list: readonly VideoAnalysisArchive[]): void {
    archives.value = list
    if (!selectedArchive.value) leaveArchive()
  }

  async function loadArchives(messages?: PageMessages): Promise<void> {
    const known = ownChanges
    if (messages) isLoadingArchives.value = true
    try {
      const answer = await resultOf(platformApi.listVideoAnalysisArchives())
      archivesFault.value = ''
      if (known === ownChanges) setArchives(answer.archives ?? [])
    } catch (error) {
      archivesFault.value = errorMessage(error, '读取视频分析档案失败')
      messages?.error(archivesFault.value)
    } finally {
      if (messages) isLoadingArchives.value = false
    }
  }

  const scope = () => cloudSessionScopeKey(sharedCloudSession.value)
  let owner = scope()
  watch(
    scope,
    (current) => {
      // A sign-in that has run out is mostly renewed by the same author.
      if (!current || current === owner) return
      owner = current
      ownChanges++
      setArchives([])
      void loadArchives()
    },
    { flush: 'sync' },
  )

  async function refreshJobs(messages?: PageMessages): Promise<void> {
    const archiveId = selectedArchiveId.value
    const status = statusFilter.value
    const isCurrent = () => archiveId === selectedArchiveId.value && status === statusFilter.value
    if (!archiveId) return
    if (messages) isRefreshing.value = true
    try {
      const request = toJsonText({ archiveId, status, limit: LISTED_JOBS })
      const answer = await resultOf(platformApi.listVideoAnalysisJobs(request))
      if (!isCurrent()) return
      jobs.value = answer.jobs ?? []
      jobsFault.value = ''
    } catch (error) {
      if (!isCurrent()) return
      jobsFault.value = errorMessage(error, '读取任务失败')
      messages?.error(jobsFault.value)
    } finally {
      if (messages && isCurrent()) isRefreshing.value = false
    }
  }

  function addJobs(archiveId: string, added: readonly VideoAnalysisJob[]): void {
    if (archiveId === selectedArchiveId.value) jobs.value = uniqueBy([...added, ...jobs.value], ({ jobId }) => jobId)
  }

  function leaveArchive(): void {
    selectedArchiveId.value = ''
    jobs.value = []
    jobsFault.value = ''
    isRefreshing.value = false
  }

  async function openArchive(archiveId: string, messages: PageMessages): Promise<void> {
    leaveArchive()
    statusFilter.value = ''
    selectedArchiveId.value = archiveId
    await refreshJobs(messages)
  }

  async function createArchive(messages: PageMessages): Promise<void> {
    const name = newArchiveName.value.trim()
    if (!name) return void messages.warning('请输入档案名称')
    if (isCreatingArchive.value) return
    isCreatingArchive.value = true
    try {
      const { archive } = await resultOf(platformApi.createVideoAnalysisArchive(toJsonText({ name })))
      if (!archive) throw new Error()
      ownChanges++
      archives.value = uniqueBy([archive, ...archives.value], ({ archiveId }) => archiveId)
      newArchiveName.value = ''
      messages.success(`已创建档案「${archive.name}」`)
      void openArchive(archive.archiveId, messages)
    } catch (error) {
      messages.error(errorMessage(error, '创建视频分析档案失败'))
    } finally {
      isCreatingArchive.value = false
    }
  }

  async function deleteArchive({ archiveId, name }: VideoAnalysisArchive, messages: PageMessages): Promise<boolean> {
    deletingArchiveId.value = archiveId
    try {
      const request = toJsonText({ archiveId })
      const { failedBatchCancelCount } = await resultOf(platformApi.deleteVideoAnalysisArchive(request))
      ownChanges++
      setArchives(archives.value.filter((each) => each.archiveId !== archiveId))
      if (failedBatchCancelCount > 0) {
        messages.warning(`已删除档案「${name}」；${failedBatchCancelCount} 个云端批次未确认停止，不影响档案删除。`)
      } else messages.success(`已删除档案「${name}」`)
      return true
    } catch (error) {
      messages.error(errorMessage(error, '删除视频分析档案失败'))
      return false
    } finally {
      deletingArchiveId.value = ''
    }
  }

  async function requestDeleteArchive(
    archive: VideoAnalysisArchive,
    messages: PageMessages,
    confirm: Confirm,
  ): Promise<void> {
    if (archive.isSystem || deletingArchiveId.value) return
    const { name, taskCount, runningCount: running } = archive
    await confirm({
      title: '删除视频分析档案',
      content: [
        `确认删除「${name}」吗？该档案和其中 ${taskCount} 个视频分析任务及结果记录将永久删除，无法恢复。`,
        running > 0 && `其中 ${running} 个进行中任务会一并取消。`,
        '已整理到本地拆书库的知识文档不受影响。',
      ]
        .filter(Boolean)
        .join(''),
      positiveText: '确认删除',
      danger: true,
      accept: () => deleteArchive(archive, messages),
    })
  }

  async function cancelJob(jobId: string, messages: PageMessages): Promise<void> {
    try {
      const answer = await platformApi.cancelVideoAnalysisJob(jobId)
      if (!answer.success) throw new Error(answer.error)
      await refreshJobs()
    } catch (error) {
      messages.error(errorMessage(error, '取消任务失败'))
    }
  }

  return {
    archives,
    selectedArchiveId,
    selectedArchive,
    jobs,
    runningCount,
    isCut: computed(() => jobs.value.length === LISTED_JOBS),
    archivesFault,
    jobsFault,
    statusFilter,
    newArchiveName,
    deletingArchiveId,
    isLoadingArchives,
    isCreatingArchive,
    isRefreshing,
    loadArchives,
    createArchive,
    openArchive,
    leaveArchive,
    requestDeleteArchive,
    refreshJobs,
    addJobs,
    cancelJob,
  }
})
