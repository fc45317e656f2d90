// Readers cite paragraphs by number; the quotations of a card are then taken from the text itself.
import { buildReadingSourceSegments } from '../long-text-decomposition/source-segments'
import { groupBy, spreadSample } from '../values'
import type { AssetRegistryEntry, CardEvidence, JobChapter } from './types'

const DECOMPOSITION_MAX_CARD_EVIDENCE = 8
const QUOTE_LENGTH = 160

export type ChaptersById = ReadonlyMap<string, JobChapter>

export const chaptersById = (chapters: readonly JobChapter[]): ChaptersById =>
  new Map(chapters.map((chapter) => [chapter.id, chapter]))

/** The paragraphs within a range of the text. They keep the numbers that they have in the whole. */
export function sourceSegments(text: string, range = { start: 0, end: text.length }): { id: string; text: string }[] {
  return buildReadingSourceSegments({ text })
    .map(({ id, start, end }) => ({
      id,
      text: text.slice(Math.max(start, range.start), Math.min(end, range.end)).trim(),
    }))
    .filter((segment) => segment.text)
}

const paragraphCache = new WeakMap<JobChapter, string[]>()

/** The paragraph that a source such as p0003 names. */
export function paragraphOf(chapter: JobChapter, source: string): string | undefined {
  const paragraphs = paragraphCache.get(chapter) ?? sourceSegments(chapter.text).map(({ text }) => text)
  paragraphCache.set(chapter, paragraphs)
  return /^p\d+$/.test(source) ? paragraphs[Number(source.slice(1)) - 1] : undefined
}

export const quoteFrom = ({ id, title, order }: JobChapter, quote: string): CardEvidence => ({
  chapterId: id,
  chapterTitle: title,
  chapterOrder: order,
  quote,
})

/** The whole paragraphs that an entry's mentions cite, each once, in the order of the book. */
export function citedParagraphs(entry: AssetRegistryEntry, chapters: ChaptersById) {
  const cited = new Map<string, CardEvidence & { source: string }>()
  for (const { chapterId, sources } of entry.mentions.toSorted((a, b) => a.chapterOrder - b.chapterOrder)) {
    const chapter = chapters.get(chapterId)
    for (const source of sources) {
      const quote = chapter && paragraphOf(chapter, source)
      if (quote) cited.set(`${chapterId}:${source}`, { ...quoteFrom(chapter, quote), source })
    }
  }
  return [...cited.values()]
}

/** One quotation for each of a sample of the entry's chapters: the card's own where it stands in a cited paragraph. */
export function completeRegistryEvidence(
  entry: AssetRegistryEntry,
  chapters: ChaptersById,
  preferred: readonly CardEvidence[] = [],
): CardEvidence[] {
  const byChapter = groupBy(citedParagraphs(entry, chapters), ({ chapterId }) => chapterId)
  const chosen = spreadSample([...byChapter], DECOMPOSITION_MAX_CARD_EVIDENCE).flatMap(([chapterId, paragraphs]) => {
    const isCited = (quote: string) => quote !== '' && paragraphs.some((paragraph) => paragraph.quote.includes(quote))
    const item = preferred.find((own) => own.chapterId === chapterId && isCited(own.quote)) ?? paragraphs[0]
    const chapter = chapters.get(chapterId)
    return item && chapter ? [quoteFrom(chapter, item.quote.slice(0, QUOTE_LENGTH))] : []
  })
  return chosen.length > 0 ? chosen : preferred.slice(0, DECOMPOSITION_MAX_CARD_EVIDENCE)
}
