// The model only names segments. Every quote is cut from the source here, so none can be misquoted.
import { cachedFor } from '@shared/values'
import type { EvidenceSnippet } from '../../scenes/types'
import { ContentValidationError } from '../content-errors'
import { distinct, indexBy } from '../lists'
import { buildReadingSourceSegments } from '../source-segments'
import { stableId } from '../stable-id'
import type { QuotedReadingCard, ReadingCard, ReadingCardWire, ReadingChunk, ReadingEvidence } from './card'

/**
 * The order of the parts belongs to the id. Swapping or adding one would give new ids to ranges
 * that stored cards already refer to.
 */
export function evidenceId(projectId: string, sourceHash: string, chapterId: string, start: number, end: number) {
  return stableId('evidence', projectId, sourceHash, chapterId, String(start), String(end))
}

/** The segments as a prompt shows them. */
export const numberedSegments = (chunk: Pick<ReadingChunk, 'text'>) =>
  buildReadingSourceSegments(chunk).map(({ id, text }) => ({ id, text }))

/** Models shorten p0012 to p12. */
export const segmentId = (named = '') =>
  named.replace(/^p?0*(?=\d+$)/i, '').replace(/^\d+$/, (number) => `p${number.padStart(4, '0')}`)

/**
 * `unknownSegment` is the message for a number the chunk doesn't have, so each caller can word it;
 * `detailsBefore` leads the details of both errors. The wire schema allows exactly one source id,
 * hence only the first is looked up.
 */
export function quoteSegments(
  evidence: ReadingCardWire['evidence'],
  chunk: ReadingChunk,
  unknownSegment: string,
  detailsBefore: string[] = [],
): QuotedReadingCard['evidence'] {
  const { text } = chunk
  const segments = indexBy(buildReadingSourceSegments({ text }), ({ id }) => id)
  return evidence.map(({ id, sourceIds }) => {
    const segment = segments.get(segmentId(sourceIds[0]))
    const details = [...detailsBefore, ...sourceIds]
    if (!segment) throw new ContentValidationError('UNKNOWN_SOURCE_ID', unknownSegment, details)
    const { text: quote, start, end } = segment
    if (!quote.trim()) throw new ContentValidationError('EMPTY_SOURCE_EVIDENCE', '空白段不能作为事实证据', details)
    // Looks for the quote both before and after its own place. In a text of three paragraphs of 5,
    // 6 and 5 characters whose first and last are equal, the third starts at 11 but is first found
    // at 0, so it counts as repeated.
    const isRepeated = text.indexOf(quote) !== start || text.includes(quote, start + 1)
    // The context is all the text before and after, so together with the quote it is the whole
    // chunk text, which `locateQuote` can find only once.
    return { id, quote, prefix: isRepeated ? text.slice(0, start) : '', suffix: isRepeated ? text.slice(end) : '' }
  })
}

export function locateQuote(
  quote: string,
  { text, start }: Pick<ReadingChunk, 'text' | 'start'>,
  { prefix = '', suffix = '' } = {},
): { start: number; end: number } {
  // An empty quote would be found at position 0 of any text, so blank ones are refused first.
  if (!quote.trim()) throw new ContentValidationError('EMPTY_QUOTE', '引文不能为空')
  const whole = prefix + quote + suffix
  const at = text.indexOf(whole)
  if (at < 0) throw new ContentValidationError('QUOTE_NOT_FOUND', '引文不在当前来源范围；不能跨章借证据', [quote])
  // Searching from one past the first match also catches a second one that overlaps it.
  if (text.includes(whole, at + 1)) {
    throw new ContentValidationError('AMBIGUOUS_QUOTE', '引文重复，必须补紧邻上下文消歧', [quote])
  }
  // The match begins at the prefix, so its length is added: a chunk at 100, a match at 0 and a
  // prefix of 11 give 111.
  const from = start + at + prefix.length
  return { start: from, end: from + quote.length }
}

/**
 * `legacyEvidence` asks for this index once per id; without the cache, each id would walk the
 * evidence of the cards again.
 */
export const evidenceById = cachedFor((cards: readonly ReadingCard[]) =>
  indexBy(
    cards.flatMap((card) => card.evidence),
    ({ id }) => id,
  ),
)

export const snippetOf = ({ chapterTitle, quote }: ReadingEvidence): EvidenceSnippet => ({
  chapterTitle,
  snippet: quote,
})

/** Evidence as the records of an extraction hold it. */
export function legacyEvidence(evidenceIds: readonly string[], cards: readonly ReadingCard[]): EvidenceSnippet[] {
  // An id cited twice gives one snippet, and an unknown id fails the whole call instead of
  // dropping out unnoticed.
  return distinct(evidenceIds).map((id) => {
    const evidence = evidenceById(cards).get(id)
    if (!evidence) throw new ContentValidationError('UNKNOWN_EVIDENCE', '资产映射缺少证据')
    return snippetOf(evidence)
  })
}
