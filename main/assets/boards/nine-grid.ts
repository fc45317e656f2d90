// A nine-grid is a 16:9 board of 3 × 3 equal shots between white lines. Shots count row by row, from 1.
import { assertNativeImageEncodedInputSize } from '@main/asset-files/image-checks'
import {
  type Bitmap,
  BYTES_PER_PIXEL,
  cellsBetween,
  colourAt,
  cropToPngDataUrl,
  type Direction,
  type DividerRange,
  decodeBitmap,
  linesOf,
  type Rect,
} from './bitmap'

const WIDESCREEN = 16 / 9
const MIN_IMAGE = { width: 300, height: 160 }
const MIN_CELL = { width: 64, height: 36 }
const DIVIDER_SHARE = 0.7
const BAND_SHARE = 0.55
const SEGMENT_TOLERANCE = 0.12

export const INVALID_SHOT_NUMBER = '九宫格镜号必须是 1 到 9 的整数'

type Verdict<Facts = unknown> = ({ valid: true } & Facts) | { valid: false; reason: string }

interface Divider extends DividerRange {
  /** The brightest line of the band. */
  index: number
  brightRatio: number
}

const refused = (reason: string) => ({ valid: false, reason }) as const

export const isShotNumber = (shot: number) => Number.isInteger(shot) && shot >= 1 && shot <= 9

/** The share of white along a line, without the outer 2 % at its ends. */
export function brightRatioAt(image: Bitmap, direction: Direction, index: number): number {
  const { length } = linesOf(image, direction)
  const from = Math.round(length * 0.02)
  const to = Math.max(from + 1, Math.round(length * 0.98))
  const step = Math.max(1, Math.floor(length / 900))
  let bright = 0
  for (let position = from; position < to; position += step) {
    const colour = colourAt(image, direction, index, position)
    const darkest = Math.min(...colour)
    if (darkest >= 215 && Math.max(...colour) - darkest <= 40) bright++
  }
  return bright / Math.ceil((to - from) / step)
}

export function findBrightDivider(image: Bitmap, direction: Direction, fraction: number): Divider {
  const { count } = linesOf(image, direction)
  const centre = Math.round(count * fraction)
  const radius = Math.max(4, Math.round(count * 0.04))
  const [first, last] = [Math.max(1, centre - radius), Math.min(count - 2, centre + radius)]
  const shareAt = (index: number) => brightRatioAt(image, direction, index)

  let best = { index: centre, brightRatio: 0 }
  for (let index = first; index <= last; index++) {
    const brightRatio = shareAt(index)
    if (brightRatio > best.brightRatio) best = { index, brightRatio }
  }
  const widest = Math.max(3, Math.round(count * 0.025))
  let [start, end] = [best.index, best.index]
  while (end - start + 1 < widest && start > first && shareAt(start - 1) >= BAND_SHARE) start--
  while (end - start + 1 < widest && end < last && shareAt(end + 1) >= BAND_SHARE) end++
  return { ...best, start, end }
}

function roughlyEqualSegments(dividers: Divider[], length: number): boolean {
  const edges = [0, ...dividers.map(({ index }) => index), length]
  const third = length / 3
  return edges.slice(1).every((edge, before) => Math.abs(edge - edges[before]! - third) <= third * SEGMENT_TOLERANCE)
}

const isUsable = ({ bitmap, width, height }: Bitmap) =>
  width >= MIN_IMAGE.width && height >= MIN_IMAGE.height && bitmap.length >= width * height * BYTES_PER_PIXEL

const isWidescreen = ({ width, height }: Bitmap, tolerance: number) =>
  Math.abs(width / height - WIDESCREEN) / WIDESCREEN <= tolerance

export function validateSceneNineGridBitmap(image: Bitmap): Verdict<{ columns: Divider[]; rows: Divider[] }> {
  if (!isUsable(image)) return refused('九宫格图片尺寸或像素数据无效')
  if (!isWidescreen(image, 0.02)) return refused('九宫格不是 16:9 横版画幅')
  const dividers = (direction: Direction) => [1 / 3, 2 / 3].map((third) => findBrightDivider(image, direction, third))
  const [columns, rows] = [dividers('vertical'), dividers('horizontal')]
  if ([...columns, ...rows].some(({ brightRatio }) => brightRatio < DIVIDER_SHARE)) {
    return refused('未检测到贯穿画面的 3×3 白色分隔线')
  }
  const isEven = roughlyEqualSegments(columns, image.width) && roughlyEqualSegments(rows, image.height)
  return isEven ? { valid: true, columns, rows } : refused('九个画格尺寸不均等')
}

export function resolveSceneNineGridShotCrop(image: Bitmap, shot: number): Verdict<{ rect: Rect }> {
  if (!isShotNumber(shot)) return refused(INVALID_SHOT_NUMBER)
  const board = validateSceneNineGridBitmap(image)
  if (!board.valid) return board
  const rect = cellsBetween(image, board.columns, board.rows)[shot - 1]!
  const isTooSmall = rect.width < MIN_CELL.width || rect.height < MIN_CELL.height
  return isTooSmall ? refused(`镜 ${shot} 的有效画格尺寸过小，无法高清放大`) : { valid: true, rect }
}

export function validateSceneShotUpscaleBitmap(image: Bitmap): Verdict {
  if (!isUsable(image)) return refused('高清结果尺寸或像素数据无效')
  if (!isWidescreen(image, 0.04)) return refused('高清结果不是 16:9 单镜头画幅')
  if (validateSceneNineGridBitmap(image).valid) return refused('高清结果仍是九宫格，没有输出所选单镜头')
  return { valid: true }
}

export async function cropSceneNineGridShotDataUrl(dataUrl: string, shot: number): Promise<string> {
  assertNativeImageEncodedInputSize(dataUrl)
  const board = await decodeBitmap(dataUrl)
  if (!board) throw new Error('九宫格图片数据无效，无法提取所选镜头')
  const crop = resolveSceneNineGridShotCrop(board, shot)
  if (!crop.valid) throw new Error(`无法精确提取镜 ${shot}：${crop.reason}`)
  return cropToPngDataUrl(board, crop.rect).catch((cause) => {
    throw new Error(`镜 ${shot} 裁切结果无效，无法高清放大`, { cause })
  })
}

export async function assertSceneShotUpscaleResult(dataUrl: string, shot: number): Promise<void> {
  const image = await decodeBitmap(dataUrl)
  if (!image) throw new Error(`镜 ${shot} 高清线路返回了无效图片`)
  const verdict = validateSceneShotUpscaleBitmap(image)
  if (!verdict.valid) throw new Error(`镜 ${shot} 高清结果校验失败：${verdict.reason}`)
}
