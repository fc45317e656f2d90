// Some service refuses a chapter of nearly every long novel. That must not hold up the chapters behind it.
import { finish } from './accept'
import { chapterChunks, chapterTexts } from './chunks'
import { chunkAtStep } from './step-ids'
import type { AssetExtractionRun } from './types'

/** How many chapters the failed chunk holds; 0 when no chunk has failed. */
export function failedChapterCount(run: AssetExtractionRun): number {
  const chunk = chunkAtStep(run, run.failedStep)
  return chunk ? chapterTexts(run, chunk).length || 1 : 0
}

/** Several chapters are read one by one, a single one is left out. What the chunk has given stays. */
export function skipFailedChunk(run: AssetExtractionRun): void {
  const chunk = chunkAtStep(run, run.failedStep)
  if (!chunk) throw new Error('没有可以跳过的章节')
  const apart = chapterChunks(run, chunk)
  finish(chunk)
  if (apart.length > 1)
    run.chunks.splice(run.chunks.indexOf(chunk), 1, ...(chunk.passes.length ? [chunk] : []), ...apart)
  else chunk.skipped = true
}
