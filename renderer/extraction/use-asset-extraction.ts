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

/**
 * What is new or changed, and the types to look for in it. A type for which nearly all of that was read before waits for
 * an extraction of its own, or it would be paid for and reviewed a second time.
 */
export function pendingExtraction(
  store: AppStore,
  types: readonly AssetExtractionType[],
  chapters: readonly ExtractionChapter[],
) {
  const countOf = (type: AssetExtractionType) => store.getPendingAssetExtractionChapters(type, chapters).length
  const all = pendingChapters(store, types, chapters).length
  const goals = types.filter((type) => countOf(type) > 0 && countOf(type) * types.length >= all)
  /** Nothing was read for any of them yet. */
  const isFirst = types.every((type) => countOf(type) === chapters.length)
  return { goals, chapters: pendingChapters(store, goals, chapters), isFirst }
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
    const wanted = mode === 'incremental' ? pendingExtraction(store, types, chapters) : { goals: types, chapters }
    const chosen = wanted.chapters.filter(({ id }) => chapterIds?.includes(id) ?? true)
    if (!chosen.length) return refuse('info', '没有新增或改动过的正文需要提取')
    await job.start({ mode, chapters, chapterIds: chosen.map(({ id }) => id), targetedAsset }, wanted.goals)
    return true
  }

  return { assetType, label: ASSET_EXTRACTION_LABELS[assetType], job, review, start }
}
