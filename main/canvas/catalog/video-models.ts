import { allowedDurationsOf, knownVideoCapabilities } from '@main/canvas/gateway/video/capabilities'
import type { ModelCapabilities } from '@main/canvas/gateway/video/model-tables'
import type {
  CanvasModelMode,
  CanvasVideoModel,
  CanvasVideoProtocol,
  ManagedVideoExecution,
  ReferenceKind,
} from '@shared/canvas/catalog/types'
import { isVideoLineId, LEGACY_WORKFLOW_LINE, VIDEO_PROVIDERS, WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { MANAGED_VIDEO_POST_PROCESS_MODES } from '@shared/canvas/video/modes'
import {
  asList,
  asRecord,
  clamp,
  finiteNumber,
  isOneOf,
  recordList,
  scalarTextList,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
} from '@shared/values'
import { TEXT_INPUTS } from './image-models'
import { type MediaModel, type MediaProvider, modelKeyOf } from './source'

const PROTOCOLS: readonly CanvasVideoProtocol[] = [
  'seedance-proxy',
  'autodl-comfyui',
  'globalai-super-resolution',
  'volcengine-mediakit',
]
const SUPER_RESOLUTION_MODEL = /^superResolution-(?:720p|1080p|2k|4k)-(?:low|high)fps$/
const MAX_MODEL_ID_LENGTH = 200
const MAX_DECLARED_VIDEOS = 3

/** The cloud's models name the workflow line's provider in its short form, requests in its long one. */
const WORKFLOW_PROVIDER = 'desktop-autodl-comfyui'

const VIDEO_MODE_KEYS = [
  'text-to-video',
  'first-frame',
  'i2v-first-last-frame',
  'multimodal',
  ...MANAGED_VIDEO_POST_PROCESS_MODES,
]

/** By model. A model of this line that does not stand here is not offered. */
const DOUBAO_POOL_CAPABILITIES: Record<string, UnknownRecord> = {}

const requestProviderOf = (provider: string) =>
  provider === WORKFLOW_PROVIDER ? VIDEO_PROVIDERS.get(LEGACY_WORKFLOW_LINE)! : provider

function legacyLineOf(provider: string): string {
  const asked = requestProviderOf(provider)
  return [...VIDEO_PROVIDERS].find(([, id]) => id === asked)?.[0] ?? ''
}

/** The line and protocol that run a model; nothing when they do not fit together. */
export function mediaVideoExecution(model: MediaModel, provider: MediaProvider): ManagedVideoExecution | undefined {
  const { id: modelId, key, capabilities } = model
  const legacyLine = legacyLineOf(model.provider)
  const legacyProtocol = legacyLine && (legacyLine === LEGACY_WORKFLOW_LINE ? 'autodl-comfyui' : 'seedance-proxy')
  const line = model.line || provider.line || legacyLine
  const protocol = model.lineProtocol || model.protocol || legacyProtocol
  if (!isVideoLineId(line) || !isOneOf(protocol, PROTOCOLS)) return undefined
  if (!modelId || modelId.length > MAX_MODEL_ID_LENGTH) return undefined
  if (key && key !== modelKeyOf(model.provider, modelId)) return undefined
  if (protocol === 'globalai-super-resolution' && !(line === 'globalai' && SUPER_RESOLUTION_MODEL.test(modelId))) {
    return undefined
  }
  const isWorkflow = protocol === 'autodl-comfyui'
  if (line === WORKFLOW_LINE && !isWorkflow) return undefined
  return { protocol, line: isWorkflow ? WORKFLOW_LINE : line, modelId, capabilities }
}

const numbersOf = (value: unknown) => asList(value).filter((entry) => typeof entry === 'number')
const numberOf = (...values: unknown[]) => values.map(finiteNumber).find((value) => value !== undefined)

/** In seconds. Nothing when neither a range nor single durations are known. */
function durationRangeOf(capabilities: UnknownRecord, legacyLine: UnknownRecord, known: ModelCapabilities) {
  const durations =
    [capabilities.allowedDurations, capabilities.durations, legacyLine.durations]
      .map(numbersOf)
      .find(({ length }) => length) ?? []
  const min = numberOf(capabilities.minDuration, Math.min(...durations), known.minDuration)
  const max = numberOf(capabilities.maxDuration, Math.max(...durations), known.maxDuration)
  if (min === undefined || max === undefined) return undefined
  const wanted = numberOf(capabilities.defaultDuration, Math.min(...durations), min)!
  const isAllowed = wanted >= min && wanted <= max && (!durations.length || durations.includes(wanted))
  return { min, max, default: Number.isSafeInteger(wanted) && isAllowed ? wanted : min }
}

function readVideoMode(mode: UnknownRecord): CanvasModelMode[] {
  const value = trimmedText(mode.value) || trimmedText(mode.key)
  const label = trimmedText(mode.label) || value
  if (!isOneOf(value, VIDEO_MODE_KEYS)) return []
  const video = clamp(Math.round(numberOf(asRecord(mode.allowedInputs).video) ?? 1), 1, MAX_DECLARED_VIDEOS)
  const constraints = { requiresMask: true, unsupportedSubjects: ['face'] }
  return [{ label, value, allowedInputs: { video }, ...(value === 'video-object-removal' && { constraints }) }]
}

function videoModesForModel(capabilities: UnknownRecord, defaultModes: CanvasModelMode[]): CanvasModelMode[] {
  const declared = recordList(capabilities.videoModes).flatMap(readVideoMode)
  const { supportsTextToVideo, maxImages = 0, maxAudios = 0 } = capabilities
  const onlyProcessesVideos = declared.length > 0 && supportsTextToVideo === false && maxImages === 0 && maxAudios === 0
  if (onlyProcessesVideos) return declared
  const modes = uniqueBy([...defaultModes, ...declared], ({ value }) => value)
  return modes.sort((a, b) => Number(b.value === 'multimodal') - Number(a.value === 'multimodal'))
}

/** What the model can do, as its own entry and the older lists of its line say. Nothing for one that is not offered. */
function capabilitiesOf({ line, modelId, capabilities }: ManagedVideoExecution, legacyLine: UnknownRecord) {
  const all: UnknownRecord = { ...asRecord(asRecord(legacyLine.capabilities)[modelId]), ...capabilities }
  if (line !== 'doubao-pool') return all
  const known = DOUBAO_POOL_CAPABILITIES[modelId]
  return known && { supportsFrameMode: false, supportsGenerateAudio: false, ...known, ...all }
}

function resolutionsOf(capabilities: UnknownRecord, legacyLine: UnknownRecord, known: ModelCapabilities) {
  const lists = [capabilities.resolutions, [legacyLine.resolution], known.resolutions]
  const resolutions = lists.map((list) => scalarTextList(list)).find(({ length }) => length) ?? []
  const named = trimmedText(capabilities.defaultResolution) || trimmedText(capabilities.default_resolution)
  const wanted = named || (known.defaultResolution ?? '')
  const isWanted = (resolution: string) => resolution.toLowerCase() === wanted.toLowerCase()
  const defaultResolution = resolutions.find(isWanted) ?? resolutions[0]
  return { resolutions, ...(defaultResolution && { defaultResolution }) }
}

export function projectMediaVideoModel(
  model: MediaModel,
  provider: MediaProvider,
  seedanceLines: UnknownRecord,
  defaultValue: string,
): CanvasVideoModel | undefined {
  const execution = mediaVideoExecution(model, provider)
  if (!execution) return undefined
  const { protocol, line, modelId } = execution
  const legacyLine = asRecord(seedanceLines[line === WORKFLOW_LINE ? LEGACY_WORKFLOW_LINE : line])
  const capabilities = capabilitiesOf(execution, legacyLine)
  if (!capabilities) return undefined

  const isWorkflow = protocol === 'autodl-comfyui'
  const isLegacy = legacyLineOf(model.provider) !== ''
  // The requests are checked against it, so nothing else may be offered.
  const known = knownVideoCapabilities(line, modelId)
  const countOf = (field: 'maxImages' | 'maxVideos' | 'maxAudios', ofLegacyProvider: number) =>
    numberOf(capabilities[field], known[field], legacyLine[field], isLegacy ? ofLegacyProvider : 0)!
  const inputs: Record<ReferenceKind, number> = {
    text: TEXT_INPUTS,
    image: countOf('maxImages', 9),
    video: countOf('maxVideos', isWorkflow ? 0 : 3),
    audio: countOf('maxAudios', 3),
  }

  const { supportsTextToVideo } = capabilities
  const supportsFrameMode = capabilities.supportsFrameMode ?? known.supportsFrameMode
  const takesFrames = !isWorkflow && (isLegacy ? supportsFrameMode !== false : supportsFrameMode === true)
  const mode = (label: string, value: string, allowedInputs: CanvasModelMode['allowedInputs']) => ({
    label,
    value,
    allowedInputs: { text: TEXT_INPUTS, ...allowedInputs },
  })
  const defaultModes = [
    ...(isWorkflow || supportsTextToVideo === false ? [] : [mode('文生视频', 'text-to-video', {})]),
    ...(takesFrames
      ? [
          mode('首帧', 'first-frame', { image: 1 }),
          ...(capabilities.supportsLastFrame === false ? [] : [mode('首尾帧', 'i2v-first-last-frame', { image: 2 })]),
        ]
      : []),
    ...(capabilities.supportsReferences === false ? [] : [mode('全素材参考', 'multimodal', inputs)]),
  ]

  const durationRange = durationRangeOf(capabilities, legacyLine, known)
  const isFixed = durationRange?.min === durationRange?.max
  const allowedDurations = allowedDurationsOf({ ...execution, capabilities })
  const requestProvider = requestProviderOf(model.provider)
  const value = modelKeyOf(requestProvider, modelId)
  const providerName = provider.name || line
  return {
    value,
    label: `${providerName} · ${model.name || modelId}`,
    provider: requestProvider,
    providerName,
    pricing: model.pricing,
    video: { isDefault: value === defaultValue || legacyLine.defaultModel === modelId },
    managedVideo: { ...execution, capabilities },
    aspectRatios: scalarTextList(capabilities.ratios ?? legacyLine.ratios ?? known.ratios),
    ...resolutionsOf(capabilities, legacyLine, known),
    supportsGenerateAudio: capabilities.supportsGenerateAudio === true,
    ...(known.audioVisual === false && { audioVisual: false }),
    ...(durationRange && { durationRange }),
    ...(allowedDurations && { allowedDurations }),
    ...(durationRange && isFixed && { fixedDuration: durationRange.min }),
    advancedParams:
      durationRange && !isFixed ? [{ key: 'duration', label: '时长', type: 'slider', ...durationRange, step: 1 }] : [],
    supportedReferenceTypes: (Object.keys(inputs) as ReferenceKind[]).filter((kind) => inputs[kind] > 0),
    videoModes: videoModesForModel(capabilities, defaultModes),
  }
}
