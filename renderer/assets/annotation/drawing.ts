/*
 * Paints annotation marks on a canvas that lies over the image. Points are fractions of the image;
 * the helpers multiply them by the layer's size in CSS pixels, and the transform set in
 * `prepareSurface` turns those into bitmap pixels. `drawMarks` prepares the surface, sets the line
 * style the helpers share, paints the marks in order so that later ones lie on top, and adds the
 * selection last.
 */
import { type AnnotationMark, arrowheadEnds, type MarkPoint, markSizesAt } from '@shared/images/annotations'
import { clamp } from '@shared/values'
import { handlesOf, rectangleCorners } from './geometry'

const HANDLE_RADIUS = 5

/**
 * Width and height are CSS pixels of the layer, not the size of the bitmap.
 */
interface Surface {
  context: CanvasRenderingContext2D
  width: number
  height: number
}

/**
 * Only builds the path; the caller strokes it. The first `lineTo` on an empty path acts as a
 * `moveTo`, so the first point needs no special case.
 */
function drawPath({ context, width, height }: Surface, points: readonly MarkPoint[]): void {
  context.beginPath()
  for (const { x, y } of points) context.lineTo(x * width, y * height)
}

function drawBox(surface: Surface, points: readonly MarkPoint[]): void {
  drawPath(surface, rectangleCorners(points))
  surface.context.closePath()
  surface.context.stroke()
}

function drawDot({ context, width, height }: Surface, { x, y }: MarkPoint, radius: number): void {
  context.beginPath()
  context.arc(x * width, y * height, radius, 0, 2 * Math.PI)
  context.fill()
}

function drawArrow({ context, width, height }: Surface, from: MarkPoint, to: MarkPoint): void {
  // The head is worked out in pixels, because fractions of width and height differ in scale and
  // would skew it on an image that is not square.
  const tail = { x: from.x * width, y: from.y * height }
  const tip = { x: to.x * width, y: to.y * height }
  context.beginPath()
  for (const end of [tail, ...arrowheadEnds(tail, tip)]) {
    // Shaft and head are separate lines that each end at the tip. Without the move, a line would
    // also run from the tip to the next end.
    context.moveTo(end.x, end.y)
    context.lineTo(tip.x, tip.y)
  }
  context.stroke()
}

function drawLabel({ context, width, height }: Surface, { x, y }: MarkPoint, text: string): void {
  // Font and shadow are restored afterwards, or the shadow would fall on the marks painted later.
  context.save()
  context.font = `600 ${markSizesAt(width).font}px sans-serif`
  context.shadowColor = 'rgb(0 0 0 / 60%)'
  context.shadowBlur = 3
  context.fillText(text, x * width, y * height)
  context.restore()
}

function drawMark(surface: Surface, { tool, points, color, text }: AnnotationMark): void {
  const { context } = surface
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return
  context.strokeStyle = context.fillStyle = color
  // A pen with one point becomes a filled dot as wide as its stroke, since its radius is half the
  // line width. An arrow or rectangle with one point has no extent yet and is not painted.
  if (tool === 'text') drawLabel(surface, first, text ?? '')
  else if (tool === 'pen' && points.length === 1) drawDot(surface, first, context.lineWidth / 2)
  else if (tool === 'pen') {
    drawPath(surface, points)
    context.stroke()
  } else if (points.length > 1 && tool === 'arrow') drawArrow(surface, first, last)
  else if (points.length > 1) drawBox(surface, points)
}

function drawSelection(surface: Surface, mark: AnnotationMark): void {
  const { context } = surface
  context.save()
  context.strokeStyle = '#fff'
  context.fillStyle = mark.color
  context.lineWidth = 1.5
  if (mark.tool === 'rectangle') {
    context.setLineDash([4, 3])
    drawBox(surface, mark.points)
    // Dashes are for the frame only; the rings around the handles are solid.
    context.setLineDash([])
  }
  for (const handle of handlesOf(mark)) {
    drawDot(surface, handle, HANDLE_RADIUS)
    // `drawDot` leaves its circle as the current path, so this puts a white ring around the same
    // dot.
    context.stroke()
  }
  context.restore()
}

/** The bitmap follows the pixels of the screen, at most two for one, and is replaced only when its size changes. */
function prepareSurface(canvas: HTMLCanvasElement, layer: HTMLElement): Surface | undefined {
  const context = canvas.getContext('2d')
  const { clientWidth: width, clientHeight: height } = layer
  if (!context || !width || !height) return undefined
  // A ratio of 3 is lowered to 2 and one of 0.8 raised to 1. At 1.5 a layer 801 wide gets 1202
  // columns.
  const ratio = clamp(window.devicePixelRatio || 1, 1, 2)
  const [columns, rows] = [Math.max(1, Math.round(width * ratio)), Math.max(1, Math.round(height * ratio))]
  // Assigning a canvas size clears the bitmap and resets the context, even when the value is the
  // same.
  if (canvas.width !== columns) canvas.width = columns
  if (canvas.height !== rows) canvas.height = rows
  // Set after the size, whose change resets it. `setTransform` replaces the old scale, so repeated
  // drawing does not multiply it.
  context.setTransform(ratio, 0, 0, ratio, 0, 0)
  context.clearRect(0, 0, width, height)
  return { context, width, height }
}

export function drawMarks(
  canvas: HTMLCanvasElement,
  layer: HTMLElement,
  marks: readonly AnnotationMark[],
  selected: AnnotationMark | undefined,
): void {
  const surface = prepareSurface(canvas, layer)
  if (!surface) return
  const { context, width } = surface
  // Set on each drawing, as a resized canvas has lost its line style.
  context.lineCap = context.lineJoin = 'round'
  context.lineWidth = markSizesAt(width).stroke
  for (const mark of marks) drawMark(surface, mark)
  if (selected) drawSelection(surface, selected)
}
