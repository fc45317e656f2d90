// What both renderers draw alike. Points are pixels here.
import type { AnnotationMark, MarkPoint } from '@shared/images/annotations'
import { clamp, trimmedText } from '@shared/values'

const MAX_LABEL_LENGTH = 500
const MAX_LABEL_LINES = 8

export const strokeWidthFor = (width: number) => clamp(width / 240, 2, 8)
export const fontSizeFor = (width: number) => clamp(width / 34, 14, 28)

/** The outer ends of the two strokes that start at the tip. */
export function arrowheadEnds(tail: MarkPoint, tip: MarkPoint): MarkPoint[] {
  const length = clamp(0.16 * Math.hypot(tip.x - tail.x, tip.y - tail.y), 10, 26)
  const shaft = Math.atan2(tip.y - tail.y, tip.x - tail.x)
  return [shaft - Math.PI / 6, shaft + Math.PI / 6].map((angle) => ({
    x: tip.x - length * Math.cos(angle),
    y: tip.y - length * Math.sin(angle),
  }))
}

export function rectangleBetween(a: MarkPoint, b: MarkPoint) {
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) }
}

/** Without what XML cannot hold: one such character would spoil the whole overlay. */
export function labelLines({ text }: AnnotationMark): string[] {
  const label = trimmedText(text, MAX_LABEL_LENGTH).replace(/(?!\n)[\p{Cc}\p{Cs}\p{Noncharacter_Code_Point}]/gu, '')
  return label ? label.split('\n').slice(0, MAX_LABEL_LINES) : []
}
