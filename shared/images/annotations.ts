import { asList, asRecord, asText, clamp, isOneOf, recordList } from '@shared/values'

const ANNOTATION_TOOLS = ['pen', 'arrow', 'rectangle', 'text'] as const
export const DEFAULT_MARK_COLOR = '#ff3b30'
export const MAX_MARKS = 500

/** Fractions of the image, from its top left corner. */
export interface MarkPoint {
  x: number
  y: number
}

export interface AnnotationMark {
  tool: (typeof ANNOTATION_TOOLS)[number]
  /** A pen's path; an arrow's tail and tip; a rectangle's opposite corners; the left end of a text's first baseline. */
  points: MarkPoint[]
  /** "#" and six hexadecimal digits. */
  color: string
  text?: string
}

/** In pixels, on a picture that is shown this wide. */
export const markSizesAt = (width: number) => ({
  stroke: clamp(width / 240, 2, 5),
  font: clamp(width / 34, 14, 28),
})

/** The outer ends of the two strokes that start at the tip. Points are pixels here, `pixel` the size of a shown one. */
export function arrowheadEnds(tail: MarkPoint, tip: MarkPoint, pixel = 1): MarkPoint[] {
  const length = clamp(0.16 * Math.hypot(tip.x - tail.x, tip.y - tail.y), 10 * pixel, 26 * pixel)
  const shaft = Math.atan2(tip.y - tail.y, tip.x - tail.x)
  return [shaft - Math.PI / 6, shaft + Math.PI / 6].map((angle) => ({
    x: tip.x - length * Math.cos(angle),
    y: tip.y - length * Math.sin(angle),
  }))
}

const isCoordinate = (value: unknown): value is number => Number.isFinite(value)

function readPoint(value: unknown): MarkPoint | undefined {
  const { x, y } = asRecord(value)
  return isCoordinate(x) && isCoordinate(y) ? { x: clamp(x, 0, 1), y: clamp(y, 0, 1) } : undefined
}

/** Colours and coordinates end up in a filter text, and a filter can read files: only plain ones pass. */
export function normalizeAnnotationMarks(value: unknown): AnnotationMark[] {
  return recordList(asList(value).slice(0, MAX_MARKS)).flatMap((mark) => {
    const points = asList(mark.points).map(readPoint)
    if (!isOneOf(mark.tool, ANNOTATION_TOOLS) || !points.length || !points.every((point) => point !== undefined))
      return []
    const color = /^#[0-9a-f]{6}$/i.exec(asText(mark.color))?.[0] ?? DEFAULT_MARK_COLOR
    return { tool: mark.tool, points, color, text: asText(mark.text) }
  })
}
