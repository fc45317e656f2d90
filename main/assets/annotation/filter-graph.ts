// The marks as box and text filters, for an ffmpeg that cannot read SVG.
import { arrowheadEnds, type MarkPoint, normalizeAnnotationMarks } from '@shared/images/annotations'
import { clamp } from '@shared/values'
import { labelLines, markSizes, rectangleBetween } from './geometry'

const MAX_LINE_BOXES = 2500
const TOO_DENSE = '站位图标注过密，请减少坐标标记'

type Box = ReturnType<typeof rectangleBetween>

const rounded = ({ x, y }: MarkPoint) => ({ x: Math.round(x), y: Math.round(y) })
const escapeOption = (value: string) => `'${value.replaceAll("'", '').replaceAll(':', '\\:')}'`

/** A size of 0 would mean the whole picture. */
function drawbox({ x, y, width, height }: Box, color: string, thickness: number | 'fill'): string {
  return `drawbox=x=${Math.round(x)}:y=${Math.round(y)}:w=${width || 1}:h=${height || 1}:color=${color}:t=${thickness}`
}

function lineFilters(from: MarkPoint, to: MarkPoint, color: string, stroke: number): string[] {
  const solid = (box: Box) => drawbox(box, color, 'fill')
  const span = rectangleBetween(from, to)
  if (span.width === 0) return [solid({ ...span, x: from.x - stroke / 2, width: stroke })]
  if (span.height === 0) return [solid({ ...span, y: from.y - stroke / 2, height: stroke })]
  const steps = clamp(Math.ceil(Math.hypot(span.width, span.height) / (0.75 * stroke)), 1, 64)
  return Array.from({ length: steps + 1 }, (_, step) => {
    const at = (axis: 'x' | 'y') => from[axis] + ((to[axis] - from[axis]) * step) / steps - stroke / 2
    return solid({ x: at('x'), y: at('y'), width: stroke, height: stroke })
  })
}

/** A label's text stands in a file of its own, and never in the graph. */
export function buildFilterAnnotationGraph(
  width: number,
  height: number,
  marks: readonly unknown[],
  { fontFile, shownWidth }: { fontFile?: string; shownWidth?: number } = {},
) {
  const sizes = markSizes(width, shownWidth)
  const stroke = Math.round(sizes.stroke)
  const size = Math.round(sizes.font)
  const edge = Math.round(2 * sizes.pixel)
  const font = fontFile ? `fontfile=${escapeOption(fontFile)}` : 'font=sans-serif'
  const boxes: string[] = []
  const textFiles: { name: string; text: string; filter: string }[] = []
  let boxesLeft = MAX_LINE_BOXES

  function drawLine(from: MarkPoint, to: MarkPoint, color: string): void {
    if (boxesLeft <= 0) throw new Error(TOO_DENSE)
    const filters = lineFilters(from, to, color, stroke)
    boxes.push(...filters)
    boxesLeft -= filters.length
  }

  function drawText(text: string, { x, y }: MarkPoint, color: string): void {
    const name = `label-${textFiles.length}.txt`
    const look = `fontcolor=${color}:fontsize=${size}:borderw=${edge}:bordercolor=black@0.6:line_spacing=${edge}:expansion=none`
    if (text)
      textFiles.push({
        name,
        text,
        filter: `drawtext=${font}:${look}:x=${x}:y=${y - size}:textfile=${escapeOption(name)}`,
      })
  }

  for (const mark of normalizeAnnotationMarks(marks)) {
    const points = mark.points.map(({ x, y }) => rounded({ x: x * width, y: y * height }))
    const [first, last] = [points[0]!, points.at(-1)!]
    const color = mark.color.replace('#', '0x')
    if (mark.tool === 'text') drawText(labelLines(mark).join('\n'), first, color)
    else if (points.length < 2) continue
    else if (mark.tool === 'rectangle') boxes.push(drawbox(rectangleBetween(first, last), color, stroke))
    else if (mark.tool === 'arrow') {
      drawLine(first, last, color)
      for (const end of arrowheadEnds(first, last, sizes.pixel)) drawLine(last, rounded(end), color)
    } else {
      for (const [index, to] of points.slice(1).entries()) drawLine(points[index]!, to, color)
      if (boxesLeft <= 0) throw new Error(TOO_DENSE)
    }
  }

  const filters = [...boxes, ...textFiles.map(({ filter }) => filter)]
  return { graph: [...(filters.length ? ['format=rgba', ...filters] : []), 'format=rgb24'].join(','), textFiles }
}
