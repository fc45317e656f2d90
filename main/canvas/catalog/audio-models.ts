import type { CanvasAdvancedParam, CanvasAudioModel, CanvasModelMode, CanvasOption } from '@shared/canvas/catalog/types'
import type { CloudModelEntry } from '@shared/cloud/types'
import {
  asList,
  asRecord,
  clamp,
  isOneOf,
  recordList,
  scalarText,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import { TEXT_INPUTS } from './image-models'
import { selectParam } from './image968-models'
import { type MediaModel, type MediaProvider, modelKeyOf } from './source'

const AUDIO_LINES = ['audio', 'volcengine-speech']
const AUDIO_FORMATS = ['wav', 'mp3', 'ogg_opus']
const SAMPLE_RATES = [8000, 16_000, 24_000, 32_000, 44_100, 48_000]
const AUDIO_MODE_LABELS = { tts: '文字转语音', 'seed-audio': '生成语音' }
const MAX_REFERENCES = 3
const MAX_OPTIONS = 30

type AudioMode = keyof typeof AUDIO_MODE_LABELS

const MODE_OF_MODEL: Partial<Record<string, AudioMode>> = { 'seed-audio-1.0': 'seed-audio', 'seed-tts-2.0': 'tts' }

const slider = (key: string, label: string, min: number, max: number): CanvasAdvancedParam => ({
  key,
  label,
  type: 'slider',
  default: 0,
  min,
  max,
})

function readAudioMode(mode: UnknownRecord): CanvasModelMode {
  const value = trimmedText(mode.value) || trimmedText(mode.key)
  const inputs = asRecord(mode.allowedInputs)
  const countOf = (count: unknown) => (typeof count === 'number' ? clamp(Math.round(count), 0, MAX_REFERENCES) : 0)
  const options = recordList(mode.options)
    .slice(0, MAX_OPTIONS)
    .map((option): CanvasOption => ({ label: scalarText(option.label), value: scalarText(option.value) }))
  return {
    label: trimmedText(mode.label) || value,
    value,
    allowedInputs: { text: TEXT_INPUTS, image: countOf(inputs.image), audio: countOf(inputs.audio) },
    ...(options.length && { options }),
  }
}

/** The first list that holds anything. */
const firstFilled = (...lists: unknown[]) => lists.map(asList).find(({ length }) => length) ?? []

export function projectMediaAudioModel(
  model: MediaModel,
  provider: MediaProvider,
  accountEntries: readonly CloudModelEntry[],
  defaultValue: string,
): CanvasAudioModel | undefined {
  const { id: modelId, key } = model
  const mode = MODE_OF_MODEL[modelId]
  if (!mode || key !== modelKeyOf(provider.id, modelId)) return undefined
  if (!isOneOf(model.line || model.protocol || provider.line, AUDIO_LINES)) return undefined
  const gatewayModel = accountEntries.find(({ value }) => value === `volcengine-speech::${modelId}`)
  if (mode === 'tts' && !gatewayModel) return undefined

  const capabilities: UnknownRecord = { ...gatewayModel?.audio, ...model.capabilities }
  const supports = (field: string) => Boolean(capabilities[field] ?? mode === 'seed-audio')
  const supportsReferenceAudio = supports('supportsReferenceAudio')
  const supportsReferenceImage = supports('supportsReferenceImage')
  const supportsSpeaker = capabilities.supportsSpeaker !== false
  const formats = firstFilled(capabilities.formats, AUDIO_FORMATS).filter((format) => isOneOf(format, AUDIO_FORMATS))
  const sampleRates = firstFilled(capabilities.sampleRates, SAMPLE_RATES).map(Number).filter(Number.isFinite)

  const declared = recordList(capabilities.audioModes).map(readAudioMode)
  const defaultInputs = {
    text: TEXT_INPUTS,
    image: supportsReferenceImage ? 1 : 0,
    audio: supportsReferenceAudio ? 3 : 0,
  }
  const audioModes = declared.length
    ? declared.filter(({ value }) => value === mode)
    : [{ label: AUDIO_MODE_LABELS[mode], value: mode, allowedInputs: defaultInputs }]
  if (!formats.length || !audioModes.length) return undefined

  const providerName = provider.name || provider.id
  return {
    value: key,
    label: `${providerName} · ${model.name || modelId}`,
    provider: provider.id,
    providerName,
    managedAudio:
      gatewayModel && mode === 'tts'
        ? { protocol: 'audio-gateway', modelId, gatewayModel: gatewayModel.value }
        : { protocol: 'canvas-audio-proxy', modelId },
    pricing: model.pricing,
    timeEstimate: '5min',
    maxInputs: 10,
    resolutions: [],
    aspectRatios: [],
    supportedReferenceTypes: [
      'text',
      ...(supportsReferenceAudio ? ['audio' as const] : []),
      ...(supportsReferenceImage ? ['image' as const] : []),
    ],
    supportedAudioFormats: ['mp3', 'wav', 'm4a', 'ogg', 'opus', 'aac'],
    audio: {
      isDefault: key === defaultValue || model.isDefault,
      formats,
      sampleRates,
      supportsSpeaker,
      supportsReferenceAudio,
      supportsReferenceImage,
      maxPromptChars: Number(capabilities.maxPromptChars) || 3000,
      maxDurationSeconds: Number(capabilities.maxDurationSeconds) || 120,
    },
    audioModes,
    advancedParams: [
      ...selectParam(
        'format',
        '输出格式',
        formats.map((value) => ({ label: value.toUpperCase(), value })),
        'mp3',
      ),
      ...selectParam(
        'sample_rate',
        '采样率',
        sampleRates.map((rate) => ({ label: `${rate / 1000} kHz`, value: String(rate) })),
        '24000',
      ),
      ...(supportsSpeaker ? [{ key: 'speaker', label: '音色 ID', type: 'text' as const }] : []),
      slider('speech_rate', '语速', -50, 100),
      ...(capabilities.supportsLoudness === false ? [] : [slider('loudness_rate', '音量', -50, 100)]),
      ...(capabilities.supportsPitch === false ? [] : [slider('pitch_rate', '音高', -12, 12)]),
    ],
  }
}
