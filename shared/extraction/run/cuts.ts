// Where a text may be cut.

/** The better kinds first: paragraph, line, sentence. */
const BOUNDARIES = [/(?:\r?\n[ \t]*){2,}/g, /\r?\n/g, /[。！？!?；;]+[”’」』）》】]*[ \t]*/g]

/** For each kind, the positions just after its boundaries. */
function boundariesIn(text: string, start: number, end: number): number[][] {
  const window = text.slice(start, end)
  return BOUNDARIES.map((pattern) =>
    [...window.matchAll(pattern)].map((found) => start + found.index + found[0].length),
  )
}

/** Steps back out of a surrogate pair, unless that would reach `floor`. */
export function wholeCharacterCut(text: string, position: number, floor = 0): number {
  const isInsidePair = (text.codePointAt(position - 1) ?? 0) > 0xffff
  return isInsidePair && position - 1 > floor ? position - 1 : position
}

/** On a tie the earlier one. */
export function nearestTo(middle: number, positions: readonly number[]): number | undefined {
  return positions.toSorted((a, b) => Math.abs(a - middle) - Math.abs(b - middle))[0]
}

/** The last boundary of the best kind in the second half of the stretch. */
export function chooseForwardBoundary(text: string, start: number, limit: number): number {
  const minimum = start + Math.floor((limit - start) / 2)
  const last = boundariesIn(text, start, limit).map((positions) => positions.at(-1))
  return last.find((position) => position !== undefined && position >= minimum) ?? wholeCharacterCut(text, limit, start)
}

export function chooseMiddleBoundary(text: string): number {
  const middle = Math.floor(text.length / 2)
  const kinds = boundariesIn(text, Math.floor(text.length * 0.3), Math.ceil(text.length * 0.7))
  return nearestTo(middle, kinds.find((positions) => positions.length) ?? []) ?? wholeCharacterCut(text, middle)
}
