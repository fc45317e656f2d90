// What the batches of a short drama have in common: which episodes, in which order, and how each has ended.

import { runSeries } from '@renderer/ai/series'
import { endBatchWarning, warnOfBatch } from '@renderer/design/batch-warnings'
import type { AppStore } from '@renderer/store'
import type { AiTaskInput } from '@renderer/store/ai-tasks'
import { runConcurrent } from '@shared/async/run-concurrent'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import { isTitlePage } from '@shared/storyboard/episode-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { clamp, errorMessage, groupBy } from '@shared/values'
import type { MessageApi } from 'naive-ui'

export const MAX_EPISODE_BATCH_CONCURRENCY = 5
const NAMED_RANGES = 30

export type BatchEpisode = Pick<ChapterRecord, 'id' | 'title'>

export interface EpisodeBatchSummary {
  /** The distinct episodes that were given. */
  total: number
  success: number
  failed: number
  skipped: number
  canceled: boolean
  errors: { chapterId: string; chapterTitle: string; error: string }[]
}

export const startSummary = (total: number): EpisodeBatchSummary => ({
  total,
  success: 0,
  failed: 0,
  skipped: 0,
  canceled: false,
  errors: [],
})

export const laneCountOf = (requested: number) => clamp(Math.trunc(requested) || 1, 1, MAX_EPISODE_BATCH_CONCURRENCY)

/** The episodes in the order of the book. One that is gone comes last, so that it parts no neighbours. */
export function inBookOrder(episodes: readonly BatchEpisode[], book: readonly BatchEpisode[]) {
  const positions = new Map(book.map(({ id }, index) => [id, index]))
  const positionOf = ({ id }: BatchEpisode) => positions.get(id) ?? book.length
  return episodes.toSorted((a, b) => positionOf(a) - positionOf(b))
}

/** Empty for what stands above the first episode: it tells of the whole drama, and a batch orders nothing from it. */
export async function readEpisodeText(store: AppStore, projectId: string, chapterId: string): Promise<string> {
  store.flushEditorContent()
  const chapter = await store.readChapterWithBody(chapterId, projectId).catch(() => {
    throw new Error('正文读取失败')
  })
  if (!chapter) throw new Error('对应分集已不存在')
  const text = getPlainTextFromEditorContent(chapter.content)
  const { next } = neighboursOf(store.projectWorkspaces[projectId]?.chapters ?? [], chapterId)
  return next && isTitlePage(chapter.title, text, next.title) ? '' : text
}

interface EpisodeBatch {
  task: AiTaskInput
  /** One chain after the other per lane; the episodes of a chain wait for each other. */
  chains: readonly (readonly BatchEpisode[])[]
  lanes: number
  /** Answers whether there was anything to do. An episode that ends after a cancel without success is not counted. */
  work: (episode: BatchEpisode, signal: AbortSignal) => Promise<boolean>
}

/** Fills the summary. The caller ends the task, which says how it went. */
export async function runEpisodeBatch(
  summary: EpisodeBatchSummary,
  { task, chains, lanes, work }: EpisodeBatch,
): Promise<void> {
  endBatchWarning(task)
  await runSeries({ ...task, total: chains.flat().length }, async ({ signal, order, step }) => {
    async function workOn(episode: BatchEpisode): Promise<void> {
      if (await order(() => work(episode, signal))) summary.success++
      else if (!signal.aborted) summary.skipped++
    }
    function noteFailure(error: unknown, { id, title }: BatchEpisode): void {
      if (signal.aborted) return
      summary.failed++
      summary.errors.push({ chapterId: id, chapterTitle: title, error: errorMessage(error) })
    }
    await runConcurrent(chains, lanes, async (chain) => {
      for (const episode of chain) await step(episode, workOn, noteFailure)
    })
    summary.canceled = signal.aborted
  })
}

const quoted = (title: string) => `“${title}”`
const rangeText = (titles: readonly string[]) =>
  titles.length > 2 ? `${quoted(titles[0] ?? '')}至${quoted(titles.at(-1) ?? '')}` : titles.map(quoted).join('、')

/** Some of a `book`, neighbours as a range. */
export function nameEpisodes(book: readonly BatchEpisode[], episodes: readonly BatchEpisode[]): string {
  const ids = new Set(episodes.map(({ id }) => id))
  const ranges: string[][] = [[]]
  for (const { id, title } of book) {
    if (ids.has(id)) ranges.at(-1)?.push(title)
    else ranges.push([])
  }
  return ranges
    .filter((titles) => titles.length > 0)
    .map(rangeText)
    .join('、')
}

/**
 * Which episodes are missing, and why: neighbours that failed alike as a range. `episodes` are those of the batch, in the
 * order of the book.
 */
export function tellFailures(
  message: Pick<MessageApi, 'warning'>,
  task: AiTaskInput,
  { errors }: EpisodeBatchSummary,
  episodes: readonly BatchEpisode[],
): void {
  // How much text each had brought makes no other reason of it.
  const reasons = new Map(
    errors.map(({ chapterId, error }) => [chapterId, error.replace(/的 \d+ 字已保存/, '的正文已保存')]),
  )
  const ranges: { reason: string; titles: string[] }[] = []
  let reasonBefore: string | undefined
  for (const { id, title } of episodes) {
    const reason = reasons.get(id)
    if (reason !== undefined && reason === reasonBefore) ranges.at(-1)?.titles.push(title)
    else if (reason !== undefined) ranges.push({ reason, titles: [title] })
    reasonBefore = reason
  }
  const failures = [...groupBy(ranges, ({ reason }) => reason)].map(([reason, alike]) => {
    const names = alike.slice(0, NAMED_RANGES).map(({ titles }) => rangeText(titles))
    const count = alike.length > NAMED_RANGES ? `等 ${alike.flatMap(({ titles }) => titles).length} 集` : ''
    return `${names.join('、')}${count}未完成：${reason}`
  })
  if (failures.length > 0) warnOfBatch(message, task, () => failures.join('\n'))
}
