import {
  longTextJobs,
  openLongTextJob,
  refreshLongTextJobs,
  startLongTextJob,
} from '@renderer/long-text-decomposition/client'
import {
  AUTO_IMPORT_POLICY,
  findConflictingProjectAssetJob,
  isLongTextJobActive,
  projectAssetJobs,
} from '@renderer/long-text-decomposition/jobs'
import type { AppStore } from '@renderer/store'
import { type AssetExtractionType, assetExtractionTypes } from '@shared/extraction/types'
import { ASSET_EXTRACTION_LABELS } from '@shared/extraction/view'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { buildJobContext } from './contexts'
import type { ExtractionStartInput } from './types'

/** The start has opened the job that holds its types. The message tells what to do there. */
export class OccupiedError extends Error {
  constructor(job: LongTextJobSummary) {
    const advice =
      job.status === 'awaiting_review' ? '请先完成候选审核。' : '若要重新提取，请在任务详情点击“取消任务并释放占用”。'
    super(`已切换到占用任务。${advice}`)
  }
}

async function assertFree(store: AppStore, projectId: string, goals: readonly AssetExtractionType[]): Promise<void> {
  const isAll = goals.length > 1
  await store.ensureAssetExtractionReviewsLoaded()
  if (isAll && goals.some((goal) => store.waitingExtractionReview(goal)))
    throw new Error('请先完成角色、场景、道具中已保存的候选审核，再开始一轮全部资产提取')
  await refreshLongTextJobs(projectId)
  const jobs = [...longTextJobs.value.values()]
  const active = isAll ? projectAssetJobs(jobs, projectId, goals).find(isLongTextJobActive) : undefined
  const occupying = active ?? findConflictingProjectAssetJob(jobs, projectId, goals)
  if (!occupying) return
  openLongTextJob(occupying.id)
  throw active ? new Error('项目已有资产提取任务正在执行，请先查看该任务') : new OccupiedError(occupying)
}

export async function startAssetJob(
  store: AppStore,
  goals: readonly AssetExtractionType[],
  { mode, chapters, chapterIds, targetedAsset }: ExtractionStartInput,
): Promise<LongTextJobSummary> {
  const projectId = store.selectedProjectId
  await assertFree(store, projectId, goals)
  if (projectId !== store.selectedProjectId) throw new Error('项目已切换，请重新开始提取')

  const wanted = chapterIds && new Set(chapterIds)
  const source = chapters.filter(({ id }) => wanted?.has(id) ?? true)
  const isWhole = goals.length === assetExtractionTypes.length
  const subject = isWhole ? '全部资产' : goals.map((goal) => ASSET_EXTRACTION_LABELS[goal]).join('、')
  const action = targetedAsset ? `补漏：${targetedAsset.name}` : '提取'
  const configuration = {
    ...buildJobContext(store, goals),
    targetedAsset,
    sourceKind: 'project',
    assetType: goals.length > 1 ? 'all' : goals[0],
    // Also of a whole book: a chapter that is added during a pause is no change of the job's text.
    sourceChapterIds: source.map(({ id }) => id),
    assetExtractionMode: mode,
    autoDescriptionMode: false,
    assetImportPolicy: AUTO_IMPORT_POLICY,
  }
  const title = `${subject}${action} · ${store.currentProject?.title ?? ''}`
  return startLongTextJob({ projectId, title, goals, chapters: source, configuration }, { ...store.appSettings })
}
