// What the local cloud draws without an image model: a sketch in the layout that was ordered, sealed as a sample.
import { drawFigure, drawObject, FIGURE_BOX, type Figure, THING_BOX } from './figures'
import { drawLandscape, picture, randomSequence, seal } from './landscape'
import type { ImageOrder } from './order'

const SWATCHES = 11
const CLOTHS = ['#e9edf0', '#9c2f2f', '#3f6b5c', '#39455c', '#d9b36a', '#5b4470', '#8aa5b8']
const TRIMS = ['#7d9bb3', '#b98a3e', '#5a3d2b', '#7a2a2e']
const HAIRDOS = ['long', 'bun', 'ponytail'] as const

type Order = Pick<ImageOrder, 'width' | 'height'> & Partial<ImageOrder>
type Sketch = (order: Order, seed: string) => string

function picker(seed: string) {
  const random = randomSequence(seed)
  return <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!
}

const ground = (colour: string) => `<rect width="100%" height="100%" fill="${colour}"/>`

/** Fits a drawing into a box given in fractions of the picture. */
function placed(svg: string, viewBox: string, [x, y, width, height]: number[]): string {
  const percent = (fraction = 0) => `${fraction * 100}%`
  return `<svg x="${percent(x)}" y="${percent(y)}" width="${percent(width)}" height="${percent(height)}" viewBox="${viewBox}">${svg}</svg>`
}

/** `side` × `side` views of one place, between lines of a colour. */
const board =
  (side: number, lines: string): Sketch =>
  ({ width, height }, seed) => {
    const gap = Math.max(2, Math.round(height / 288) * 2)
    const span = (length: number, index: number) => {
      const from = Math.round((length * index) / side) + (index > 0 ? gap / 2 : 0)
      return [from, Math.round((length * (index + 1)) / side) - (index < side - 1 ? gap / 2 : 0) - from] as const
    }
    const cells = Array.from({ length: side * side }, (_, cell) => {
      const [[x, across], [y, down]] = [span(width, cell % side), span(height, Math.floor(cell / side))]
      return `<g transform="translate(${x} ${y})">${drawLandscape(across, down, `${cell}:${seed}`, seed)}</g>`
    })
    return ground(lines) + cells.join('')
  }

const palette: Sketch = ({ width, height }, seed) => {
  const hue = randomSequence(seed)() * 360
  const step = (width * 0.9) / SWATCHES
  const swatches = Array.from({ length: SWATCHES }, (_, index) => {
    const fill = `hsl(${Math.round(hue + index * 14) % 360},${22 + (index % 4) * 7}%,${16 + index * 7}%)`
    return `<rect x="${width * 0.05 + index * step}" y="40%" width="${step * 0.9}" height="50%" fill="${fill}"/>`
  })
  return ground('#fff') + swatches.join('') + seal(width, height)
}

const character: Sketch = ({ width, height }, seed) => {
  const pick = picker(seed)
  const figure: Figure = {
    ...{ dress: pick(['robe', 'robe', 'tunic'] as const), hairdo: pick(HAIRDOS) },
    ...{ cloth: pick(CLOTHS), trim: pick(TRIMS), lining: '#f7f2e8', hair: '#26222a', trousers: '#3a3633' },
  }
  const whole = `0 0 ${FIGURE_BOX.width} ${FIGURE_BOX.height}`
  return [
    ground('#fff'),
    placed(drawFigure(figure), '80 0 240 370', [0.02, 0.06, 0.33, 0.94]),
    placed(drawFigure(figure), whole, [0.37, 0.04, 0.25, 0.92]),
    placed(drawFigure(figure, 'back'), whole, [0.62, 0.04, 0.25, 0.92]),
    seal(width, height),
  ].join('')
}

const prop: Sketch = ({ width, height }, seed) => {
  const pick = picker(seed)
  const object = drawObject(pick([0, 1, 2]), pick(CLOTHS), pick(TRIMS))
  return (
    ground('#fff') +
    placed(object, `0 0 ${THING_BOX.width} ${THING_BOX.height}`, [0, 0.04, 1, 0.92]) +
    seal(width, height)
  )
}

const SKETCHES = new Map(Object.entries({ scene_nine_grid: board(3, '#fff'), palette, character, prop }))
const fourViews = board(2, '#111')

/** One pixel of the seed's own colour, so that no two pictures have the same bytes. */
function signature(seed: string): string {
  const colour = Math.floor(randomSequence(seed)() * 0xffffff)
  return `<rect width="1" height="1" fill="#${colour.toString(16).padStart(6, '0')}"/>`
}

export async function drawSamplePicture(order: Order, seed: string): Promise<Buffer> {
  // Loaded on first use: it is heavy, and most runs draw nothing.
  const { default: sharp } = await import('sharp')
  const { width, height, prompt = '', references = [] } = order
  const kind = order.target?.requestKind ?? ''
  const svg = (content: string) => Buffer.from(picture(width, height, content + signature(seed)))
  const render = (content: string) => sharp(svg(content)).png().toBuffer()
  const landscape = () => render(drawLandscape(width, height, seed))

  const sketch = SKETCHES.get(kind) ?? (!kind && prompt.includes('四面图') && fourViews)
  if (sketch) return render(sketch(order, seed))
  // A palette that goes along stands before the picture that is to follow it.
  const source = kind ? undefined : references[Number(references.length > 1 && prompt.includes('色卡'))]
  if (!source) return landscape()

  // A retouch or an upscale is its source in another tint.
  return sharp(await source.blob.arrayBuffer())
    .resize(width, height, { fit: 'contain', background: '#fff' })
    .modulate({ hue: picker(seed)([-50, -25, 25, 50]) })
    .composite([{ input: svg(seal(width, height)) }])
    .png()
    .toBuffer()
    .catch(landscape)
}
