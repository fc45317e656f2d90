import { useAppStore } from '@renderer/store'
import type { AssetExtractionType } from '@shared/extraction/types'
import { ASSET_EXTRACTION_LABELS, type AssetExtractionMode } from '@shared/extraction/view'
import { useMessage } from 'naive-ui'
import { buildExtractionContext } from './contexts'
import { useResumableAssetExtraction } from './handle'
import type { AssetExtractionHandle, ExtractionReview } from './types'

export type AssetExtraction = ReturnType<typeof useAssetExtraction<ExtractionReview>>

/** A panel's way from the text to its review. Hand the result to `AssetPanel`. */
export function useAssetExtraction<Review extends ExtractionReview>(
  assetType: AssetExtractionType,
  useReview: (job: AssetExtractionHandle) => Review,
) {
  const store = useAppStore()
  const message = useMessage()
  const job = useResumableAssetExtraction(assetType, (view) => review.publish(view))
  const review = useReview(job)

  function refuse(tone: 'info' | 'warning', text: string): false {
    message[tone](text)
    return false
  }

  /** Answers whether a run has started. */
  async function start(mode: AssetExtractionMode): Promise<boolean> {
    if (job.busy.value) return false
    const projectId = store.selectedProjectId
    await review.ensureLoaded()
    if (review.isWaiting.value) return refuse('info', '请先审核已保存的候选；未完成任务可点击继续任务')
    await review.clearEmptyDraft()
    const chapters = await job.chapters()
    if (projectId !== store.selectedProjectId) throw new Error('项目已切换，请重新开始提取')
    if (!chapters.length) return refuse('warning', '当前项目还没有可扫描的正文')
    const chosen = mode === 'incremental' ? store.getPendingAssetExtractionChapters(assetType, chapters) : chapters
    if (!chosen.length) return refuse('info', '没有新增或改动过的正文需要提取')
    const context = buildExtractionContext(store, assetType)
    await job.start({ mode, chapters, chapterIds: chosen.map(({ id }) => id), context })
    return true
  }

  return { assetType, label: ASSET_EXTRACTION_LABELS[assetType], job, review, start }
}
