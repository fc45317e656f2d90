/** A line with the blank lines that follow it. The segments of a text, joined, give the text back. */
export interface SourceSegment {
  id: string
  text: string
  start: number
  end: number
}

const LINE = /[^\r\n]*(?:\r\n|\r|\n)|[^\r\n]+/g

/** Ids are never stored, so whoever reads one back must number the very same text. `start` is its offset. */
export function buildReadingSourceSegments({ text, start = 0 }: { text: string; start?: number }): SourceSegment[] {
  if (!text) return []
  const lineStarts = [...text.matchAll(LINE)].filter(([line]) => line.trim()).map(({ index }) => index)
  const cuts = [0, ...lineStarts.slice(1)]
  return cuts.map((from, index) => {
    const to = cuts[index + 1] ?? text.length
    const id = `p${String(index + 1).padStart(4, '0')}`
    return { id, text: text.slice(from, to), start: start + from, end: start + to }
  })
}
