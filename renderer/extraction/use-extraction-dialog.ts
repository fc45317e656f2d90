import { useConfirm } from '@renderer/design/confirm'
import { longTextJobs, openLongTextJob, refreshLongTextJobs } from '@renderer/long-text-decomposition/client'
import { acknowledgedResultId, findConflictingProjectAssetJob } from '@renderer/long-text-decomposition/jobs'
import { readLongTextProjectChapters } from '@renderer/long-text-decomposition/project-chapters'
import { type AppStore, useAppStore } from '@renderer/store'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import type { AssetExtractionMode, ExtractionChapter } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import { doubleReadingQuestion, isDecompositionReading } from './double-reading'
import type { EpisodeAssetGapRequest } from './gap'
import { unifiedAssetExtractionEnabled } from './handle'
import { OccupiedError } from './job-start'
import { type AssetExtraction, pendingExtraction } from './use-asset-extraction'
import { useTargetSearch } from './use-target-search'

interface Blocker {
  goal: AssetExtractionType
  status: string
  /** The job to open; without one the way leads to the goal's panel. */
  jobId?: string
}

function blockerOf(store: AppStore, goal: AssetExtractionType): Blocker | undefined {
  const draft = store.waitingExtractionReview(goal)
  if (draft) {
    const job = longTextJobs.value.get(draft.runId ?? '')
    if (job && acknowledgedResultId(job, goal)) return { goal, status: '已确认 · 草稿待清理' }
    return { goal, status: '待审核草稿', jobId: job?.status === 'awaiting_review' ? job.id : undefined }
  }
  const job = findConflictingProjectAssetJob(longTextJobs.value.values(), store.selectedProjectId, [goal])
  return job && { goal, status: job.status === 'awaiting_review' ? '待审核' : '已有任务占用', jobId: job.id }
}

/**
 * The checks before a start. Each opening is one load, and what an earlier one answers late is dropped.
 * With a `gap` only its asset is looked for, and only in its episode.
 */
export function useExtractionDialog(
  { assetType, job, review, start }: AssetExtraction,
  show: Ref<boolean>,
  gap: () => EpisodeAssetGapRequest | undefined,
) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const desktop = unifiedAssetExtractionEnabled()
  /** Undefined until the author chooses. */
  const chosenMode = ref<AssetExtractionMode>()
  const wantsAllAssets = ref(true)
  const chapters = shallowRef<ExtractionChapter[]>([])
  const isLoading = ref(false)
  const isSubmitting = ref(false)
  const loadError = ref('')
  const startError = ref('')
  const search = useTargetSearch(
    () => store.selectedProjectId,
    () => chapters.value,
  )
  let generation = 0

  const isGapFill = computed(() => chosenMode.value === 'gap-fill')
  const allAssets = computed(() => desktop && !isGapFill.value && wantsAllAssets.value)
  const goals = computed(() => (allAssets.value ? assetExtractionTypes : [assetType]))
  const pending = computed(() => pendingExtraction(store, goals.value, chapters.value))
  /** Nobody should pay for a whole book again by pressing the button in front of him. */
  const mode = computed({
    get: () => chosenMode.value ?? (pending.value.isFirst ? 'full' : 'incremental'),
    set: (chosen) => (chosenMode.value = chosen),
  })
  const blockers = computed(() => goals.value.flatMap((goal) => blockerOf(store, goal) ?? []))
  const isReady = computed(() => chapters.value.length > 0 && !isSubmitting.value && !blockers.value.length)
  const canStart = computed(
    () => isReady.value && !job.busy.value && (!isGapFill.value || !!search.location.value?.chapterIds.length),
  )

  function reset(): void {
    chosenMode.value = undefined
    wantsAllAssets.value = true
    search.reset()
  }

  function readChapters(): Promise<ExtractionChapter[]> {
    const episode = gap()
    return episode ? readLongTextProjectChapters(store, episode.projectId, [episode.chapterId]) : job.chapters()
  }

  async function load(): Promise<void> {
    const loading = ++generation
    chapters.value = []
    loadError.value = startError.value = ''
    isSubmitting.value = false
    isLoading.value = show.value
    if (!show.value) return
    try {
      const jobs = desktop && refreshLongTextJobs(store.selectedProjectId)
      const [saved] = await Promise.all([readChapters(), review.ensureLoaded(), jobs])
      if (loading !== generation) return
      chapters.value = saved
      if (!saved.length)
        loadError.value = gap() ? '本集没有可用的已保存正文，请保存本集正文后重试。' : '当前项目还没有已保存的正文。'
    } catch (error) {
      if (loading !== generation) return
      loadError.value = errorMessage(error, '无法读取正文')
    }
    isLoading.value = false
  }

  function refused(error: unknown): void {
    if (error instanceof OccupiedError) {
      show.value = false
      message.warning(error.message)
    } else startError.value = errorMessage(error, '提取任务操作失败')
  }

  function readChapterIds(): string[] {
    if (isGapFill.value) return search.location.value?.chapterIds ?? []
    return (mode.value === 'incremental' ? pending.value.chapters : chapters.value).map(({ id }) => id)
  }

  async function mayRead(): Promise<boolean> {
    const isRead = desktop && (await isDecompositionReading(store.selectedProjectId, readChapterIds()))
    return !isRead || confirm(doubleReadingQuestion('“资产拆解”'))
  }

  async function submit(): Promise<void> {
    if (!canStart.value) return
    const submitting = generation
    isSubmitting.value = true
    startError.value = ''
    try {
      if (!(await mayRead())) {
        isSubmitting.value = false
        return
      }
      const targetedAsset = isGapFill.value ? search.request.value : undefined
      const episode = gap()
      const chapterIds = episode && [episode.chapterId]
      const hasStarted = await start({ mode: mode.value, allAssets: allAssets.value, targetedAsset, chapterIds })
      if (hasStarted && submitting === generation) {
        chosenMode.value = undefined
        show.value = false
      }
    } catch (error) {
      if (submitting === generation) refused(error)
    }
    if (submitting === generation) isSubmitting.value = false
  }

  function follow({ goal, jobId }: Blocker): void {
    show.value = false
    if (jobId) openLongTextJob(jobId)
    else if (goal === assetType) review.open()
    else store.setPanel(goal)
  }

  watch(
    gap,
    (episode, before) => {
      if (!episode && !before) return
      reset()
      if (!episode) return
      mode.value = 'gap-fill'
      // A named chapter is read even where the text calls the asset otherwise.
      Object.assign(search.form, { name: episode.name, chapterIds: [episode.chapterId] })
    },
    { immediate: true },
  )
  watch([show, gap], load, { immediate: true })
  watch([mode, wantsAllAssets, search.request], () => (startError.value = ''))
  watch(
    () => store.selectedProjectId,
    () => {
      show.value = false
      reset()
    },
  )

  const changed = computed(() => pending.value.chapters)
  return {
    ...{ desktop, mode, wantsAllAssets, chapters, changed, search, blockers },
    ...{ isLoading, isSubmitting, isReady, loadError, startError, canStart, load, submit, follow },
  }
}
