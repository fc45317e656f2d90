// What both renderers draw alike. Points are pixels here.
import { type AnnotationMark, type MarkPoint, markSizesAt } from '@shared/images/annotations'
import { clamp, trimmedText } from '@shared/values'

const MAX_LABEL_LENGTH = 500
const MAX_LABEL_LINES = 8

/** What nobody has seen yet, as a blocking map, is drawn as for a preview of this width. */
const USUAL_PREVIEW_WIDTH = 960
const LARGEST_PIXEL = 64

/** Marks take the share of the picture that they have in its preview, whatever its own size. */
export function markSizes(width: number, shownWidth = USUAL_PREVIEW_WIDTH) {
  const pixel = clamp(width / shownWidth, 1, LARGEST_PIXEL)
  const { stroke, font } = markSizesAt(width / pixel)
  return { pixel, stroke: stroke * pixel, font: font * pixel }
}

export function rectangleBetween(a: MarkPoint, b: MarkPoint) {
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) }
}

/** Without what XML cannot hold: one such character would spoil the whole overlay. */
export function labelLines({ text }: AnnotationMark): string[] {
  const label = trimmedText(text, MAX_LABEL_LENGTH).replace(/(?!\n)[\p{Cc}\p{Cs}\p{Noncharacter_Code_Point}]/gu, '')
  return label ? label.split('\n').slice(0, MAX_LABEL_LINES) : []
}
