/*
 * Turns the image models of the cloud's catalog into canvas entries with a label, resolutions and
 * modes. For each model it checks type, provider and key, works out how many reference images are
 * allowed, and uses that number as the ceiling for the modes. The default can be chosen only when
 * all entries exist, so it is set in a second pass. The mode helpers are exported because the
 * stricter image line builds its entries with them too.
 */
import type { CanvasImageModel, CanvasModelMode } from '@shared/canvas/catalog/types'
import { preferredCanvasImageModelValue } from '@shared/cloud/model-choice'
import { isMiaowuaiMidjourneyModel } from '@shared/images/models'
import {
  asList,
  asRecord,
  clamp,
  isOneOf,
  isRecord,
  scalarText,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { type MediaCatalog, type MediaModel, modelKeyOf } from './source'

export const TEXT_INPUTS = 10

const LINE_PREFIX = 'desktop-line:'
const GRSAI_CANVAS_LINE_ID = 'line1'
const DEFAULT_GRSAI_CANVAS_MAX_REFERENCE_IMAGES = 4
const LINE_NAMES: Record<string, string> = { [GRSAI_CANVAS_LINE_ID]: 'GRSAI', line5: '云端即梦（API Key）' }
/**
 * Counted before options without a value are removed, so unusable ones use up places as well.
 */
const MAX_OPTIONS = 30

const TEXT_TO_IMAGE = 'text-to-image'
const IMAGE_MODE_LABELS = {
  [TEXT_TO_IMAGE]: '文生图',
  'image-to-image': '图生图',
  inpaint: '局部重绘',
  outpaint: '扩图',
  upscale: '高清放大',
  'remove-background': '去除背景',
}
/**
 * Object.keys is typed as plain strings; the cast lets isOneOf narrow a declared mode to a known
 * one.
 */
const IMAGE_MODE_KEYS = Object.keys(IMAGE_MODE_LABELS) as (keyof typeof IMAGE_MODE_LABELS)[]

/**
 * Without a number the image field is absent altogether, which is different from a limit of 0.
 */
const imageMode = (value: keyof typeof IMAGE_MODE_LABELS, image?: number): CanvasModelMode => ({
  label: IMAGE_MODE_LABELS[value],
  value,
  allowedInputs: { text: TEXT_INPUTS, ...(image !== undefined && { image }) },
})

/** Of a model that takes references only where the limit allows any. */
export const defaultImageModes = (maxReferences: number): CanvasModelMode[] => [
  imageMode(TEXT_TO_IMAGE),
  imageMode('image-to-image', maxReferences),
]

/** The first limit that is named counts, even when it cannot be read: a lower one may stand behind it. */
function canvasImageMaxReferenceImages(model: MediaModel, lineId: string): number {
  const { maxImages, maxReferenceImages } = model.capabilities
  // Only null and undefined pass on to the next field. With maxReferenceImages '许多' and maxImages
  // 4, the text is taken, cannot be read as a number, and the line's default applies instead of 4.
  const named = scalarText(model.maxReferenceImages ?? maxImages ?? maxReferenceImages)
  // Number('') would be 0 and forbid references, so an empty text is turned into NaN to reach the
  // default.
  const limit = named ? Number(named) : Number.NaN
  if (Number.isSafeInteger(limit) && limit >= 0) return limit
  return lineId === GRSAI_CANVAS_LINE_ID ? DEFAULT_GRSAI_CANVAS_MAX_REFERENCE_IMAGES : 1
}

/** The page takes the first one unless the author chooses. */
function imageResolutionsForModel(capabilities: UnknownRecord): string[] {
  const resolutions = trimmedList(capabilities.resolutions)
  if (resolutions.length < 2) return resolutions
  const named = trimmedText(capabilities.defaultResolution) || trimmedText(capabilities.default_resolution)
  const find = (name: string) => resolutions.find((resolution) => resolution.toLowerCase() === name.toLowerCase())
  // 2k wins even over the default that the model declares. ['1K', '2K', '4K'] becomes ['2K', '1K',
  // '4K']; without a 2k the declared default goes first, and without either the order stays.
  const first = find('2k') ?? find(named)
  return first ? [first, ...resolutions.filter((resolution) => resolution !== first)] : resolutions
}

function readOptions(value: unknown) {
  const options = asList(value)
    .slice(0, MAX_OPTIONS)
    .map(asRecord)
    .map((option) => ({ label: scalarText(option.label) || scalarText(option.value), value: scalarText(option.value) }))
    .filter((option) => option.value)
  // An empty result has no options field, so spreading it into a mode adds nothing.
  return options.length ? { options } : {}
}

function readImageMode(declared: unknown, maxReferences: number): CanvasModelMode | undefined {
  // A mode may be declared as a bare key or as a record, and both are read alike from here on.
  const mode = isRecord(declared) ? declared : { value: declared }
  const value = trimmedText(mode.value) || trimmedText(mode.key)
  if (!isOneOf(value, IMAGE_MODE_KEYS)) return undefined
  const { image } = asRecord(mode.allowedInputs)
  // The declared number can lower the model's limit but not raise it: 9 with a limit of 2 gives 2.
  // Anything that is not a number counts as undeclared.
  const limit = typeof image === 'number' ? clamp(Math.round(image), 0, maxReferences) : undefined
  return {
    ...imageMode(value, limit ?? (value === TEXT_TO_IMAGE ? undefined : maxReferences)),
    label: trimmedText(mode.label) || IMAGE_MODE_LABELS[value],
    ...readOptions(mode.options),
  }
}

/** A model that declares its modes has no others, even when none of them is known here. */
function imageModesForModel({ key, capabilities }: MediaModel, maxReferences: number): CanvasModelMode[] {
  const declared = capabilities.imageModes ?? capabilities.modes
  if (!Array.isArray(declared)) return defaultImageModes(maxReferences)
  const modes = declared.flatMap((mode) => readImageMode(mode, maxReferences) ?? [])
  const has = (mode: string) => modes.some(({ value }) => value === mode)
  // A Midjourney model of this line that declares image-to-image alone gets text-to-image put in
  // front.
  const lacksText = isMiaowuaiMidjourneyModel(key) && has('image-to-image') && !has(TEXT_TO_IMAGE)
  return lacksText ? [imageMode(TEXT_TO_IMAGE), ...modes] : modes
}

/** The image models of all lines, as far as these have no rules of their own. */
export function projectGeneralImageModels({ models, providers, defaults }: MediaCatalog): CanvasImageModel[] {
  const entries = models.flatMap((model): CanvasImageModel[] => {
    const provider = providers.find(({ id }) => id === model.provider)
    if (model.type !== 'image' || !provider?.isOpen) return []
    // The stored key must be exactly what provider and id give, since it becomes the entry's
    // value.
    if (!model.id || model.key !== modelKeyOf(provider.id, model.id)) return []
    // 'desktop-line:line1' becomes 'line1', the form in which LINE_NAMES and the reference limit
    // know the line.
    const lineId = provider.id.replace(LINE_PREFIX, '')
    const providerName = LINE_NAMES[lineId] ?? (provider.name || lineId)
    return [
      {
        value: model.key,
        label: `${providerName} · ${model.name || model.id}`,
        provider: provider.id,
        providerName,
        pricing: model.pricing,
        image: { isDefault: false, topImage: model.topImage },
        aspectRatios: trimmedList(model.capabilities.ratios),
        resolutions: imageResolutionsForModel(model.capabilities),
        supportedReferenceTypes: ['text', 'image'],
        imageModes: imageModesForModel(model, canvasImageMaxReferenceImages(model, lineId)),
      },
    ]
  })
  const preferred = preferredCanvasImageModelValue(entries, defaults.image)
  return entries.map((entry) => ({ ...entry, image: { ...entry.image, isDefault: entry.value === preferred } }))
}
