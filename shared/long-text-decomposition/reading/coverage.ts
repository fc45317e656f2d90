// Checks on sets of cards and chunks.
import { ContentValidationError } from '../content-errors'
import { firstRepeat, indexBy } from '../lists'
import type { ReadingCard, ReadingChunk, ReadingScope } from './card'

/**
 * `completed` plus the number of missing ids equals `total`. The invalid ids count cards rather
 * than chunks, so one id can stand there twice, or in both lists.
 */
export interface ReadingCoverageReceipt {
  total: number
  completed: number
  missingChunkIds: string[]
  invalidChunkIds: string[]
  isComplete: boolean
  note: string
}

type ChunkRange = Pick<ReadingChunk, 'id' | 'hash' | 'chapterId' | 'start' | 'end'>

/**
 * An empty list passes. Scope is checked before repeats, so a foreign card is reported as such
 * even when it is also a duplicate.
 */
export function assertScope(cards: readonly ReadingCard[], scope: Omit<ReadingScope, 'sourceRevision'>): void {
  if (cards.some(({ projectId, sourceHash }) => projectId !== scope.projectId || sourceHash !== scope.sourceHash)) {
    throw new ContentValidationError('SOURCE_SCOPE_MISMATCH', '不能混合项目或来源版本')
  }
  if (firstRepeat(cards.map(({ chunkId }) => chunkId)) !== undefined) {
    throw new ContentValidationError('DUPLICATE_CARD', '同一分片不能重复进入整合')
  }
}

/**
 * Length is counted in string units, as offsets are: 100 to 116 needs a text of exactly 16.
 * Trimming a text or changing its line breaks without moving the range would shift the quotes
 * located in it.
 */
export function checkRange({ start, end, text }: ReadingChunk, details: string[] = []): void {
  if (end - start !== text.length)
    throw new ContentValidationError('INVALID_RANGE', '分片范围和原文长度不一致', details)
}

export function checkChunks(chunks: readonly ReadingChunk[]): void {
  if (!chunks.length) throw new ContentValidationError('EMPTY_READING_BATCH', '阅读批次缺少原文分片')
  // Starting with the empty string sends a chunk without an id down the same branch as a repeated
  // one.
  const seen = new Set([''])
  for (const chunk of chunks) {
    if (seen.has(chunk.id))
      throw new ContentValidationError('DUPLICATE_BATCH_CHUNK', '输入分片ID缺失或重复', [chunk.id])
    seen.add(chunk.id)
    checkRange(chunk, [chunk.id])
  }
}

/**
 * Returns a new array. The chunk id settles ties, under a fixed locale so that the order doesn't
 * depend on the machine.
 */
export function inReadingOrder(cards: readonly ReadingCard[]): ReadingCard[] {
  return cards.toSorted(
    (a, b) => a.chapterOrder - b.chapterOrder || a.start - b.start || a.chunkId.localeCompare(b.chunkId, 'en'),
  )
}

/**
 * No chunk means the card is about one that wasn't expected.
 */
function covers(card: ReadingCard, chunk: ChunkRange | undefined): boolean {
  if (!chunk || card.complete !== true || card.chunkHash !== chunk.hash) return false
  return card.chapterId === chunk.chapterId && card.start === chunk.start && card.end === chunk.end
}

export function analyzeReadingCoverage(
  cards: readonly ReadingCard[],
  chunks: readonly ChunkRange[],
): ReadingCoverageReceipt {
  const expected = indexBy(chunks, ({ id }) => id)
  const read = new Set<string>()
  const invalidChunkIds: string[] = []
  for (const card of cards) {
    // A second valid card for a chunk already read falls to the invalid ones, so a duplicate alone
    // keeps the receipt from being complete.
    if (covers(card, expected.get(card.chunkId)) && !read.has(card.chunkId)) read.add(card.chunkId)
    else invalidChunkIds.push(card.chunkId)
  }
  // A chunk whose card was refused is listed here just like one without a card.
  const missingChunkIds = [...expected.keys()].filter((id) => !read.has(id))
  return {
    total: expected.size,
    completed: read.size,
    missingChunkIds,
    invalidChunkIds,
    isComplete: !missingChunkIds.length && !invalidChunkIds.length,
    note: '范围收据只证明给定源范围已读；语义召回、身份与事实正确性需独立验收。',
  }
}
