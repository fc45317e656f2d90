// What the source itself says in given chapters: excerpts, and the lines that are spoken in them.
import type { AdaptationChapter } from './chapter-index'
import type { ChapterRange } from './chapter-ranges'

const DEFAULT_LENGTH = 24_000
const LEAST_LENGTH = 2000
const DEFAULT_PURPOSE = 'event'
const UNKNOWN_SPEAKER = '原文人物'
/** As books from the mainland, from Taiwan and from careless typists mark speech. */
const QUOTE = /“[^”\n]{1,180}”|「[^」\n]{1,180}」|"[^"\n]{1,180}"/g
/** Before a quote, a speaker is looked for in so many characters. */
const SPEAKER_WINDOW = 32
const SPEAKER = /([\u4e00-\u9fffA-Za-z·]{1,16})(?:[（(][^（()）]{0,20}[)）])?\s*[：:]\s*$/

export interface AdaptationEvidenceRange extends ChapterRange {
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

function quotesIn(excerpt: string, startOffset: number): AdaptationDialogueQuote[] {
  return [...excerpt.matchAll(QUOTE)].flatMap(({ index, 0: quoted }) => {
    const text = quoted.slice(1, -1).trim()
    if (!text) return []
    const before = excerpt.slice(Math.max(0, index - SPEAKER_WINDOW), index)
    return { speaker: SPEAKER.exec(before)?.[1] ?? UNKNOWN_SPEAKER, text, sourceOffset: startOffset + index }
  })
}

/** `text` is the one that `chapters` were indexed on. Later chapters are left out when the budget is used up. */
export function extractAdaptationSourceEvidence(
  text: string,
  chapters: readonly AdaptationChapter[],
  ranges: readonly AdaptationEvidenceRange[],
  maxChars = DEFAULT_LENGTH,
): AdaptationSourceEvidence[] {
  const evidence: AdaptationSourceEvidence[] = []
  let budget = Math.max(LEAST_LENGTH, maxChars)
  for (const { id, number, title, startOffset, endOffset } of chapters) {
    if (budget <= 0) break
    const range = ranges.find(({ start, end }) => number >= start && number <= end)
    const excerpt = range ? text.slice(startOffset, endOffset).trim().slice(0, budget) : ''
    if (!range || !excerpt) continue
    budget -= excerpt.length
    evidence.push({
      chapterId: id,
      chapterNumber: number,
      chapterTitle: title,
      excerpt,
      dialogueQuotes: quotesIn(excerpt, startOffset),
      purpose: range.purpose ?? DEFAULT_PURPOSE,
    })
  }
  return evidence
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
