// Puts the certain assets of finished jobs into the open project, one job and one type at a time.
import { useAppStore } from '@renderer/store'
import { assetAutoScope } from '@renderer/store/assets/auto-import'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { errorMessage } from '@shared/values'
import { computed, onScopeDispose, watch } from 'vue'
import { hasLongTextService, longTextJobs } from '../client'
import { acknowledgedResultId, usesAutoImport } from '../jobs'
import { assetAutoImportRevision, importFailures, readyReceipts, retryRequest } from './import-state'

export function useAssetAutoImport(): void {
  if (!hasLongTextService()) return
  const store = useAppStore()
  const projectId = computed(() =>
    store.isCurrentAssetAutoProject(store.selectedProjectId) ? store.selectedProjectId : '',
  )
  let scope = new AbortController()
  let assetVersion = 0
  let isWanted = false
  let isDraining = false

  function isOpen(jobId: string, type: AssetExtractionType): boolean {
    const job = longTextJobs.value.get(jobId)
    if (job?.projectId !== projectId.value || job.status !== 'awaiting_review') return false
    return usesAutoImport(job) && job.goals.includes(type) && !acknowledgedResultId(job, type)
  }

  /** A project keeps one draft and one receipt of a type, so another job's must be done with first. */
  function isEligible(jobId: string, type: AssetExtractionType): boolean {
    const draft = store.waitingExtractionReview(type)
    const before = store.assetAutoReceipt(type)
    const isAfterAnother = before && before.jobId !== jobId && isOpen(before.jobId, type)
    return isOpen(jobId, type) && !isAfterAnother && (!draft || draft.runId === jobId)
  }

  function record(jobId: string, what: AssetExtractionType | 'drafts', message: string): void {
    importFailures.set(jobId, { ...importFailures.get(jobId), [what]: message })
  }

  async function importType(jobId: string, assetType: AssetExtractionType, round: AbortSignal): Promise<void> {
    const job = longTextJobs.value.get(jobId)
    if (!job || round.aborted || !isEligible(jobId, assetType) || importFailures.get(jobId)?.[assetType]) return
    const eligibility = new AbortController()
    const signal = AbortSignal.any([round, eligibility.signal])
    const stopWatching = watch(
      () => isEligible(jobId, assetType),
      () => eligibility.abort(),
      { flush: 'sync' },
    )
    try {
      const { processType } = await import('./import-type')
      await processType({ store, job, assetType, signal, assetVersion: () => assetVersion })
    } catch (error) {
      if (!signal.aborted) record(jobId, assetType, errorMessage(error, '自动入库失败'))
    } finally {
      stopWatching()
    }
  }

  async function importJob(jobId: string, round: AbortSignal): Promise<void> {
    if (!assetExtractionTypes.some((type) => isOpen(jobId, type))) return
    try {
      await store.ensureAssetExtractionReviewsLoaded()
    } catch (error) {
      if (!round.aborted) record(jobId, 'drafts', errorMessage(error))
      return
    }
    if (importFailures.get(jobId)?.drafts) record(jobId, 'drafts', '')
    // In this order, so that a prop finds its holder and its place.
    for (const assetType of assetExtractionTypes) await importType(jobId, assetType, round)
  }

  async function drain(): Promise<void> {
    isWanted = true
    if (isDraining) return
    isDraining = true
    while (isWanted && !scope.signal.aborted) {
      isWanted = false
      const round = scope.signal
      if (assetAutoScope.value) for (const jobId of longTextJobs.value.keys()) await importJob(jobId, round)
    }
    isDraining = false
  }

  function closeScope(): void {
    scope.abort()
    importFailures.clear()
    readyReceipts.clear()
    assetAutoImportRevision.value++
  }

  function openScope(): void {
    closeScope()
    scope = new AbortController()
  }

  // Of chapters only ids and titles count, or every keystroke would throw a plan away.
  const assets = [
    () => store.characters,
    () => store.sceneFamilies,
    () => store.sceneLocations,
    () => store.propItems,
    () => store.chapters.map(({ id, title }) => `${id}:${title}`).join('\n'),
  ]
  const draftRuns = () => assetExtractionTypes.map((type) => store.waitingExtractionReview(type)?.requestId).join()
  watch(assets, () => assetVersion++, { flush: 'sync' })
  watch([projectId, assetAutoScope], openScope, { flush: 'sync' })
  watch([projectId, assetAutoScope, longTextJobs, retryRequest, draftRuns, ...assets], drain, { immediate: true })
  onScopeDispose(closeScope)
}
