import { bufferFromDataUrl } from '@main/asset-files/data-urls'
import { DECODING } from '@main/asset-files/image-checks'
import { toDataUrl } from '@main/cloud/images/image-data'
import { createGate } from '@shared/async/gate'

export const BYTES_PER_PIXEL = 4

/** Row after row from the top left; the first three bytes of a pixel are its colour. */
export interface Bitmap {
  bitmap: Uint8Array
  width: number
  height: number
}

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

/** A vertical line is a column, a horizontal one a row. */
export type Direction = 'vertical' | 'horizontal'

/** The first and the last line of a divider. */
export interface DividerRange {
  start: number
  end: number
}

// The library works on the threads that also serve file access, so it may not take them all.
const decoders = createGate(2)

/** Nothing for what cannot be decoded. */
export async function decodeBitmap(dataUrl: string): Promise<Bitmap | undefined> {
  const { default: sharp } = await import('sharp')
  const decode = async () => {
    const image = sharp(bufferFromDataUrl(dataUrl), DECODING).rotate().toColourspace('srgb').ensureAlpha()
    const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
    return { bitmap: data, width: info.width, height: info.height }
  }
  return decoders.run(decode).catch(() => undefined)
}

export async function cropToPngDataUrl({ bitmap, width, height }: Bitmap, { x, y, ...size }: Rect): Promise<string> {
  const { default: sharp } = await import('sharp')
  const image = sharp(bitmap, { raw: { width, height, channels: BYTES_PER_PIXEL } })
  const png = await decoders.run(() =>
    image
      .extract({ left: x, top: y, ...size })
      .png()
      .toBuffer(),
  )
  return toDataUrl('image/png', png.toString('base64'))
}

/** How many lines of this direction the picture has, and how long each is. */
export function linesOf({ width, height }: Bitmap, direction: Direction): { count: number; length: number } {
  return direction === 'vertical' ? { count: width, length: height } : { count: height, length: width }
}

/** The colour at `position` along the line `index`. */
export function colourAt({ bitmap, width }: Bitmap, direction: Direction, index: number, position: number) {
  const offset = (direction === 'vertical' ? position * width + index : index * width + position) * BYTES_PER_PIXEL
  return [bitmap[offset] ?? 0, bitmap[offset + 1] ?? 0, bitmap[offset + 2] ?? 0] as const
}

/** The cells that the dividers leave between them, row by row. No divider line belongs to a cell. */
export function cellsBetween({ width, height }: Bitmap, columns: DividerRange[], rows: DividerRange[]): Rect[] {
  const spans = (dividers: DividerRange[], length: number) =>
    [0, ...dividers.map(({ end }) => end + 1)].map((from, index) => ({
      from,
      size: (dividers[index]?.start ?? length) - from,
    }))
  return spans(rows, height).flatMap((row) =>
    spans(columns, width).map((column) => ({ x: column.from, y: row.from, width: column.size, height: row.size })),
  )
}
