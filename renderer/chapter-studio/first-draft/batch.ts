import type { Series } from '@renderer/ai/series'
import { OvertakenTextError } from '@renderer/store/write-body'
import { fateOf } from '@shared/ai/fate'
import { delay } from '@shared/async/waits'
import type { ChapterRecord } from '@shared/chapters/types'
import { isRetryableChapterReviewError, resolveChapterReviewRetryDelayMs } from '@shared/review/retry-policy'
import { errorMessage } from '@shared/values'
import type { DraftBatch, DraftRun } from './state'

type Episode = Pick<ChapterRecord, 'id' | 'title'>

interface BatchWork extends Series {
  draft(episode: Episode): Promise<void>
  hasText(episode: Episode): boolean
}

export function createDraftBatch(total: number, unplannedNames = ''): DraftBatch {
  const notice = `准备批量生成 ${total} 集...`
  return {
    total,
    completed: 0,
    currentIndex: 0,
    currentTitle: '',
    outcome: 'running',
    notice,
    unplannedNames,
    cutOffTitles: {},
    flawedTitles: [],
    overtakenTitles: [],
  }
}

/** Of an episode, what the author would not see any more once the next one has begun. */
export function noteFlaws(batch: DraftBatch, title: string, { cutOff, auditResult }: DraftRun): void {
  const withTitle = (titles: string[] = []) => [...new Set([...titles, title])]
  if (cutOff) batch.cutOffTitles = { ...batch.cutOffTitles, [cutOff]: withTitle(batch.cutOffTitles[cutOff]) }
  const isFlawed = auditResult && auditResult.qualityStatus !== 'pass' && !auditResult.repairPassed
  if (isFlawed) batch.flawedTitles = withTitle(batch.flawedTitles)
}

/** One retry for each episode, however often the line is down meanwhile: its request was under way, and may be paid for. */
function withOneRetry(batch: DraftBatch, episode: Episode, { draft, signal }: BatchWork): () => Promise<void> {
  let isRetried = false
  return async () => {
    try {
      await draft(episode)
    } catch (error) {
      const message = errorMessage(error)
      if (isRetried || signal.aborted || fateOf(error) || !isRetryableChapterReviewError(message)) throw error
      isRetried = true
      const pauseMs = resolveChapterReviewRetryDelayMs(1, message)
      batch.notice = `《${episode.title}》线路暂时失败，${Math.ceil(pauseMs / 1000)} 秒后重试一次`
      await delay(pauseMs, signal)
      batch.notice = ''
      await draft(episode)
    }
  }
}

/** False for one that a teammate has written meanwhile. */
async function draftUnlessWritten(batch: DraftBatch, episode: Episode, work: BatchWork): Promise<boolean> {
  try {
    // The next episode goes on from this one, so the batch waits with it until the line is up.
    await work.order(withOneRetry(batch, episode, work), Number.POSITIVE_INFINITY)
    return true
  } catch (error) {
    if (!(error instanceof OvertakenTextError)) throw error
    batch.overtakenTitles = [...batch.overtakenTitles, episode.title]
    return false
  }
}

const tallyOf = ({ completed, total }: DraftBatch) => `${completed}/${total} 集`

function finishBatch(batch: DraftBatch): void {
  batch.outcome = 'done'
  batch.notice = `批量生成完成，已生成 ${tallyOf(batch)}`
}

/** The author has taken the text at which the batch had stopped. A retry goes on with the next episode. */
export function countTaken(batch: DraftBatch): void {
  batch.completed += 1
  if (batch.completed === batch.total) finishBatch(batch)
  else batch.notice = `批量生成停在《${batch.currentTitle}》，已完成 ${tallyOf(batch)}`
}

/** Drafts one episode after the other, so that each goes on from the ending of the one before. */
export async function runBatch(batch: DraftBatch, queue: readonly Episode[], work: BatchWork): Promise<void> {
  try {
    await work.each(queue, 1, async (episode) => {
      if (work.hasText(episode)) return void batch.total--
      batch.currentIndex = batch.completed + 1
      batch.currentTitle = episode.title
      batch.notice = ''
      if (await draftUnlessWritten(batch, episode, work)) batch.completed += 1
      else batch.total -= 1
    })
    work.signal.throwIfAborted()
    finishBatch(batch)
  } catch (error) {
    const isStopped = work.signal.aborted
    batch.outcome = isStopped ? 'stopped' : 'failed'
    const ending = isStopped ? '批量生成已停止' : `批量生成在《${batch.currentTitle || '当前分集'}》失败`
    batch.notice = `${ending}，已完成 ${tallyOf(batch)}`
    if (!isStopped) throw error
  }
}
