// Held once for the interface: an upload takes its time, and goes on when the page is left.
import { type Confirm, choose } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { resultOf } from '@renderer/platform/result'
import { useAppStore } from '@renderer/store'
import { toJsonText } from '@shared/channels/video-analysis'
import { CLOUD_VIDEO_MODEL, CLOUD_VIDEO_PROVIDER } from '@shared/settings/cloud-lines'
import { listed } from '@shared/text/listed'
import { errorMessage, uniqueBy } from '@shared/values'
import { isUntold } from '@shared/video-analysis/organize'
import type { PickedVideoFile, VideoAnalysisArchive, VideoAnalysisJob } from '@shared/video-analysis/types'
import { defineStore } from 'pinia'
import { computed, ref, shallowReactive, shallowRef, watch } from 'vue'
import { keepPrompt, readKeptPrompt } from './prompt'
import type { PageMessages } from './requests'
import { isInProgress } from './statuses'
import { useVideoArchives } from './use-video-archives'
import { normalizeVideoModelId, normalizeVideoModels } from './video-models'

// Whoever adds a few episodes picks the whole folder again. What was analysed is paid for only once, unless he wants it.

const isOfUse = (job: VideoAnalysisJob) => isInProgress(job) || (job.status === 'succeeded' && !isUntold(job))

/** Answers the videos to be sent; none when the author thinks better of it. `jobs` are those of the archive. */
async function withoutRepeated(
  { name }: VideoAnalysisArchive,
  files: readonly PickedVideoFile[],
  jobs: readonly VideoAnalysisJob[],
  confirm: Confirm,
): Promise<readonly PickedVideoFile[]> {
  const analysed = new Set(jobs.filter(isOfUse).map(({ originalName }) => originalName))
  const repeated = files.filter(({ fileName }) => analysed.has(fileName))
  const others = files.filter((file) => !repeated.includes(file))
  if (repeated.length === 0) return files

  const named = repeated.map(({ fileName }) => fileName)
  const question = {
    title: '这些视频已经提交过',
    content: `档案“${name}”里已有 ${listed(named, '个视频')}的分析结果，或者正在分析。重新分析会再次计费。`,
  }
  const again = `重新分析 ${repeated.length} 个`
  if (others.length === 0) return (await confirm({ ...question, positiveText: again })) ? files : []
  const answer = await choose(confirm, {
    ...question,
    positiveText: `只提交其余 ${others.length} 个`,
    negativeText: '全部提交',
  })
  return answer === 'positive' ? others : answer ? files : []
}

/** As many as the cloud lists at once. */
const MOST_JOBS = 500

/** Names the step in which a request could not even be made. */
const namedAs = (step: string) => (error: unknown) => {
  throw new Error(`${step}失败：${errorMessage(error, '未知错误')}`)
}

export const useVideoSubmission = defineStore('video-submission', () => {
  const store = useAppStore()
  const library = useVideoArchives()
  /** By archive: the episodes of one work must not be paid for in another. */
  const picks = shallowReactive(new Map<string, readonly PickedVideoFile[]>())
  const picksOf = (archiveId: string) => picks.get(archiveId) ?? []
  const changePicks = (archiveId: string, change: (files: readonly PickedVideoFile[]) => readonly PickedVideoFile[]) =>
    void picks.set(archiveId, change(picksOf(archiveId)))
  const pickedFiles = computed(() => picksOf(library.selectedArchiveId))
  const prompt = ref(readKeptPrompt())
  watch(prompt, keepPrompt)
  const videoModels = shallowRef(normalizeVideoModels())
  const selectedVideoModel = ref(store.appSettings.videoModel)
  /** What the author has picked, which no list that comes later replaces. */
  let pickedModel = ''
  const isPicking = ref(false)
  const isSubmitting = ref(false)
  /** By archive the jobs that it had before a submission whose fate nobody knows. */
  const unanswered = new Map<string, ReadonlySet<string>>()

  function rememberModel(): void {
    store.updateAppSetting('videoProvider', CLOUD_VIDEO_PROVIDER)
    store.updateAppSetting('videoModel', selectedVideoModel.value)
  }

  function pickVideoModel(id: string): void {
    selectedVideoModel.value = pickedModel = id
  }

  async function loadVideoModels(): Promise<void> {
    const answer = await platformApi.fetchDuskmereModels().catch(() => undefined)
    const catalog = answer?.success ? answer.result : undefined
    videoModels.value = normalizeVideoModels(catalog?.videoModels)
    const chosen = normalizeVideoModelId(pickedModel || catalog?.preferredVideoModel || selectedVideoModel.value)
    const isOffered = !catalog || videoModels.value.some(({ value }) => value === chosen)
    selectedVideoModel.value = isOffered ? chosen : CLOUD_VIDEO_MODEL
    rememberModel()
  }

  async function pickFiles(messages: PageMessages): Promise<void> {
    if (isPicking.value) return
    const archiveId = library.selectedArchiveId
    isPicking.value = true
    try {
      const answer = await platformApi.pickVideoFiles()
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      changePicks(archiveId, (files) => uniqueBy([...files, ...answer.files], ({ filePath }) => filePath))
    } catch (error) {
      messages.error(errorMessage(error, '选择视频失败'))
    } finally {
      isPicking.value = false
    }
  }

  const removeFile = (filePath: string) =>
    changePicks(library.selectedArchiveId, (files) => files.filter((file) => file.filePath !== filePath))

  async function listJobs(archiveId: string): Promise<VideoAnalysisJob[]> {
    const request = platformApi.listVideoAnalysisJobs(toJsonText({ archiveId, limit: MOST_JOBS }))
    return (await resultOf(request, '读取任务失败')).jobs ?? []
  }

  /** The jobs that a submission without an answer has made after all: sending it again would be paid for twice. */
  async function findSubmitted(archiveId: string, files: readonly PickedVideoFile[]): Promise<VideoAnalysisJob[]> {
    const earlier = unanswered.get(archiveId)
    if (!earlier) return []
    const names = new Set(files.map(({ fileName }) => fileName))
    const jobs = await listJobs(archiveId)
    unanswered.delete(archiveId)
    return jobs.filter(({ jobId, originalName }) => !earlier.has(jobId) && names.has(originalName))
  }

  /** Asks what the page said when it began, whatever the author writes there during the upload. */
  async function send(archiveId: string, files: readonly PickedVideoFile[]): Promise<VideoAnalysisJob[]> {
    const question = {
      archiveId,
      prompt: prompt.value.trim(),
      videoModelId: selectedVideoModel.value || CLOUD_VIDEO_MODEL,
      generateOptions: ['video_url'],
    }
    const submitted = await findSubmitted(archiveId, files)
    const left = files.filter(({ fileName }) => !submitted.some(({ originalName }) => originalName === fileName))
    if (left.length === 0) return submitted
    const uploads = platformApi.createVideoAnalysisUploads(toJsonText({ archiveId, files: left }))
    const receipts = await resultOf(uploads.catch(namedAs('创建上传任务')), '创建上传任务或上传视频失败')
    const earlier = await listJobs(archiveId)
    unanswered.set(archiveId, new Set(earlier.map(({ jobId }) => jobId)))
    try {
      const submission = platformApi.submitVideoAnalysisJobs(toJsonText({ ...question, files: receipts }))
      const { jobs } = await resultOf(submission.catch(namedAs('提交分析任务')), '提交分析任务失败')
      unanswered.delete(archiveId)
      return [...submitted, ...(jobs ?? [])]
    } catch (error) {
      const made = await findSubmitted(archiveId, left).catch(() => [])
      if (made.length > 0) return [...submitted, ...made]
      throw error
    }
  }

  async function submitJobs(messages: PageMessages, confirm: Confirm): Promise<void> {
    if (isSubmitting.value) return
    const archive = library.selectedArchive
    if (!archive || archive.isSystem) return void messages.warning('请先创建并进入一个视频分析档案')
    if (pickedFiles.value.length === 0) return void messages.warning('请先选择视频文件')
    if (!prompt.value.trim()) return void messages.warning('请输入提示词')
    const { archiveId } = archive
    isSubmitting.value = true
    try {
      // One whose answer was lost is looked for by itself.
      const earlier = unanswered.has(archiveId) ? [] : await listJobs(archiveId)
      const files = await withoutRepeated(archive, picksOf(archiveId), earlier, confirm)
      if (files.length === 0) return
      changePicks(archiveId, () => files)
      const jobs = await send(archiveId, files)
      library.addJobs(archiveId, jobs)
      changePicks(archiveId, (picked) => picked.filter((file) => !files.includes(file)))
      rememberModel()
      messages.success(`已提交 ${jobs.length} 个视频分析任务，结果会在右侧接收区自动出现`)
      await library.refreshJobs()
      await library.loadArchives()
    } catch (error) {
      messages.error(errorMessage(error, '批量提交视频分析失败'))
    } finally {
      isSubmitting.value = false
    }
  }

  return {
    pickedFiles,
    prompt,
    videoModels,
    selectedVideoModel,
    isPicking,
    isSubmitting,
    pickVideoModel,
    loadVideoModels,
    pickFiles,
    removeFile,
    submitJobs,
  }
})
