import { isGptPixelSizeModel, isImage968Model, isMiaowuaiModel } from '@shared/images/models'
import { isResolutionLabel } from '@shared/images/sizes'
import { dropUndefined, finiteNumber, isRecord, trimmedList, trimmedText } from '@shared/values'
import { isManagedImageModel } from './managed-models'

const MODE_NAME = /^[a-z][a-z\d-]{0,63}$/

const PIXEL_SIZES: Partial<Record<string, Partial<Record<string, string>>>> = {
  '1:1': { '1K': '1024x1024', '2K': '2048x2048', '4K': '2880x2880' },
  '16:9': { '1K': '1280x720', '2K': '2048x1152', '4K': '3840x2160' },
  '9:16': { '1K': '720x1280', '2K': '1152x2048', '4K': '2160x3840' },
  '4:3': { '1K': '1152x864', '2K': '2304x1728', '4K': '3264x2448' },
  '3:4': { '1K': '864x1152', '2K': '1728x2304', '4K': '2448x3264' },
  '3:2': { '1K': '1536x1024', '2K': '2048x1360', '4K': '3504x2336' },
  '2:3': { '1K': '1024x1536', '2K': '1360x2048', '4K': '2336x3504' },
}

export interface ManagedCanvasImageRequest {
  canvasModel: string
  prompt: string
  imageMode?: string
  operation?: string
  maskImageDataUrl?: string
  storyboardClipId?: string
  size?: string
  aspectRatio?: string
  resolution?: string
  quality?: string
  outputFormat?: string
  seed?: number
  negativePrompt?: string
  /** The references as the canvas names them, whatever kind of address that is. */
  imageDataUrls?: string[]
}

/** Each line wants its sizes in its own form. */
function dimensionsFor(model: string, given: { size: string; aspectRatio: string; resolution: string }) {
  const { size, aspectRatio } = given
  const resolution = given.resolution || (isResolutionLabel(size) ? size : '')
  const pixels = isGptPixelSizeModel(model) && PIXEL_SIZES[aspectRatio]?.[(resolution || size).toUpperCase()]
  if (isImage968Model(model)) {
    const ratio = aspectRatio || (/^\d+:\d+$/.test(size) ? size : '')
    return { size: pixels || ratio, resolution: resolution.toLowerCase() }
  }
  const chosen = pixels || (/^\d+x\d+$/i.test(size) ? size : aspectRatio || size)
  return isMiaowuaiModel(model) ? { size: chosen, aspectRatio, resolution: resolution.toUpperCase() } : { size: chosen }
}

/** Nothing when the request is not one for the image models of the cloud. */
export function parseManagedCanvasImageRequest(body: unknown): ManagedCanvasImageRequest | undefined {
  if (!isRecord(body)) return undefined
  const text = (...fields: string[]) => trimmedList(fields.map((field) => body[field]))[0]
  const canvasModel = trimmedList([body.model, body.modelVersion, body.canvasModel]).find(isManagedImageModel)
  const prompt = text('prompt')
  const imageMode = text('imageMode', 'mode')
  const operation = text('operation')
  const areModesNamed = [imageMode, operation].every((name) => name === undefined || MODE_NAME.test(name))
  if (!canvasModel || !prompt || !areModesNamed) return undefined

  const dimensions = dimensionsFor(canvasModel, {
    size: trimmedText(body.size),
    aspectRatio: trimmedText(body.aspectRatio),
    resolution: trimmedText(body.resolution),
  })
  const references = trimmedList(body.imageDataUrls ?? body.images)
  return dropUndefined({
    canvasModel,
    prompt,
    imageMode,
    operation,
    maskImageDataUrl: text('maskImageDataUrl', 'mask'),
    storyboardClipId: text('storyboardClipId'),
    size: dimensions.size || undefined,
    aspectRatio: dimensions.aspectRatio || undefined,
    resolution: dimensions.resolution || undefined,
    quality: text('quality'),
    outputFormat: text('outputFormat'),
    seed: finiteNumber(body.seed) || undefined,
    negativePrompt: text('negativePrompt'),
    imageDataUrls: references.length ? references : undefined,
  })
}
