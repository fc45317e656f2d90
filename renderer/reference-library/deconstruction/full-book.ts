import type { Confirm } from '@renderer/design/confirm'
import {
  hasLongTextService,
  longTextJobs,
  newestJobOver,
  openLongTextJob,
  refreshLongTextJob,
  refreshLongTextJobs,
  startLongTextJob,
} from '@renderer/long-text-decomposition/client'
import { accessOf, isLongTextJobActive } from '@renderer/long-text-decomposition/jobs'
import { useAppStore } from '@renderer/store'
import { countReadings } from '@shared/adaptation/chapter-index'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { errorMessage, trimmedText } from '@shared/values'
import { isAssetBusy, whileAssetBusy } from '../asset-marks'
import { projectIdIfKept, updateReferenceWorkMetadata } from './library-writes'
import { mayOrder } from './may-order'
import type { RunMessages } from './messages'
import { readOriginalText } from './original-text'

const GOALS = ['full-book', 'characters', 'scenes', 'props'] as const
const ORIGINAL = { isUsable: (text: string) => text.trim() !== '', missing: '找不到参考作品原文' }

/** A work made from analysed videos has no text. */
export const isFullBookOffered = ({ isVideoArchive }: ReferenceAssetLibrary) => !isVideoArchive && hasLongTextService()

/** Reactive: the newest job that takes the whole work apart, in whichever project. */
export const fullBookJobOf = (workId: string) => newestJobOver(workId, 'full-book')

/** The job that the work names, unless it or its project is gone, or it belongs to another account. */
async function findRememberedJob(workId: string): Promise<LongTextJobSummary | undefined> {
  const { longTextProjectId, longTextJobId } =
    useAppStore().referenceWorks.find(({ id }) => id === workId)?.metadata ?? {}
  const projectId = projectIdIfKept(trimmedText(longTextProjectId))
  if (!projectId || !longTextJobId) return undefined
  await refreshLongTextJobs(projectId)
  const listed = longTextJobs.value.get(trimmedText(longTextJobId))
  return listed && refreshLongTextJob(accessOf(listed))
}

async function startFullBookJob({ id, title }: ReferenceAssetLibrary, projectId: string): Promise<void> {
  const job = await startLongTextJob(
    {
      projectId,
      referenceWorkId: id,
      title: `完整拆解《${title}》`,
      goals: [...GOALS],
      configuration: { sourceKind: 'reference', referenceWorkId: id, sourceTitle: title },
    },
    { ...useAppStore().appSettings },
  )
  updateReferenceWorkMetadata(id, { longTextJobId: job.id, longTextProjectId: projectId })
}

/** Then the next job takes over what this one has read. */
export function isOfSameModel({ models }: LongTextJobSummary): boolean {
  const { model, modelSelectionMode } = useAppStore().appSettings
  return modelSelectionMode !== 'manual' || models.reading.model === model
}

async function mayReadBook(asset: ReferenceAssetLibrary, messages: RunMessages, confirm: Confirm): Promise<boolean> {
  const { title } = asset
  const count = countReadings((await readOriginalText(asset, messages, ORIGINAL)).trim(), GOALS.length)
  return mayOrder(confirm, count, {
    title: '完整拆书',
    content: `《${title}》会逐章通读，约计费 ${count} 次 AI 调用。中途可以暂停，读完的部分不再计费。`,
    positiveText: '开始拆书',
  })
}

/** 完整拆书: opens the job of the work, or starts one. A job that still runs is opened also when a new one is wanted. */
export async function handleAiDeepAnalyze(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  confirm: Confirm,
  startsNew = false,
): Promise<void> {
  if (isAssetBusy('full-job')) return
  const store = useAppStore()
  await whileAssetBusy('full-job', asset.id, async () => {
    try {
      const job = fullBookJobOf(asset.id) ?? (await findRememberedJob(asset.id))
      if (job && (!startsNew || isLongTextJobActive(job))) return openLongTextJob(job.id)
      const projectId = job?.projectId ?? store.selectedProjectId
      if (!projectId) messages.info('请先选择所属项目，再开始完整拆书。参考作品成果会保留在参考知识库中。')
      else if ((job && isOfSameModel(job)) || (await mayReadBook(asset, messages, confirm)))
        await startFullBookJob(asset, projectId)
    } catch (error) {
      messages.error(errorMessage(error, '完整拆书启动失败'))
    }
  })
}
