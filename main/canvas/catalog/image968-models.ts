/*
 * Builds the canvas entry for an image model of one particular line, or nothing if provider, key,
 * protocol or request format do not fit. Unlike the general projection it ignores declared modes,
 * derives them from the reference limit and adds select parameters for ratio, resolution and
 * quality.
 */
import type { CanvasAdvancedParam, CanvasImageModel, CanvasOption } from '@shared/canvas/catalog/types'
import { trimmedList, trimmedText } from '@shared/values'
import { defaultImageModes } from './image-models'
import { type MediaModel, type MediaProvider, modelKeyOf } from './source'

export const IMAGE_968_PROVIDER = 'desktop-line:image968'
const IMAGE_968_PROTOCOL = 'image968-openai-images'
const DEFAULT_MAX_REFERENCES = 8

const toOption = (value: string): CanvasOption => ({ label: value, value })

/**
 * Returns a list so that callers can spread it: without options the parameter vanishes. A wanted
 * value that is not on offer gives way to the first option.
 */
export function selectParam(key: string, label: string, options: CanvasOption[], wanted = ''): CanvasAdvancedParam[] {
  const chosen = options.find(({ value }) => value === wanted) ?? options[0]
  return chosen ? [{ key, label, type: 'select', default: chosen.value, options }] : []
}

/** The one image line whose models have a quality and no modes of their own. */
export function projectMediaImageModel(
  model: MediaModel,
  provider: MediaProvider,
  defaultValue: string,
): CanvasImageModel | undefined {
  const { id, key, capabilities } = model
  // The protocol of the line goes before the model's own, which counts only when the line names
  // none.
  const protocol = model.lineProtocol || model.protocol
  if (provider.id !== IMAGE_968_PROVIDER || !id || key !== modelKeyOf(provider.id, id)) return undefined
  if (protocol !== IMAGE_968_PROTOCOL || model.requestFormat.toLowerCase() !== IMAGE_968_PROTOCOL) return undefined

  const ratios = trimmedList(capabilities.ratios)
  const resolutions = trimmedList(capabilities.resolutions)
  const wanted = trimmedText(capabilities.defaultResolution).toLowerCase()
  // Gives back the catalog's spelling, so a wanted '2K' yields '2k' if that is what the list
  // holds. With no match the entry has no defaultResolution.
  const defaultResolution = resolutions.find((resolution) => resolution.toLowerCase() === wanted)
  const limit = Number(capabilities.maxImages ?? DEFAULT_MAX_REFERENCES)
  // A limit of 0 is valid and means no references. Negative, fractional or unreadable limits
  // become 8.
  const maxReferences = Number.isSafeInteger(limit) && limit >= 0 ? limit : DEFAULT_MAX_REFERENCES
  // When the limit is 0 only the first of these is kept, so text-to-image has to stay first in
  // defaultImageModes.
  const modes = defaultImageModes(maxReferences)
  const providerName = provider.name || '968 图片线路'
  return {
    value: key,
    label: `${providerName} · ${model.name || id}`,
    provider: provider.id,
    providerName,
    pricing: model.pricing,
    image: { isDefault: key === defaultValue || model.isDefault, topImage: model.topImage },
    aspectRatios: ratios,
    resolutions,
    ...(defaultResolution && { defaultResolution }),
    supportedReferenceTypes: maxReferences ? ['text', 'image'] : ['text'],
    imageModes: maxReferences ? modes : modes.slice(0, 1),
    advancedParams: [
      ...selectParam('aspectRatio', '画幅比例', ratios.map(toOption)),
      ...selectParam(
        'resolution',
        '分辨率',
        resolutions.map((value) => ({ label: value.toUpperCase(), value })),
        defaultResolution,
      ),
      ...selectParam('quality', '质量', trimmedList(capabilities.quality).map(toOption), 'medium'),
    ],
  }
}
