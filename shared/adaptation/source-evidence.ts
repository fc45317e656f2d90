// What the source itself says in given chapters: excerpts, and the lines that are spoken in them.
import { evenLimit } from '../ai/context-budget'
import type { AdaptationChapter } from './chapter-index'
import type { ChapterRange } from './chapter-ranges'

const DEFAULT_LENGTH = 24_000
const LEAST_LENGTH = 2000
const DEFAULT_PURPOSE = 'event'
const UNKNOWN_SPEAKER = '原文人物'
const QUOTES = [
  /“([^”\n]{1,180})”/g,
  /「([^」\n]{1,180})」/g,
  /『([^』\n]{1,180})』/g,
  /"([^"\n]{1,180})"/g,
  /‘([^’\n]{1,180})’/g,
] as const
/** So much of a book shows how it marks speech. */
const SAMPLE_LENGTH = 100_000
/** Before a quote, a speaker is looked for in so many characters. */
const SPEAKER_WINDOW = 32
const SPEAKER = /([\u4e00-\u9fffA-Za-z·]{1,16})(?:[（(][^（()）]{0,20}[)）])?\s*[：:]\s*$/

interface AdaptationEvidenceRange extends ChapterRange {
  purpose?: string
}

export interface AdaptationDialogueQuote {
  speaker: string
  text: string
  sourceOffset: number
}

export interface AdaptationSourceEvidence {
  chapterId: string
  chapterNumber: number
  chapterTitle: string
  excerpt: string
  dialogueQuotes: AdaptationDialogueQuote[]
  purpose: string
}

/** A line of dialogue in a generated outline or script. */
export interface AdaptationDialogueAnchor {
  speaker: string
  text: string
  /** Quoted from the book, or not. */
  mode: 'original' | 'adapted'
  sourceChapterId?: string
  sourceChapterNumber?: number
  /** What the line rests on. */
  sourceQuote?: string
}

/** Other marks than those of most quotations set off names, or speech within speech. */
function speechPatternOf(text: string): RegExp {
  const sample = text.slice(0, SAMPLE_LENGTH)
  const countOf = (pattern: RegExp) => sample.match(pattern)?.length ?? 0
  return QUOTES.reduce((most, pattern) => (countOf(pattern) > countOf(most) ? pattern : most))
}

function quotesIn(excerpt: string, startOffset: number, pattern: RegExp): AdaptationDialogueQuote[] {
  return [...excerpt.matchAll(pattern)].flatMap(({ index, 1: quoted = '' }) => {
    const text = quoted.trim()
    if (!text) return []
    const before = excerpt.slice(Math.max(0, index - SPEAKER_WINDOW), index)
    return { speaker: SPEAKER.exec(before)?.[1] ?? UNKNOWN_SPEAKER, text, sourceOffset: startOffset + index }
  })
}

/** `text` is the one that `chapters` were indexed on. The chapters share the budget. */
export function extractAdaptationSourceEvidence(
  text: string,
  chapters: readonly AdaptationChapter[],
  ranges: readonly AdaptationEvidenceRange[],
  maxChars = DEFAULT_LENGTH,
): AdaptationSourceEvidence[] {
  const wanted = chapters.flatMap(({ id, number, title, startOffset, endOffset }) => {
    const range = ranges.find(({ start, end }) => number >= start && number <= end)
    const body = range ? text.slice(startOffset, endOffset).trim() : ''
    return range && body ? [{ id, number, title, startOffset, body, purpose: range.purpose ?? DEFAULT_PURPOSE }] : []
  })
  const speech = speechPatternOf(text)
  const limit = evenLimit(
    wanted.map(({ body }) => body),
    Math.max(LEAST_LENGTH, maxChars),
  )
  return wanted.map(({ id, number, title, startOffset, body, purpose }) => {
    const excerpt = body.slice(0, limit)
    return {
      chapterId: id,
      chapterNumber: number,
      chapterTitle: title,
      excerpt,
      dialogueQuotes: quotesIn(excerpt, startOffset, speech),
      purpose,
    }
  })
}

/** A line that claims to be quoted must be found in the source; else it counts as adapted. */
export function validateOriginalDialogueAnchors(
  anchors: readonly AdaptationDialogueAnchor[] | undefined,
  evidence: readonly AdaptationSourceEvidence[],
): { valid: AdaptationDialogueAnchor[]; downgraded: AdaptationDialogueAnchor[] } {
  const byChapter = new Map(evidence.map((item) => [item.chapterId, item]))
  const valid: AdaptationDialogueAnchor[] = []
  const downgraded: AdaptationDialogueAnchor[] = []
  for (const anchor of anchors ?? []) {
    const { sourceQuote, ...line } = anchor
    const quotes = byChapter.get(anchor.sourceChapterId ?? '')?.dialogueQuotes ?? []
    const isQuoted =
      quotes.some(({ text }) => text.includes(line.text) || line.text.includes(text)) ||
      (!!sourceQuote && evidence.some(({ excerpt }) => excerpt.includes(sourceQuote)))
    if (anchor.mode !== 'original' || isQuoted) valid.push(anchor)
    else downgraded.push({ ...line, mode: 'adapted' })
  }
  return { valid, downgraded }
}
