// A blocking map as marks: the grid, the furniture, and for each person an arrow and a label that covers nothing.
import type { AnnotationMark, MarkPoint } from '@shared/images/annotations'
import { BLOCKING_CHARACTER_COLORS, BLOCKING_DIRECTIONS, type BlockingMapLayout } from '@shared/storyboard/blocking-map'
import { clamp } from '@shared/values'

const VIEWPORT_MIN = 0.08
const VIEWPORT_MAX = 0.92
const ARROW_LENGTH = 0.075
const LABEL_ABOVE = 0.045
const LABEL_BELOW = 0.01
const SEARCH_STEP = 0.025

interface Box {
  min: MarkPoint
  max: MarkPoint
}

const toViewport = (value: number) => VIEWPORT_MIN + value * (VIEWPORT_MAX - VIEWPORT_MIN)
const placed = ({ x, y }: MarkPoint) => ({ x: toViewport(x), y: toViewport(y) })
const inViewport = (value: number) => clamp(value, VIEWPORT_MIN, VIEWPORT_MAX)
const labelWidth = (name: string) => Math.min(0.7, 0.06 + 0.029 * [...name].length)
const labelBox = ({ x, y }: MarkPoint, width: number) => ({
  min: { x, y: y - LABEL_ABOVE },
  max: { x: x + width, y: y + LABEL_BELOW },
})
const overlaps = (a: Box, b: Box) => a.min.x < b.max.x && b.min.x < a.max.x && a.min.y < b.max.y && b.min.y < a.max.y

function anchorInViewport({ x, y }: MarkPoint, width: number, headroom: number): MarkPoint {
  return {
    x: clamp(x, VIEWPORT_MIN, VIEWPORT_MAX - width),
    y: clamp(y, VIEWPORT_MIN + headroom, VIEWPORT_MAX - LABEL_BELOW),
  }
}

function gridMarks(): AnnotationMark[] {
  const line = (from: MarkPoint, to: MarkPoint): AnnotationMark => ({
    tool: 'pen',
    color: '#27374b',
    points: [placed(from), placed(to)],
  })
  const tenths = Array.from({ length: 9 }, (_, index) => (index + 1) / 10)
  return [
    ...tenths.flatMap((at) => [line({ x: at, y: 0 }, { x: at, y: 1 }), line({ x: 0, y: at }, { x: 1, y: at })]),
    { tool: 'rectangle', color: '#526881', points: [placed({ x: 0, y: 0 }), placed({ x: 1, y: 1 })] },
  ]
}

function freeAnchor(preferred: MarkPoint, width: number, occupied: readonly Box[]): MarkPoint | undefined {
  const fits = (anchor: MarkPoint) => !occupied.some((box) => overlaps(box, labelBox(anchor, width)))
  if (fits(preferred)) return preferred
  const distance = ({ x, y }: MarkPoint) => (x - preferred.x) ** 2 + (y - preferred.y) ** 2
  let nearest: MarkPoint | undefined
  for (let y = VIEWPORT_MIN + LABEL_ABOVE; y <= VIEWPORT_MAX - LABEL_BELOW; y += SEARCH_STEP) {
    for (let x = VIEWPORT_MIN; x <= VIEWPORT_MAX - width; x += SEARCH_STEP) {
      if (fits({ x, y }) && (!nearest || distance({ x, y }) < distance(nearest))) nearest = { x, y }
    }
  }
  return nearest
}

/** For a ground of its own: pictures of scenes show a view, in which a place on the plan would be one on the wall. */
export function buildBlockingMapMarks(layout: BlockingMapLayout): AnnotationMark[] {
  const marks = gridMarks()
  const occupied: Box[] = []
  for (const { name, ...corners } of layout.furniture) {
    const [min, max] = [placed(corners.min), placed(corners.max)]
    const anchor = anchorInViewport({ x: min.x + 0.008, y: min.y + 0.04 }, labelWidth(name), 0.04)
    marks.push(
      { tool: 'rectangle', color: '#94a3b8', points: [min, max] },
      { tool: 'text', color: '#cbd5e1', points: [anchor], text: name },
    )
    occupied.push({ min, max })
  }
  for (const [index, person] of layout.characters.entries()) {
    const color = BLOCKING_CHARACTER_COLORS[index]!
    const facing = BLOCKING_DIRECTIONS[person.facing]
    const origin = placed(person)
    const tip = { x: inViewport(origin.x + ARROW_LENGTH * facing.x), y: inViewport(origin.y + ARROW_LENGTH * facing.y) }
    const width = labelWidth(person.name)
    const beside = { x: origin.x - width / 2, y: facing.y < 0 ? origin.y + 0.047 : origin.y - 0.027 }
    const anchor = freeAnchor(anchorInViewport(beside, width, LABEL_ABOVE), width, occupied)
    if (!anchor) throw new Error(`站位图空间不足，无法放置「${person.name}」标签`)
    occupied.push(labelBox(anchor, width))
    marks.push(
      { tool: 'arrow', color, points: [origin, tip] },
      { tool: 'text', color, points: [anchor], text: `C${index + 1} ${person.name}` },
    )
  }
  return marks
}
