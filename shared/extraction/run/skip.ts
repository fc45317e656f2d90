// Some service refuses a chapter of nearly every long novel. That must not hold up the chapters behind it.
import { finish } from './accept'
import { chapterChunks, chapterTexts } from './chunks'
import { chunkAtStep } from './step-ids'
import type { AssetExtractionRun } from './types'

/** Read again and again without a sound answer: all that is left of a run that has come to its end. */
function deferredChunks({ status, chunks }: AssetExtractionRun) {
  const left = chunks.filter(({ done }) => !done)
  return status === 'paused' && left.every(({ propDeferred }) => propDeferred) ? left : []
}

/** How many chapters the failed chunks hold; 0 when none has failed. */
export function failedChapterCount(run: AssetExtractionRun): number {
  const chunk = chunkAtStep(run, run.failedStep)
  if (chunk) return chapterTexts(run, chunk).length || 1
  return new Set(deferredChunks(run).flatMap(({ chapterIds }) => chapterIds)).size
}

/** Several chapters are read one by one, a single one is left out. What the chunk has given stays. */
export function skipFailedChunk(run: AssetExtractionRun): void {
  const deferred = deferredChunks(run)
  for (const chunk of deferred) {
    finish(chunk)
    chunk.skipped = true
  }
  if (deferred.length > 0) return
  const chunk = chunkAtStep(run, run.failedStep)
  if (!chunk) throw new Error('没有可以跳过的章节')
  const apart = chapterChunks(run, chunk)
  finish(chunk)
  if (apart.length > 1)
    run.chunks.splice(run.chunks.indexOf(chunk), 1, ...(chunk.passes.length ? [chunk] : []), ...apart)
  else chunk.skipped = true
}
