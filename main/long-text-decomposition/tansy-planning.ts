// Cuts a book into the reading blocks of an asset job: as much as one run of the model can read and hand in.
import { jsonBytes, requestByteLimit } from '@main/ai/model/tool-agent/request-size'
import { tansyModel } from '@main/ai/model/tool-agent/tansy-model'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import {
  DECOMPOSITION_DEFAULT_MAX_TOKENS,
  DECOMPOSITION_MIN_CONTEXT_WINDOW,
  decompositionChaptersPerSubmission,
  requestOutputLimit,
  tansyCapacity,
} from '@shared/long-text-decomposition/output-budget'
import { numberedSegments } from '@shared/long-text-decomposition/reading/quotes'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { slicesOf } from '@shared/values'

const TOKENS_PER_CHARACTER = 1.5
const MAX_BLOCK_CHAPTERS = 20
const MIN_BLOCK_TOKENS = 1000
const MAX_BLOCK_TOKENS = 60_000
/** For the tools' receipts, which come back into the window. */
const RECEIPT_RESERVE = 24_576
/** For the tool's description, the rules of submission and a first receipt. */
const TOOL_RESERVE = 12_288
const MIN_USABLE_WINDOW = 20_000

export interface ChapterSpan {
  chapter: LongTextSourceChapter
  /** From 0. */
  chapterOrder: number
  start: number
  end: number
}

export interface TansyReadingBlock {
  id: `chunk:${number}`
  /** Chapters per submission; the block holds no more. */
  submissions: number
  spans: ChapterSpan[]
}

/** Moves a cut that would split a surrogate pair before the pair. */
export function beforePair(text: string, at: number): number {
  return (text.codePointAt(at - 1) ?? 0) > 0xffff ? at - 1 : at
}

/** Where a piece of at most `size` ends: behind its last line break, if that lies more than `least` from its start. */
export function endOfPiece(text: string, start: number, size: number, least: number): number {
  if (start + size >= text.length) return text.length
  const lineBreak = text.slice(start, start + size).lastIndexOf('\n')
  return beforePair(text, start + (lineBreak > least ? lineBreak + 1 : size))
}

function inputBudget(model: LongTextModelSnapshot, promptCharacters: number): number {
  const { contextWindow = 0, maxOutputTokens } = model
  const usable = contextWindow - requestOutputLimit(maxOutputTokens) - RECEIPT_RESERVE
  if (usable < MIN_USABLE_WINDOW) throw new Error('模型窗口不足以容纳业务提示词、工具回执及完整输出，请选择更大窗口')
  const window = Math.max(DECOMPOSITION_MIN_CONTEXT_WINDOW, Math.floor(usable * 0.6))
  const output = Math.min(maxOutputTokens ?? DECOMPOSITION_DEFAULT_MAX_TOKENS, 8192)
  const budget = Math.floor((window - output - 3000 - TOKENS_PER_CHARACTER * promptCharacters) * 0.6)
  if (budget < MIN_BLOCK_TOKENS) throw new Error('模型窗口不足以容纳拆解方案。')
  return Math.min(MAX_BLOCK_TOKENS, budget)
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
function bytesInRequest({ chapter, start, end }: ChapterSpan): number {
  return jsonBytes(JSON.stringify(numberedSegments({ text: chapter.text.slice(start, end) })))
}

/** An empty chapter is in no block. A text of very short lines gets smaller blocks, or they could never be sent. */
export function planTansyReading(
  chapters: readonly LongTextSourceChapter[],
  model: LongTextModelSnapshot,
  promptCharacters: number,
): TansyReadingBlock[] {
  const submissions = decompositionChaptersPerSubmission(tansyCapacity(model))
  const room = requestByteLimit(tansyModel(model)) - 3 * promptCharacters - TOOL_RESERVE
  const fits = (spans: ChapterSpan[]) => spans.reduce((sum, span) => sum + bytesInRequest(span), 0) <= room
  for (let budget = inputBudget(model, promptCharacters); ; budget = Math.floor(budget * 0.8)) {
    const blocks = cutIntoBlocks(chapters, budget).flatMap((spans) => slicesOf(spans, submissions))
    if (budget > MIN_BLOCK_TOKENS && !blocks.every(fits)) continue
    return blocks.map((spans, at) => ({ id: `chunk:${at + 1}`, submissions, spans }))
  }
}
