/*
 * Chooses at most six segments for a task. Each is scored by its best similarity to a query plus
 * small boosts, then the list is sorted, filtered by a floor and cut to a pool. From the pool
 * segments are taken one at a time, weighing score against likeness to those already taken, with
 * caps for each source and chapter. Sorting must come before the cut, and the look at the present
 * text comes between the cut and the choice, so that it is done for the pool alone.
 */
import type { SegmentSourceType } from './segment-index'
import type { SemanticQueryPlan } from './semantic-query'
import { cosineSimilarity } from './vectors'

const SEMANTIC_MIN_SCORE_FLOOR = 0.35
const SEMANTIC_RERANK_POOL_SIZE = 24
const SEMANTIC_TOP_K = 6
const SEMANTIC_MAX_SEGMENTS_PER_SOURCE = 2
const SEMANTIC_MAX_SEGMENTS_PER_CHAPTER = 2
/** The weight of relevance against likeness to what is already chosen. */
const SEMANTIC_MMR_LAMBDA = 0.7

export interface IndexedSegment {
  text: string
  sourceType: SegmentSourceType
  sourceId: string
  chapterIndex?: number
  vector: Float32Array
}

export interface RankedSegment extends IndexedSegment {
  score: number
  similarity: number
  overlap: number
}

/**
 * With 24 tokens, 6 found give 6 / 12 = 0.5: a long list does not thin out the share. `found &&`
 * keeps an empty list from dividing 0 by 0.
 */
function computeSemanticLexicalOverlap(text: string, anchorTokens: string[]): number {
  const lowered = text.toLowerCase()
  const found = anchorTokens.filter((token) => lowered.includes(token)).length
  return found && found / Math.min(anchorTokens.length, 12)
}

function computeChapterDistanceBoost(chapterIndex?: number, currentIndex?: number): number {
  if (chapterIndex === undefined || currentIndex === undefined) return 0
  const distance = Math.abs(chapterIndex - currentIndex)
  if (distance <= 1) return 0.06
  if (distance <= 3) return 0.03
  return distance <= 6 ? 0.01 : 0
}

/**
 * A chapter passage of similarity 1 in the neighbouring chapter, without shared words, gets 1 +
 * 0.06 + 0.03 = 1.09.
 */
function scoreSegment(segment: IndexedSegment, plan: SemanticQueryPlan, queries: Float32Array[]): RankedSegment {
  const similarity = Math.max(...queries.map((query) => cosineSimilarity(segment.vector, query)))
  const overlap = computeSemanticLexicalOverlap(segment.text, plan.anchorTokens)
  const nearness = computeChapterDistanceBoost(segment.chapterIndex, plan.chapterIndex)
  const ownText = segment.sourceType === 'chapter_segment' ? 0.03 : 0
  return { ...segment, similarity, overlap, score: similarity + nearness + ownText + 0.14 * overlap }
}

/** The floor follows the best match; shared words carry a candidate that lies just below it. */
function filterSemanticCandidates(candidates: RankedSegment[]): RankedSegment[] {
  const best = Math.max(...candidates.map(({ similarity }) => similarity))
  // A best match of 0.8 sets the floor at 0.64, one of 0.95 meets the cap of 0.76, and one of 0.4
  // leaves 0.35.
  const floor = Math.max(SEMANTIC_MIN_SCORE_FLOOR, Math.min(0.76, best - 0.16))
  return candidates
    .filter(({ similarity, overlap }) => similarity >= floor || (similarity >= floor - 0.08 && overlap >= 0.25))
    .slice(0, SEMANTIC_RERANK_POOL_SIZE)
}

function hasRoom(candidate: RankedSegment, selected: RankedSegment[]): boolean {
  const { sourceId, chapterIndex } = candidate
  const ofSource = selected.filter((other) => other.sourceId === sourceId)
  // Segments without a chapter index, such as those of novels, are held back by the source cap
  // alone.
  const ofChapter = selected.filter((other) => chapterIndex !== undefined && other.chapterIndex === chapterIndex)
  return ofSource.length < SEMANTIC_MAX_SEGMENTS_PER_SOURCE && ofChapter.length < SEMANTIC_MAX_SEGMENTS_PER_CHAPTER
}

/**
 * A score of 1 with likeness 0.9 is worth 0.7 - 0.27 = 0.43 and loses to 0.8 with likeness 0.2,
 * worth 0.5. The 0 serves the first pick and denies a bonus for opposite vectors.
 */
function marginalValue({ score, vector }: RankedSegment, selected: RankedSegment[]): number {
  const redundancy = Math.max(0, ...selected.map((other) => cosineSimilarity(vector, other.vector)))
  return score * SEMANTIC_MMR_LAMBDA - redundancy * (1 - SEMANTIC_MMR_LAMBDA)
}

function rerankSemanticCandidates(pool: RankedSegment[]): RankedSegment[] {
  const selected: RankedSegment[] = []
  while (selected.length < SEMANTIC_TOP_K) {
    const eligible = pool.filter((candidate) => !selected.includes(candidate) && hasRoom(candidate, selected))
    const values = eligible.map((candidate) => marginalValue(candidate, selected))
    // With nothing eligible the maximum is -Infinity, `indexOf` gives -1 and `next` is undefined,
    // which ends the loop. A tie goes to the earlier one, which has the higher score.
    const next = eligible[values.indexOf(Math.max(...values))]
    if (!next) break
    selected.push(next)
  }
  return selected
}

/**
 * The few segments that are close to the task and unlike each other, best first. `readPresent` tells what is left of the
 * text of one; those of which nothing is left take no other's place.
 */
export function selectSegments(
  segments: IndexedSegment[],
  plan: SemanticQueryPlan,
  queries: Float32Array[],
  readPresent = ({ text }: IndexedSegment) => text,
): RankedSegment[] {
  const candidates = segments.map((segment) => scoreSegment(segment, plan, queries)).sort((a, b) => b.score - a.score)
  // Only the text is replaced; score and vector remain those of the indexed passage.
  const pool = filterSemanticCandidates(candidates).map((candidate) => ({ ...candidate, text: readPresent(candidate) }))
  return rerankSemanticCandidates(pool.filter(({ text }) => text))
}
