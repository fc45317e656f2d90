export const HIGH_RES_LANDSCAPE_IMAGE_SIZE = '2048x1152'
export const FOUR_K_LANDSCAPE_IMAGE_SIZE = '3840x2160'
export const CHARACTER_IMAGE_ASPECT_RATIO_LABEL = '16:9'

const LABELLED_SIZES = new Map([
  ['1k', '1024x576'],
  ['2k', HIGH_RES_LANDSCAPE_IMAGE_SIZE],
  ['4k', FOUR_K_LANDSCAPE_IMAGE_SIZE],
])

/** Image models want both edges in steps of this. */
const EDGE_STEP = 16
const RATIO_TOLERANCE = 0.01

export const isResolutionLabel = (size: string) => LABELLED_SIZES.has(size.toLowerCase())

export function parsePixelSize(size: string): { width: number; height: number } | undefined {
  const [, width, height] = /^([1-9]\d*)x([1-9]\d*)$/i.exec(size.trim()) ?? []
  return width && height ? { width: Number(width), height: Number(height) } : undefined
}

/**
 * The pixels for a label or a pixel size: its longer edge at the given aspect ratio. Without a ratio a label is 16:9
 * and pixels stay as they are. Any other size gives the empty text.
 */
export function resolveLandscapeImagePixelSize(size = '', aspectRatio = ''): string {
  const pixels = parsePixelSize(LABELLED_SIZES.get(size.trim().toLowerCase()) ?? size)
  if (!pixels) return ''
  const { width, height } = pixels
  const [across = 0, down = 0] = aspectRatio.split(':').map(Number)
  const ratio = across / down
  const hasRatio = across > 0 && down > 0 && Number.isFinite(ratio)
  if (!hasRatio || Math.abs(width / height - ratio) <= RATIO_TOLERANCE) return `${width}x${height}`
  const long = Math.max(width, height)
  const short = Math.max(1, Math.round((long * Math.min(ratio, 1 / ratio)) / EDGE_STEP)) * EDGE_STEP
  return ratio >= 1 ? `${long}x${short}` : `${short}x${long}`
}
