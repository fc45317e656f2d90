// A long text in pieces that a model reads one by one.

/** As much as one request reads: an ordinary chapter whole. So much of a piece stands in the next one, too. */
export const PIECES = { maxCharacters: 6000, overlapCharacters: 200 }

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

export function piecesOf(text: string, { maxCharacters, overlapCharacters }: typeof PIECES) {
  const pieces: { start: number; end: number }[] = []
  for (let start = 0, end = 0; end < text.length; start = beforePair(text, end - overlapCharacters)) {
    end = endOfPiece(text, start, maxCharacters, Math.floor(maxCharacters * 0.65))
    pieces.push({ start, end })
  }
  return pieces
}
