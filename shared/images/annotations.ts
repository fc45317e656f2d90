import { asList, asRecord, asText, clamp, isOneOf, recordList } from '@shared/values'

const ANNOTATION_TOOLS = ['pen', 'arrow', 'rectangle', 'text'] as const
/** By their names: "站位图-渡口-….png", "渡口-标注.png". */
const DRAWN_ON = [
  [/^站位图-/, '俯视站位图，只说明谁站在哪里、朝向哪边'],
  [/-标注\.png$/, '图上的箭头、框线和文字是给画面的说明，照着安排'],
] as const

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

/** What somebody who draws from the picture has to know of the marks on it. Nothing for any other picture. */
export function meaningOfMarks(name: string): string | undefined {
  const [, meaning] = DRAWN_ON.find(([pattern]) => pattern.test(name)) ?? []
  return meaning && `${meaning}；这些标记本身不出现在画面里`
}

const WISH_BY_MARKS = /标注|画圈|红[圈框][里内中处]|[圈框](?:出来?|起来)的|箭头(?:所指|指的|处)/

/** A retouch keeps whatever its wish does not name, and so the marks by which the author shows what he means. */
export const ruleForMarksIn = (wish: string): string =>
  WISH_BY_MARKS.test(wish) ? '主图上画的箭头、框线和说明文字只指明改哪里、怎么改，修改后的图片里不保留它们。' : ''
