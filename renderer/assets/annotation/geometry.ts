// Where marks lie and how they are grabbed, in fractions of the image: x of its width, y of its height.
import type { AnnotationMark, MarkPoint } from '@shared/images/annotations'
import { clamp } from '@shared/values'

const GRAB_PIXELS = 12
const GRAB_RANGE = [0.012, 0.05] as const
const TEXT_GRAB = 0.045
const DOT_LENGTH = 0.001

/** What a press has hold of: the whole mark, or with `handle` a rectangle's corner or an arrow's end. */
export interface Grip {
  index: number
  handle?: number
}

type Marks = readonly AnnotationMark[]

export const clampedPoint = (x: number, y: number): MarkPoint => ({ x: clamp(x, 0, 1), y: clamp(y, 0, 1) })

export const grabTolerance = (width: number, height: number) =>
  clamp(GRAB_PIXELS / Math.max(width, height), ...GRAB_RANGE)

const distance = (a: MarkPoint, b: MarkPoint) => Math.hypot(a.x - b.x, a.y - b.y)

function distanceToSegment(point: MarkPoint, from: MarkPoint, to: MarkPoint): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const length = dx * dx + dy * dy
  const share = length ? clamp(((point.x - from.x) * dx + (point.y - from.y) * dy) / length, 0, 1) : 0
  return distance(point, { x: from.x + share * dx, y: from.y + share * dy })
}

/** From the top left one clockwise; none for a mark without points. */
export function rectangleCorners(points: readonly MarkPoint[]): MarkPoint[] {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return []
  const [left, right] = [Math.min(first.x, last.x), Math.max(first.x, last.x)]
  const [top, bottom] = [Math.min(first.y, last.y), Math.max(first.y, last.y)]
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}

/** The points by which a mark shows that it is selected. */
export function handlesOf({ tool, points }: AnnotationMark): MarkPoint[] {
  if (tool === 'rectangle') return rectangleCorners(points)
  return tool === 'text' ? points.slice(0, 1) : [points[0], points.at(-1)].flatMap((point) => point ?? [])
}

/** Nothing when the mark is missed. */
function gripOf({ tool, points }: AnnotationMark, at: MarkPoint, tolerance: number): Omit<Grip, 'index'> | undefined {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return undefined
  const isNear = (point: MarkPoint) => distance(point, at) <= tolerance
  if (tool === 'text') return distance(first, at) <= Math.max(2 * tolerance, TEXT_GRAB) ? {} : undefined
  if (tool === 'pen') {
    const isOnPath = points.some(
      (point, index) => distanceToSegment(at, points[index - 1] ?? point, point) <= tolerance,
    )
    return isOnPath ? {} : undefined
  }
  if (points.length < 2) return undefined
  const handle = (tool === 'rectangle' ? rectangleCorners(points) : [first, last]).findIndex(isNear)
  if (handle >= 0) return { handle }
  if (tool === 'arrow') return distanceToSegment(at, first, last) <= tolerance ? {} : undefined
  const isInside = (value: number, one: number, other: number) =>
    value >= Math.min(one, other) - tolerance && value <= Math.max(one, other) + tolerance
  return isInside(at.x, first.x, last.x) && isInside(at.y, first.y, last.y) ? {} : undefined
}

/** Of marks that overlap, the one on top. */
export function hitTest(marks: Marks, at: MarkPoint, tolerance: number): Grip | undefined {
  for (let index = marks.length - 1; index >= 0; index--) {
    const mark = marks[index]
    const grip = mark && gripOf(mark, at, tolerance)
    if (grip) return { index, ...grip }
  }
  return undefined
}

/** The mark as it lay at the press, taken along from there to where the pointer is now. */
export function draggedMark(mark: AnnotationMark, { handle }: Grip, from: MarkPoint, to: MarkPoint): AnnotationMark {
  const { tool, points } = mark
  if (handle === undefined) {
    const moved = points.map(({ x, y }) => clampedPoint(x + to.x - from.x, y + to.y - from.y))
    return { ...mark, points: moved }
  }
  const opposite = tool === 'rectangle' ? rectangleCorners(points)[(handle + 2) % 4] : points.at(handle - 1)
  if (!opposite) return mark
  return { ...mark, points: tool === 'arrow' && handle === 0 ? [to, opposite] : [opposite, to] }
}

/** The host draws a pen from two points on, so a dot gets a second one, still inside the image. */
export function withVisibleDots(marks: Marks): AnnotationMark[] {
  const beside = (value: number) => (value < 0.5 ? value + DOT_LENGTH : value - DOT_LENGTH)
  return marks.map((mark) => {
    const [dot, ...more] = mark.points
    if (mark.tool !== 'pen' || !dot || more.length > 0) return mark
    return { ...mark, points: [dot, { x: beside(dot.x), y: beside(dot.y) }] }
  })
}
