// How far the adaptation of each work is.
import { hasLongTextService, newestJobOver } from '@renderer/long-text-decomposition/client'
import { platformApi } from '@renderer/platform/api'
import { accountResets } from '@renderer/store/account-resets'
import type { AdaptationRunSummary } from '@shared/adaptation/run-types'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import type { LongTextJobStatus } from '@shared/long-text-decomposition/vocabulary'
import { shallowRef } from 'vue'

const MARKS = {
  completed: { label: '已完成', fill: 'full', tone: 'success' },
  running: { label: '拆解中', fill: 'busy', tone: 'primary' },
  'waiting-user': { label: '待你确认', fill: 'half', tone: 'warning' },
  failed: { label: '上次失败', fill: 'failed', tone: 'danger' },
  canceled: { label: '已暂停', fill: 'half', tone: 'neutral' },
  draft: { label: '未开始', fill: 'empty', tone: 'neutral' },
} as const
/**
 * Shown for a status without an entry above, so an unknown one still gets a mark.
 */
const OTHER_MARK = { label: '已有结果', fill: 'half', tone: 'neutral' } as const

export function adaptationRunMark({
  status,
  cardCount,
  stageCount,
}: Pick<AdaptationRunSummary, 'status' | 'cardCount' | 'stageCount'>) {
  // Searching the entries matches only keys listed in `MARKS`; indexing with a free string such as
  // 'toString' would find an inherited member instead.
  const mark = Object.entries(MARKS).find(([known]) => known === status)?.[1] ?? OTHER_MARK
  // A failed run with 0 cards and 3 stages adds up to 3, so the label speaks of partial results,
  // while the fill and the danger tone stay.
  return status === 'failed' && cardCount + stageCount > 0 ? { ...mark, label: '有部分结果' } : mark
}

const TIME = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'short', timeStyle: 'short' })

/**
 * `updatedAt` must be a date that can be parsed, since `format` throws a RangeError on an invalid
 * one.
 */
export function adaptationRunMeta({
  cardCount,
  updatedAt,
}: Pick<AdaptationRunSummary, 'cardCount' | 'updatedAt'>): string {
  return `${cardCount > 0 ? `${cardCount} 张卡` : '暂无剧情卡'} · ${TIME.format(new Date(updatedAt))}`
}

/**
 * A shallow ref notices only a new map, so it has to be replaced whole; a `set` on the held map
 * would update no view.
 */
const summaries = shallowRef<ReadonlyMap<string, AdaptationRunSummary>>(new Map())
// Summaries of one account must not show up under the next.
accountResets.add(() => (summaries.value = new Map()))

/** Only prose can be adapted, and only where long jobs can run. */
export const isAdaptable = ({ sourceForm, isEpisodeOutline }: ReferenceAssetLibrary) =>
  sourceForm !== 'screenplay' && !isEpisodeOutline && hasLongTextService()

/**
 * A status left out here does not count as an end, and the run goes on showing as 'running'.
 */
const STATUS_AFTER_JOB: Partial<Record<LongTextJobStatus, keyof typeof MARKS>> = {
  awaiting_review: 'waiting-user',
  completed: 'waiting-user',
  paused: 'canceled',
  cancelled: 'canceled',
  blocked: 'failed',
  failed: 'failed',
}

/** The latest run of the work. Reactive. */
export function adaptationRunOf(asset: ReferenceAssetLibrary): AdaptationRunSummary | undefined {
  const run = isAdaptable(asset) ? summaries.value.get(asset.id) : undefined
  // Only 'running' can be out of date in this way; any other status is taken as stored.
  if (run?.status !== 'running') return run
  // It learns that its job has ended only when its page opens.
  const job = newestJobOver(asset.id, 'adaptation')
  // A stored 'running' whose newest job is 'paused' comes out as 'canceled'. The result is a copy,
  // so the held summary does not change.
  return { ...run, status: (job && STATUS_AFTER_JOB[job.status]) ?? run.status }
}

/** A failure leaves the summaries as they are: they are an extra of the page. */
export async function refreshAdaptationRunSummaries(): Promise<void> {
  const answer = await platformApi.listAdaptationRunSummaries().catch(() => undefined)
  // A rejected call has become undefined above, so it is passed over here just like an
  // unsuccessful answer. If a work comes twice, the later summary wins.
  if (answer?.success) summaries.value = new Map(answer.result.map((each) => [each.referenceWorkId, each]))
}
