import { z } from 'zod'
import { readTags } from '../ai/reply-values'

/** A line with the blank lines that follow it. The segments of a text, joined, give the text back. */
export interface SourceSegment {
  id: string
  text: string
  start: number
  end: number
}

const RANGE = /^p?(\d+)\s*[-~～–—至到]+\s*p?(\d+)$/i
const LONGEST_RANGE = 40

/** A reader cites segments one by one, but models also write p0001-p0003 or p0001、p0002. */
export const citedSegments = z.array(z.string().trim().min(1, '不能为空')).transform((cited) =>
  cited
    .flatMap((text) => readTags(text))
    .flatMap((part) => {
      const [from = 0, to = 0] = RANGE.exec(part)?.slice(1).map(Number) ?? []
      const length = to - from + 1
      if (!from || length < 1 || length > LONGEST_RANGE) return [part]
      return Array.from({ length }, (_, at) => segmentIdOf(from + at))
    }),
)

const segmentIdOf = (number: number) => `p${String(number).padStart(4, '0')}`

const LINE = /[^\r\n]*(?:\r\n|\r|\n)|[^\r\n]+/g

/** Ids are never stored, so whoever reads one back must number the very same text. `start` is its offset. */
export function buildReadingSourceSegments({ text, start = 0 }: { text: string; start?: number }): SourceSegment[] {
  if (!text) return []
  const lineStarts = [...text.matchAll(LINE)].filter(([line]) => line.trim()).map(({ index }) => index)
  const cuts = [0, ...lineStarts.slice(1)]
  return cuts.map((from, index) => {
    const to = cuts[index + 1] ?? text.length
    return { id: segmentIdOf(index + 1), text: text.slice(from, to), start: start + from, end: start + to }
  })
}
