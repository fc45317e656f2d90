// Cuts a book into the reading blocks of an asset job: as much as one run of the model can read and hand in.
import { requestTokenLimit } from '@main/ai/model/tool-agent/request-size'
import { tansyModel } from '@main/ai/model/tool-agent/tansy-model'
import { describeMissingWindow, estimateJsonTokens } from '@shared/ai/token-estimate'
import { WINDOW_TOO_SMALL } from '@shared/long-text-decomposition/integration/capacity'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { decompositionChaptersPerSubmission, tansyCapacity } from '@shared/long-text-decomposition/output-budget'
import { numberedSegments } from '@shared/long-text-decomposition/reading/quotes'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { endOfPiece } from '@shared/text/pieces'
import { slicesOf } from '@shared/values'

/** With the id of every line, and as JSON inside JSON. */
const TOKENS_PER_CHARACTER = 1.5
const MAX_BLOCK_CHAPTERS = 20
const MIN_BLOCK_TOKENS = 1000
const MAX_BLOCK_TOKENS = 60_000
/** An ordinary chapter is read whole. Of a longer one, a reader whose window holds much more would skim. */
const CHAPTER_TOKENS = 8000
const READ_WITH_CARE = 0.22
/** For the tool's description, the rules of submission, the replies and their receipts, which come back into the window. */
const TOOL_RESERVE = 10_240

export interface ChapterSpan {
  chapter: LongTextSourceChapter
  /** From 0. */
  chapterOrder: number
  start: number
  end: number
}

interface TansyReadingBlock {
  id: `chunk:${number}`
  /** Chapters per submission; the block holds no more. */
  submissions: number
  spans: ChapterSpan[]
}

function readingRoom(model: LongTextModelSnapshot, promptCharacters: number): number {
  const room = requestTokenLimit(tansyModel(model)) - Math.ceil(1.1 * promptCharacters) - TOOL_RESERVE
  if (model.contextWindow && room >= MIN_BLOCK_TOKENS) return room
  const { contextWindow = 0 } = model
  throw new Error(
    `${WINDOW_TOO_SMALL}。${describeMissingWindow(contextWindow - room + MIN_BLOCK_TOKENS, contextWindow)}`,
  )
}

function cutIntoBlocks(chapters: readonly LongTextSourceChapter[], budget: number): ChapterSpan[][] {
  const pieceSize = Math.floor(budget / TOKENS_PER_CHARACTER)
  const blocks: ChapterSpan[][] = []
  let open: { spans: ChapterSpan[]; volume: string; cost: number } | undefined
  for (const [chapterOrder, chapter] of chapters.entries()) {
    const { text, volume = '' } = chapter
    if (!text) continue
    const cost = Math.ceil(TOKENS_PER_CHARACTER * text.length)
    if (cost > budget) {
      open = undefined
      for (let start = 0, end = 0; start < text.length; start = end) {
        end = endOfPiece(text, start, pieceSize, pieceSize / 2)
        blocks.push([{ chapter, chapterOrder, start, end }])
      }
      continue
    }
    if (!open || open.volume !== volume || open.spans.length === MAX_BLOCK_CHAPTERS || open.cost + cost > budget) {
      open = { spans: [], volume, cost: 0 }
      blocks.push(open.spans)
    }
    open.spans.push({ chapter, chapterOrder, start: 0, end: text.length })
    open.cost += cost
  }
  return blocks
}

/** In the request every line has an id, and the material is JSON inside JSON. */
function tokensInRequest({ chapter, start, end }: ChapterSpan): number {
  return estimateJsonTokens(JSON.stringify(numberedSegments({ text: chapter.text.slice(start, end) })))
}

/** An empty chapter is in no block. A text of very short lines gets smaller blocks, or they could never be sent. */
export function planTansyReading(
  chapters: readonly LongTextSourceChapter[],
  model: LongTextModelSnapshot,
  promptCharacters: number,
): TansyReadingBlock[] {
  const submissions = decompositionChaptersPerSubmission(tansyCapacity(model))
  const room = readingRoom(model, promptCharacters)
  const fits = (spans: ChapterSpan[]) => spans.reduce((sum, span) => sum + tokensInRequest(span), 0) <= room
  const largest = Math.floor(Math.min(room, MAX_BLOCK_TOKENS, Math.max(CHAPTER_TOKENS, room * READ_WITH_CARE)))
  for (let budget = largest; ; budget = Math.floor(budget * 0.8)) {
    const blocks = cutIntoBlocks(chapters, budget).flatMap((spans) => slicesOf(spans, submissions))
    if (budget > MIN_BLOCK_TOKENS && !blocks.every(fits)) continue
    return blocks.map((spans, at) => ({ id: `chunk:${at + 1}`, submissions, spans }))
  }
}
