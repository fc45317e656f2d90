// Where a quoted passage stands in an episode's plain text.
import type { EvidenceAnchorStatus } from './types'

const CONTEXT_CHARACTERS = 72

/** Overlapping ones count, since each is a place that a change could mean. */
export function occurrencesOf(text: string, quote: string): number[] {
  const positions: number[] = []
  for (let at = quote ? text.indexOf(quote) : -1; at >= 0; at = text.indexOf(quote, at + 1)) positions.push(at)
  return positions
}

/** What stands around the passage at `position`, within its own lines. */
export function anchorsFor(text: string, position: number, quote: string) {
  const linesBefore = text.slice(0, position).split('\n')
  const end = position + quote.length
  return {
    prefixText: linesBefore.at(-1)?.slice(-CONTEXT_CHARACTERS) ?? '',
    suffixText: text.slice(end, end + CONTEXT_CHARACTERS).split('\n', 1)[0] ?? '',
    locationHint: `正文第 ${linesBefore.length} 行`,
  }
}

export const UNPLACED = { prefixText: '', suffixText: '' }

export function placeQuote(text: string, quote: string): typeof UNPLACED & { anchorStatus: EvidenceAnchorStatus } {
  const [position, ...others] = occurrencesOf(text, quote)
  if (position === undefined) return { ...UNPLACED, anchorStatus: 'missing' }
  if (others.length) return { ...UNPLACED, anchorStatus: 'ambiguous' }
  const { prefixText, suffixText } = anchorsFor(text, position, quote)
  return { prefixText, suffixText, anchorStatus: 'resolved' }
}

export function reviewCardExcerpt(text: string, sourceText: string, radius = 500): string {
  const at = text.indexOf(sourceText)
  return at < 0 ? sourceText : text.slice(Math.max(0, at - radius), at + sourceText.length + radius)
}
