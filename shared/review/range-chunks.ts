// A range that is too long for the model is read in overlapping chunks, whose results one more request combines.
import { isGpt56SolModel } from '@shared/ai/model-families'
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import type { WritingMetadata } from '@shared/cloud/types'
import { groupBy, uniqueTrimmedList } from '@shared/values'
import type { RangeFinding, RangeReview } from './results'

// All in tokens.
const OUTPUT_BUDGET = 32_000
const GPT_5_6_FALLBACK_CONTEXT_WINDOW = 256_000
const PROMPT_RESERVE = 16_000
const LEAST_CHAPTER_BUDGET = 8000

export interface ReviewModel {
  value: string
  writing?: Pick<WritingMetadata, 'maxTokens' | 'contextWindow'>
}

const declared = (limit = 0) => (Number.isFinite(limit) && limit >= 1 ? Math.floor(limit) : undefined)

const hasStatedWindow = ({ writing }: ReviewModel) => declared(writing?.contextWindow) !== undefined

function inputBudgetOf({ writing }: ReviewModel, basis: object): number {
  const window = declared(writing?.contextWindow) ?? GPT_5_6_FALLBACK_CONTEXT_WINDOW
  const output = Math.min(OUTPUT_BUDGET, declared(writing?.maxTokens) ?? Number.POSITIVE_INFINITY)
  const fixed = estimateJsonTokens(basis) + PROMPT_RESERVE
  return Math.max(LEAST_CHAPTER_BUDGET, window - output - fixed)
}

/** Neighbouring chunks share one episode where it fits. An episode is never split. */
export function planChapterReviewGlobalChunks(
  model: ReviewModel,
  chapters: readonly ScopeChapter[],
  basis: object,
): ScopeChapter[][] {
  // Whoever states no window and is not known to have one gets the range at once, as it always was.
  if (!hasStatedWindow(model) && !isGpt56SolModel(model.value)) return [[...chapters]]
  const budget = inputBudgetOf(model, basis)
  const chunks: ScopeChapter[][] = []
  let filled = 0
  for (const chapter of chapters) {
    const size = estimateJsonTokens(chapter)
    const chunk = chunks.at(-1)
    if (chunk && filled + size <= budget) {
      chunk.push(chapter)
      filled += size
      continue
    }
    const overlap = chunk?.slice(-1).filter((last) => estimateJsonTokens(last) + size <= budget) ?? []
    chunks.push([...overlap, chapter])
    filled = overlap.reduce((sum, last) => sum + estimateJsonTokens(last), size)
  }
  return chunks
}

/** Whether one more request can combine what the chunks' reviews have found. A line that states no window is asked. */
export function fitsSynthesis(model: ReviewModel, material: object, basis: object): boolean {
  return !hasStatedWindow(model) || estimateJsonTokens(material) <= inputBudgetOf(model, basis)
}

/**
 * For one request about a problem of a few episodes. A range that is too long keeps the text of those, as far as it
 * fits, and of all others what they are about.
 */
export function fitRangeAround(
  chapterIds: readonly string[],
  model: ReviewModel,
  chapters: readonly ScopeChapter[],
  basis: object,
): ScopeChapter[] {
  if (planChapterReviewGlobalChunks(model, chapters, basis).length <= 1) return [...chapters]
  const outlines = chapters.map((chapter) => ({ ...chapter, content: '' }))
  let left = inputBudgetOf(model, basis) - estimateJsonTokens(outlines)
  return chapters.map((chapter, index) => {
    const size = estimateJsonTokens([chapter.content])
    if (!chapterIds.includes(chapter.chapterId) || size > left) return outlines[index] ?? chapter
    left -= size
    return chapter
  })
}

function quotesOf({ chapterIds, evidence: quotes, causalRepair: plan }: RangeFinding) {
  const cited = quotes.flatMap((evidence) => chapterIds.map((chapterId) => ({ chapterId, evidence })))
  if (!plan) return cited
  const anchors = plan.repairTargets.map(({ chapterId, anchorText }) => ({ chapterId, evidence: anchorText }))
  const event = { chapterId: plan.eventChapterId, evidence: plan.eventEvidence }
  return [...cited, event, ...plan.existingEvidence, ...anchors]
}

/** Each episode with only those passages that the chunks' reviews have cited. */
export function buildGlobalReviewSynthesisEvidenceScope(
  chapters: readonly ScopeChapter[],
  chunkReviews: readonly RangeReview[],
): ScopeChapter[] {
  const quotes = chunkReviews.flatMap(({ findings }) => findings.flatMap(quotesOf))
  const byChapter = groupBy(quotes, ({ chapterId }) => chapterId.trim())
  return chapters.map((chapter) => ({
    ...chapter,
    content: uniqueTrimmedList(byChapter.get(chapter.chapterId)?.map(({ evidence }) => evidence)).join('\n'),
  }))
}
