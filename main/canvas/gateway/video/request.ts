import type { CanvasVideoModel, CanvasVideoProtocol } from '@shared/canvas/catalog/types'
import { MANAGED_VIDEO_POST_PROCESS_MODES } from '@shared/canvas/video/modes'
import { asText, finiteNumber, isOneOf, trimmedText, type UnknownRecord } from '@shared/values'
import { MANAGED_SEEDANCE_VIDEO_SUBMIT_ROUTE } from '../paths'
import { videoCapabilitiesOf } from './capabilities'
import {
  type ManagedAssetRef,
  type ManagedMediaSources,
  managedSeedanceMediaSources,
  normalizeManagedSeedanceAssetRefs,
} from './media-sources'
import type { ModelCapabilities } from './model-tables'
import { normalizeManagedSeedancePrompt } from './prompt'

/** What the canvas asks for, checked against what its model can do. */
export interface ManagedVideoRequest {
  requestId: string
  protocol: CanvasVideoProtocol
  line: string
  modelId: string
  /** What to do with the given video; empty when a new one is made. */
  operation: string
  prompt: string
  duration?: number
  ratio?: string
  resolution?: string
  generateAudio: boolean
  media: ManagedMediaSources
  maxReferenceBytes?: number
  assetRefs: ManagedAssetRef[]
  characterVoiceBindings: unknown
}

const YES = ['true', '1', 'yes', 'on']
const NO = ['false', '0', 'no', 'off']

export function parseManagedSeedanceGenerateAudio(body: UnknownRecord, byDefault: boolean): boolean {
  const value = String(body.generateAudio ?? body.generate_audio)
    .trim()
    .toLowerCase()
  return YES.includes(value) || (byDefault && !NO.includes(value))
}

function refuse(code: string): never {
  throw new Error(`MANAGED_VIDEO_${code}`)
}

const isOpen = (value: unknown) => value === undefined || value === null || value === ''

function parseDuration({ duration }: UnknownRecord, capabilities: ModelCapabilities): number | undefined {
  const { minDuration = 1, maxDuration = Number.POSITIVE_INFINITY, allowedDurations, defaultDuration } = capabilities
  const isAllowed = (seconds: number | undefined): seconds is number =>
    Number.isInteger(seconds) &&
    seconds! >= minDuration &&
    seconds! <= maxDuration &&
    (allowedDurations?.includes(seconds!) ?? true)
  if (isOpen(duration)) return [defaultDuration, ...(allowedDurations ?? []), capabilities.minDuration].find(isAllowed)
  const seconds = finiteNumber(duration)
  return isAllowed(seconds) ? seconds : refuse('DURATION_INVALID')
}

/** In the spelling of the model's own list. Without a list, the cloud decides. */
function parseChoice(
  value: unknown,
  offered: readonly string[] | undefined,
  byDefault: string | undefined,
  code: string,
) {
  const wanted = trimmedText(value)
  if (!wanted) return byDefault
  if (!offered) return wanted
  return offered.find((entry) => entry.toLowerCase() === wanted.toLowerCase()) ?? refuse(code)
}

function checkReferences(media: ManagedMediaSources, taskType: string, capabilities: ModelCapabilities): void {
  const { images, videos, audios } = media
  const { maxImages = 0, maxVideos = 0, maxAudios = 0, frameExclusive, audioVisual, supportsFrameMode } = capabilities
  const frames = { image2video: 1, frames2video: 2 }[taskType]
  if (frames && supportsFrameMode === false) refuse('FRAMES_UNSUPPORTED')
  const isTooMany =
    images.length > maxImages ||
    videos.length > maxVideos ||
    audios.length > maxAudios ||
    (frames !== undefined && frameExclusive && images.length + videos.length + audios.length > frames)
  if (isTooMany) refuse('TOO_MANY_REFERENCES')
  if (audioVisual === false && videos.length > 0 && audios.length > 0) refuse('SOUND_BESIDE_VIDEO')
}

function operationOf({ mode }: UnknownRecord, { videoModes }: CanvasVideoModel): string {
  const operation = trimmedText(mode)
  const isOffered = videoModes.some(({ value }) => value === operation)
  return isOffered && isOneOf(operation, MANAGED_VIDEO_POST_PROCESS_MODES) ? operation : refuse('OPERATION_INVALID')
}

/** Nothing when the model's protocol cannot do what the path asks for. What the model cannot do is thrown. */
export function parseCloudManagedVideoRequest(
  body: UnknownRecord,
  model: CanvasVideoModel,
  path: string,
): ManagedVideoRequest | undefined {
  const [, taskType = ''] = MANAGED_SEEDANCE_VIDEO_SUBMIT_ROUTE.exec(path) ?? []
  const { protocol, line, modelId } = model.managedVideo
  const media = managedSeedanceMediaSources(body, taskType)
  const request = {
    requestId: asText(body.requestId),
    ...{ protocol, line, modelId, media },
    prompt: normalizeManagedSeedancePrompt(asText(body.prompt), line),
    assetRefs: normalizeManagedSeedanceAssetRefs(body.assetRefs),
    characterVoiceBindings: body.characterVoiceBindings,
  }

  const isMediaKit = protocol === 'volcengine-mediakit'
  if (isMediaKit || protocol === 'globalai-super-resolution') {
    if (isMediaKit && taskType !== 'video-tools') return undefined
    if (!media.videos.length) refuse('SOURCE_REQUIRED')
    if (media.videos.length > 1) refuse('TOO_MANY_REFERENCES')
    const operation = isMediaKit ? operationOf(body, model) : ''
    return { ...request, media: { images: [], videos: media.videos, audios: [] }, operation, generateAudio: false }
  }
  if (taskType === 'video-tools') return undefined

  const capabilities = videoCapabilitiesOf(model)
  const { ratios, resolutions, defaultResolution, supportsGenerateAudio, maxReferenceBytes } = capabilities
  if (!request.prompt) refuse('PROMPT_REQUIRED')
  const duration = parseDuration(body, capabilities)
  const ratio = parseChoice(body.ratio, ratios, ratios?.[0], 'RATIO_INVALID')
  const resolution = parseChoice(body.resolution, resolutions, defaultResolution, 'RESOLUTION_INVALID')
  checkReferences(media, taskType, capabilities)
  const generateAudio =
    supportsGenerateAudio !== false && parseManagedSeedanceGenerateAudio(body, supportsGenerateAudio === true)
  return { ...request, operation: '', duration, ratio, resolution, generateAudio, maxReferenceBytes }
}
