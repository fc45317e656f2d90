// What the automatic import tells the panels.
import type { AssetAutoReceipt, AssetExtractionType } from '@shared/extraction/types'
import { computed, ref, shallowReactive } from 'vue'
import { longTextJobs } from '../client'
import { acknowledgedResultId, assetGoalsOf } from '../jobs'

const TYPE_NAMES = { characters: '人物', scenes: '场景', props: '道具' }

/** By job and type; `drafts` is the failure to read the saved reviews. A type that failed waits for a retry. */
export const importFailures = shallowReactive(
  new Map<string, Partial<Record<AssetExtractionType | 'drafts', string>>>(),
)
/** The imports that have finished while this page runs. */
export const readyReceipts = shallowReactive(new Set<string>())
/** Rises with the scope and with every receipt that becomes ready. */
export const assetAutoImportRevision = ref(0)
export const retryRequest = ref<{ jobId: string }>()

export function receiptKey(projectId: string, assetType: AssetExtractionType, receipt?: AssetAutoReceipt): string {
  return JSON.stringify([projectId, assetType, receipt?.jobId, receipt?.resultId])
}

export function isAssetAutoReceiptReady(projectId: string, assetType: AssetExtractionType, receipt: AssetAutoReceipt) {
  return readyReceipts.has(receiptKey(projectId, assetType, receipt))
}

export function retryAssetAutoImport(jobId: string): void {
  importFailures.delete(jobId)
  retryRequest.value = { jobId }
}

/** By job. Only what still stands in the way is told. */
export const assetAutoImportErrors = computed(() => {
  const errors = new Map<string, string>()
  for (const [jobId, failures] of importFailures) {
    const job = longTextJobs.value.get(jobId)
    if (job?.status !== 'awaiting_review') continue
    const open = assetGoalsOf(job).filter((type) => !acknowledgedResultId(job, type))
    const texts = open.map((type) => failures[type] && `${TYPE_NAMES[type]}：${failures[type]}`)
    const text = [open.length > 0 && failures.drafts, ...texts].filter(Boolean).join('；')
    if (text) errors.set(jobId, text)
  }
  return errors
})
