import {
  type AnnotationMark,
  arrowheadEnds,
  type MarkPoint,
  normalizeAnnotationMarks,
} from '@shared/images/annotations'
import { labelLines, markSizes, rectangleBetween } from './geometry'

const MAX_PEN_POINTS = 20_000
const ROUND = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round' }
const HALO = { stroke: '#000', 'stroke-opacity': '.45', 'paint-order': 'stroke' }

const escapeXml = (text: string) => text.replace(/[<>&"']/g, (character) => `&#${character.charCodeAt(0)};`)
const pair = ({ x, y }: MarkPoint) => `${x},${y}`

function element(name: string, attributes: Record<string, string | number>, content = ''): string {
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${value}"`)
  return `<${name}${written.join('')}>${content}</${name}>`
}

function label(mark: AnnotationMark, { x, y }: MarkPoint, { font: size, pixel }: ReturnType<typeof markSizes>): string {
  const lines = labelLines(mark).map((line, index) => element('tspan', { x, dy: index && 1.2 * size }, escapeXml(line)))
  // The language chooses the font behind the generic name, and with it the Chinese forms of the characters.
  const font = { 'font-family': 'sans-serif', 'font-size': size, 'font-weight': 600, 'xml:lang': 'zh-CN' }
  const look = { fill: mark.color, ...font, ...HALO, 'stroke-width': 2 * pixel }
  return lines.length ? element('text', { x, y, ...look }, lines.join('')) : ''
}

export function buildAnnotationSvg(
  width: number,
  height: number,
  marks: readonly unknown[],
  shownWidth?: number,
): string {
  const sizes = markSizes(width, shownWidth)
  let penPointsLeft = MAX_PEN_POINTS

  function draw(mark: AnnotationMark): string {
    const points = mark.points.map(({ x, y }) => ({ x: x * width, y: y * height }))
    const [first, last] = [points[0]!, points.at(-1)!]
    const stroke = { fill: 'none', stroke: mark.color, 'stroke-width': sizes.stroke }
    const shape = points.length > 1 && mark.tool
    if (shape === 'rectangle') return element('rect', { ...rectangleBetween(first, last), ...stroke })
    if (shape === 'arrow') {
      const strokes = [first, ...arrowheadEnds(first, last, sizes.pixel)].map((end) => `M${pair(end)} L${pair(last)}`)
      return element('path', { d: strokes.join(' '), ...stroke, ...ROUND })
    }
    if (shape !== 'pen' || penPointsLeft < 2) return label(mark, first, sizes)
    const path = points.slice(0, penPointsLeft)
    penPointsLeft -= path.length
    return element('polyline', { points: path.map(pair).join(' '), ...stroke, ...ROUND })
  }

  const canvas = { xmlns: 'http://www.w3.org/2000/svg', width, height, viewBox: `0 0 ${width} ${height}` }
  return element('svg', canvas, normalizeAnnotationMarks(marks).map(draw).join(''))
}
