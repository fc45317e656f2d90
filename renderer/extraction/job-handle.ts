import { assetAutoImportRevision } from '@renderer/long-text-decomposition/assets/import-state'
import { createLongTextExtractionView } from '@renderer/long-text-decomposition/assets/projection'
import type { FinalAssetReview } from '@renderer/long-text-decomposition/assets/results'
import {
  acceptLongTextJob,
  controlLongTextJob,
  longTextCommand,
  longTextJobs,
  openLongTextJob,
  refreshLongTextJob,
  refreshLongTextJobs,
} from '@renderer/long-text-decomposition/client'
import {
  accessOf,
  acknowledgedResultId,
  isLongTextJobActive,
  projectAssetJobs,
  RESUMABLE_JOB_STATES,
} from '@renderer/long-text-decomposition/jobs'
import { longTextPhaseLabel } from '@renderer/long-text-decomposition/labels'
import { readJobChapters, readLongTextProjectChapters } from '@renderer/long-text-decomposition/project-chapters'
import { useAppStore } from '@renderer/store'
import { assetExtractionReviewEngine } from '@shared/extraction/review/draft'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { errorMessage } from '@shared/values'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { readJobCandidates } from './job-candidates'
import { startAssetJob } from './job-start'
import type { AssetExtractionHandle, ExtractionReview, ExtractionStartInput } from './types'

/** Follows the open project's long-text job of one asset type, and hands its candidates to `publish` once. */
export function useJobExtraction(
  assetType: AssetExtractionType,
  publish: ExtractionReview['publish'],
): AssetExtractionHandle {
  const store = useAppStore()
  const boundId = ref('')
  const job = computed(() => longTextJobs.value.get(boundId.value))
  /** The candidates that are in the review draft. */
  const applied = shallowRef<FinalAssetReview>()
  const notice = ref('')
  /** While this is set nothing is published; `resume` tries again. */
  const projectionError = ref('')
  const starting = ref(false)
  let queue = Promise.resolve()
  /** Rises with every binding, and makes work for the one before stop. */
  let generation = 0
  let disposed = false

  const draft = () => store.waitingExtractionReview(assetType)
  const isAcknowledged = (summary: LongTextJobSummary) => acknowledgedResultId(summary, assetType) !== ''
  const isLive = (summary?: LongTextJobSummary): summary is LongTextJobSummary =>
    !!summary && !isAcknowledged(summary) && summary.status !== 'cancelled' && summary.status !== 'failed'

  async function project(isCurrent: () => boolean): Promise<void> {
    await store.ensureAssetExtractionReviewsLoaded()
    const summary = job.value
    if (!isCurrent() || projectionError.value || !isLive(summary) || !summary.counts.saved) return
    const review = await readJobCandidates(summary, assetType, store.assetAutoReceipt(assetType), applied.value)
    if (!isCurrent() || !review || review === applied.value || !isLive(job.value)) return
    if (draft() && draft()?.runId !== summary.id) {
      notice.value = '另有已保存的待审核候选，请先完成该批审核。新成果保留在任务详情中。'
      return
    }
    await publish(createLongTextExtractionView(summary, assetType, review))
    if (!isCurrent()) return
    applied.value = review
    notice.value = ''
  }

  function enqueue(): Promise<void> {
    const queued = generation
    const isCurrent = () => !disposed && queued === generation
    queue = queue
      .then(() => project(isCurrent))
      .catch((error) => {
        if (isCurrent()) projectionError.value = `候选审核恢复失败：${errorMessage(error)}`
      })
    return queue
  }

  function bind(jobId: string): void {
    if (jobId === boundId.value) return
    generation++
    boundId.value = jobId
    applied.value = undefined
    notice.value = projectionError.value = ''
  }

  /** The job of the draft that waits; without a draft the newest whose result is not taken over yet. */
  function bindWaitingJob(): void {
    if (disposed || starting.value) return
    const jobs = projectAssetJobs(longTextJobs.value.values(), store.selectedProjectId, [assetType])
    const ofDraft = jobs.find(({ id }) => id === draft()?.runId)
    const next = ofDraft ?? (draft() || isLive(job.value) ? undefined : jobs.find((one) => !isAcknowledged(one)))
    if (next) bind(next.id)
  }

  async function refresh(): Promise<void> {
    const projectId = store.selectedProjectId
    if (disposed || !projectId) return
    notice.value = ''
    try {
      await (job.value ? refreshLongTextJob(accessOf(job.value)) : refreshLongTextJobs(projectId))
      await store.ensureAssetExtractionReviewsLoaded()
    } catch (error) {
      if (projectId === store.selectedProjectId) notice.value = errorMessage(error, '无法读取提取进度')
      throw error
    }
    bindWaitingJob()
    await enqueue()
  }

  async function start(input: ExtractionStartInput, goals: readonly AssetExtractionType[] = [assetType]) {
    if (starting.value) return
    starting.value = true
    try {
      const started = await startAssetJob(store, goals, input)
      if (started.projectId === store.selectedProjectId && goals.includes(assetType)) bind(started.id)
    } finally {
      starting.value = false
    }
  }

  async function resume(): Promise<void> {
    projectionError.value = ''
    await refresh()
    const summary = job.value
    if (!summary) throw new Error('未找到可继续的新版资产提取任务')
    // Of a job that has ended, only the way of its candidates into the review is tried again.
    if (!RESUMABLE_JOB_STATES.includes(summary.status)) return
    // There its author is asked, and can say no.
    if (summary.configuration.targetedConsent === 'asked') return openLongTextJob(summary.id)
    const chapters = await readJobChapters(store, summary)
    if (boundId.value !== summary.id) throw new Error('项目或提取任务已变化，请重新继续')
    // The panel also tells why the job does not go on, and what its author can do about it.
    await controlLongTextJob(accessOf(summary), { operation: 'resume' }, { chapters }).finally(() =>
      openLongTextJob(summary.id),
    )
  }

  async function acknowledge(runId: string | undefined): Promise<void> {
    // Nobody waits for the review of an earlier run, or of a job that was cancelled or is gone.
    if (!runId || assetExtractionReviewEngine({ runId }) === 'legacy') return
    const projectId = store.selectedProjectId
    if (!longTextJobs.value.has(runId)) await refreshLongTextJobs(projectId)
    await enqueue()
    const summary = longTextJobs.value.get(runId)
    if (projectId === store.selectedProjectId && !isLive(summary)) return
    if (!summary || runId !== boundId.value) throw new Error('项目或提取任务已变化，请切回来源项目后重试保存')
    const resultId = applied.value?.resultId
    if (projectionError.value || !resultId) throw new Error('审核候选尚未保存，请先重试恢复')
    acceptLongTextJob(
      await longTextCommand({ operation: 'acknowledge-assets', ...accessOf(summary), assetType, resultId }),
    )
  }

  function followProject(): void {
    bind('')
    // A new project replaces the panel of the one before, and may not be stored yet when that asks.
    refresh().catch((error) => disposed || console.error('[asset-extraction]', error))
  }

  const draftRun = () => draft()?.runId
  watch([longTextJobs, draftRun], bindWaitingJob)
  watch([boundId, () => job.value?.revision, assetAutoImportRevision, draftRun], enqueue)
  watch(() => store.selectedProjectId, followProject, { immediate: true, flush: 'sync' })
  onScopeDispose(() => (disposed = true))

  const run = computed(() => {
    if (!job.value) return undefined
    const isDone = isAcknowledged(job.value)
    const view = createLongTextExtractionView(job.value, assetType, isDone ? undefined : applied.value)
    return isDone ? { ...view, status: 'completed' as const } : view
  })
  const progress = (word: (saved: number, total: number, phase: string) => string) =>
    computed(() =>
      job.value ? word(job.value.counts.saved, job.value.counts.total, longTextPhaseLabel(job.value.phase)) : '',
    )

  return {
    run,
    backgroundJob: job,
    recoveryError: computed(() => projectionError.value || notice.value),
    busy: computed(() => starting.value || (!!job.value && isLongTextJobActive(job.value))),
    resumable: computed(() => !!job.value && RESUMABLE_JOB_STATES.includes(job.value.status)),
    progressText: progress((saved, total, phase) => `已保存 ${saved} / ${total} 个已计划单元 · ${phase}`),
    chapters: () => readLongTextProjectChapters(store, store.selectedProjectId),
    start,
    resume,
    async pause() {
      if (job.value) await controlLongTextJob(accessOf(job.value), { operation: 'pause' })
    },
    acknowledge,
    refresh,
    openTask: () => job.value && openLongTextJob(job.value.id),
  }
}
