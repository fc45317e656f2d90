import { type AppStore, useAppStore } from '@renderer/store'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { ASSET_EXTRACTION_LABELS, type ExtractionChapter } from '@shared/extraction/view'
import { useMessage } from 'naive-ui'
import { useResumableAssetExtraction } from './handle'
import type { AssetExtractionHandle, ExtractionReview, ExtractionStartInput } from './types'

export type AssetExtraction = ReturnType<typeof useAssetExtraction<ExtractionReview>>

/** Without `chapterIds` all saved chapters are read, or those that the mode asks for. */
interface StartChoice extends Pick<ExtractionStartInput, 'mode' | 'targetedAsset' | 'chapterIds'> {
  allAssets?: boolean
}

/** Those that are new or changed for any of the types. */
export function pendingChapters<Chapter extends ExtractionChapter>(
  store: AppStore,
  types: readonly AssetExtractionType[],
  chapters: readonly Chapter[],
): Chapter[] {
  const pending = new Set(types.flatMap((type) => store.getPendingAssetExtractionChapters(type, chapters)))
  return chapters.filter((chapter) => pending.has(chapter))
}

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
  async function start({ mode, allAssets, targetedAsset, chapterIds }: StartChoice): Promise<boolean> {
    if (job.busy.value) return false
    const projectId = store.selectedProjectId
    await review.ensureLoaded()
    if (review.isWaiting.value) return refuse('info', '请先审核已保存的候选；未完成任务可点击继续任务')
    await review.clearEmptyDraft()
    const chapters = await job.chapters()
    if (projectId !== store.selectedProjectId) throw new Error('项目已切换，请重新开始提取')
    if (!chapters.length) return refuse('warning', '当前项目还没有可扫描的正文')
    const types = allAssets ? assetExtractionTypes : [assetType]
    const isIncremental = mode === 'incremental'
    // A kind for which all was read is neither paid for nor reviewed again.
    const goals = isIncremental ? types.filter((type) => pendingChapters(store, [type], chapters).length) : types
    const wanted = isIncremental ? pendingChapters(store, goals, chapters) : chapters
    const chosen = wanted.filter(({ id }) => chapterIds?.includes(id) ?? true)
    if (!chosen.length) return refuse('info', '没有新增或改动过的正文需要提取')
    await job.start({ mode, chapters, chapterIds: chosen.map(({ id }) => id), targetedAsset }, goals)
    return true
  }

  return { assetType, label: ASSET_EXTRACTION_LABELS[assetType], job, review, start }
}
