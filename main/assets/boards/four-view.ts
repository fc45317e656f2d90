// A four-view board shows one place from four sides, in 2 × 2 cells around a dark cross.
import {
  type Bitmap,
  cellsBetween,
  colourAt,
  cropToPngDataUrl,
  type Direction,
  type DividerRange,
  decodeBitmap,
  linesOf,
} from './bitmap'

const DARK = 72
const MIN_DARK_RATIO = 0.18
const SUFFIXES = 'abcd'

function measureLine(image: Bitmap, direction: Direction, index: number) {
  const { length } = linesOf(image, direction)
  const step = Math.max(1, Math.floor(length / 720))
  let [sum, dark] = [0, 0]
  for (let position = 0; position < length; position += step) {
    const [red, green, blue] = colourAt(image, direction, index, position)
    const brightness = (red + green + blue) / 3
    sum += brightness
    if (brightness <= DARK) dark++
  }
  const samples = Math.ceil(length / step)
  const [brightness, darkRatio] = [sum / samples, dark / samples]
  return { index, brightness, darkRatio, score: darkRatio * 255 - brightness }
}

/** The centre line, where there is no dark one near it. */
export function findFourViewDividerRange(image: Bitmap, direction: Direction): DividerRange {
  const { count } = linesOf(image, direction)
  const centre = Math.floor(count / 2)
  const radius = Math.max(8, Math.floor(count * 0.12))
  const measure = (index: number) => measureLine(image, direction, index)

  let best = measure(Math.max(1, centre - radius))
  for (let index = best.index + 1; index <= Math.min(count - 2, centre + radius); index++) {
    const line = measure(index)
    if (line.score > best.score) best = line
  }
  if (best.darkRatio < MIN_DARK_RATIO) return { start: centre, end: centre }

  const threshold = Math.min(96, best.brightness + 28)
  const widest = Math.max(3, Math.floor(count * 0.025))
  let [start, end] = [best.index, best.index]
  const takes = (index: number) => end - start + 1 < widest && measure(index).brightness <= threshold
  while (start > 1 && takes(start - 1)) start--
  while (end < count - 2 && takes(end + 1)) end++
  return { start, end }
}

/** Top left, top right, bottom left, bottom right. */
export async function splitFourViewDataUrlIntoParts(dataUrl: string): Promise<{ suffix: string; dataUrl: string }[]> {
  const board = await decodeBitmap(dataUrl)
  if (!board) throw new Error('四面图图片数据无效，无法切分')
  if (board.width < 4 || board.height < 4) throw new Error('四面图尺寸过小，无法切分')
  const [column, row] = [findFourViewDividerRange(board, 'vertical'), findFourViewDividerRange(board, 'horizontal')]
  const views = cellsBetween(board, [column], [row])
  if (views.some(({ width, height }) => width <= 0 || height <= 0))
    throw new Error('四面图十字分割线识别失败，无法切分')
  return Promise.all(
    views.map(async (view, index) => ({
      suffix: SUFFIXES.charAt(index),
      dataUrl: await cropToPngDataUrl(board, view),
    })),
  )
}
