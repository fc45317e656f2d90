// Cuts the chapters of a job into what one reader can be given.
import { describeMissingWindow } from '../ai/token-estimate'
import {
  DECOMPOSITION_MIN_CONTEXT_WINDOW,
  PROTOCOL_RESERVE,
  requestOutputLimit,
} from '../long-text-decomposition/output-budget'
import type { DecompositionChunk, DecompositionModel, JobChapter } from './types'

/** Small enough that a package of five chunks ends within its time limit. */
const DECOMPOSITION_MAX_CHUNK_TOKENS = 18_000
const DECOMPOSITION_MAX_CHUNK_CHAPTERS = 5
/** With the id of every paragraph, and as JSON inside JSON. */
const TOKENS_PER_CHARACTER = 1.5
const LEAST_BUDGET = 1000
const LEAST_PIECE_LENGTH = 200
/** The reader's rules and the schema of its tool. */
const PROMPT_TOKENS = 3000
const USABLE_SHARE = 0.6
/** In the order of preference. */
const CUT_MARKS = [['\n\n'], ['\n'], ['。', '！', '？', '…']]

type Limits = Pick<DecompositionModel, 'contextWindow' | 'maxOutputTokens'>

/**
 * Counts code points, so a character stored as a surrogate pair counts once. 1,000 characters give
 * 1,500 tokens.
 */
export const estimateChapterTokens = (text: string) => Math.ceil([...text].length * TOKENS_PER_CHARACTER)

/**
 * If 10,000 tokens of a 32,000 window are taken, 60% of the other 22,000 leaves 13,200. With a
 * window of 100,000 the share would be 54,000, so the cap of 18,000 applies.
 */
export function decompositionInputBudget({ contextWindow, maxOutputTokens }: Limits): number {
  // Written as a negation so that `undefined` and `NaN` are refused too; `<` would let them
  // through.
  if (!(contextWindow >= DECOMPOSITION_MIN_CONTEXT_WINDOW)) throw new Error('资产拆解模型窗口至少需要 16,000 token。')
  const taken = requestOutputLimit(maxOutputTokens) + PROTOCOL_RESERVE + PROMPT_TOKENS
  // The rest is for the replies, which stay in the conversation.
  const budget = Math.floor(Math.min((contextWindow - taken) * USABLE_SHARE, DECOMPOSITION_MAX_CHUNK_TOKENS))
  if (budget >= LEAST_BUDGET) return budget
  // Undoes the share: a budget of 1,000 needs about 1,667 free tokens on top of those taken.
  const needed = describeMissingWindow(taken + LEAST_BUDGET / USABLE_SHARE, contextWindow)
  throw new Error(`模型窗口不足以容纳拆解方案。${needed}`)
}

function cutLength(window: string): number {
  // The first kind of mark found past the middle wins, even if a weaker one lies nearer the end. A
  // mark that is absent gives -1 and never passes.
  const mark = CUT_MARKS.map((marks) => Math.max(...marks.map((text) => window.lastIndexOf(text)))).find(
    (index) => index > window.length / 2,
  )
  // The mark's first character stays with this piece; of a double line break, the second one opens
  // the next piece.
  if (mark !== undefined) return mark + 1
  // A cut between the halves of a surrogate pair would spoil the character, so its first half
  // moves to the next piece.
  return /[\uD800-\uDBFF]$/.test(window) ? window.length - 1 : window.length
}

/**
 * The ranges join without gap or overlap and cover the whole text, with `end` exclusive. An empty
 * text gives the single range 0 to 0.
 */
export function splitChapterText(text: string, maxCharacters: number): { start: number; end: number }[] {
  const limit = Math.max(LEAST_PIECE_LENGTH, Math.floor(maxCharacters))
  const ranges = []
  let start = 0
  while (text.length - start > limit) {
    const end = start + cutLength(text.slice(start, start + limit))
    ranges.push({ start, end })
    start = end
  }
  return [...ranges, { start, end: text.length }]
}

export function splitDecompositionChunks(chapters: readonly JobChapter[], model: Limits): DecompositionChunk[] {
  const budget = decompositionInputBudget(model)
  const chunks: DecompositionChunk[] = []

  function begin({ id, order, volume }: JobChapter, estimatedTokens: number, segment?: DecompositionChunk['segment']) {
    const place = { volume, startOrder: order, endOrder: order, chapterIds: [id] }
    chunks.push({ id: `chunk:${chunks.length + 1}`, ...place, segment, estimatedTokens })
  }

  // Sorts a copy, so the caller's list keeps its order. Chapters must come in order because only
  // the last chunk can still grow.
  for (const chapter of chapters.toSorted((a, b) => a.order - b.order)) {
    const tokens = estimateChapterTokens(chapter.text)
    // With a budget of 18,000, three chapters of 6,000 tokens fill a chunk and a fourth begins the
    // next. A piece of a cut chapter is never joined by another chapter, however small it is.
    const open = chunks.at(-1)
    if (tokens > budget) {
      splitChapterText(chapter.text, budget / TOKENS_PER_CHARACTER).forEach((range, index, { length: count }) => {
        // `start` and `end` count from the beginning of the whole chapter, which is the kind of
        // range that `sourceSegments` takes.
        const segment = { chapterId: chapter.id, index, count, ...range }
        begin(chapter, estimateChapterTokens(chapter.text.slice(range.start, range.end)), segment)
      })
    } else if (
      open &&
      !open.segment &&
      open.volume === chapter.volume &&
      open.chapterIds.length < DECOMPOSITION_MAX_CHUNK_CHAPTERS &&
      open.estimatedTokens + tokens <= budget
    ) {
      open.chapterIds.push(chapter.id)
      open.endOrder = chapter.order
      open.estimatedTokens += tokens
    } else begin(chapter, tokens)
  }
  return chunks
}
