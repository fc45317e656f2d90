import {
  asList,
  asRecord,
  choice,
  clampedNumber,
  isOneOf,
  isRecord,
  trimmedList,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'

const AUDIO_MODES = ['tts', 'seed-audio', 'source-separation'] as const
const MODEL_KEY = /^[a-z\d][\w./:@+-]{0,199}$/i
const MAX_PROMPT_CHARACTERS = 3000
const MAX_REFERENCES = 3

const AUDIO_FIELDS = ['speaker', 'audio_data', 'audio_url'] as const
const IMAGE_FIELDS = ['image_data', 'image_url'] as const

const FORMATS = ['wav', 'mp3', 'pcm', 'ogg_opus'] as const
const SAMPLE_RATES = [8000, 16_000, 22_050, 24_000, 32_000, 44_100, 48_000]
const DEFAULT_SAMPLE_RATE = 24_000

export type ManagedAudioMode = (typeof AUDIO_MODES)[number]

/** One of its fields: a voice, or a medium as data or as an https address. */
export type ManagedAudioReference = Partial<
  Record<(typeof AUDIO_FIELDS)[number] | (typeof IMAGE_FIELDS)[number], string>
>

export interface ManagedCanvasAudioRequest {
  model?: string
  mode: ManagedAudioMode
  textPrompt: string
  /** Empty where none was chosen. */
  speaker: string
  references: ManagedAudioReference[]
  audioConfig: {
    format: (typeof FORMATS)[number]
    sample_rate: number
    speech_rate: number
    loudness_rate: number
    pitch_rate: number
  }
}

export function parseManagedAudioReference(value: unknown): ManagedAudioReference | undefined {
  const given = [...AUDIO_FIELDS, ...IMAGE_FIELDS].flatMap((field) => {
    const text = trimmedText(asRecord(value)[field])
    return text ? [{ field, text }] : []
  })
  const [only] = given
  if (!only || given.length > 1) return undefined
  const isAddress = only.field === 'audio_url' || only.field === 'image_url'
  return isAddress && !/^https:\/\//i.test(only.text) ? undefined : { [only.field]: only.text }
}

/** Nothing when there are more, or others, than the mode can use. */
function readReferences(value: unknown, mode: ManagedAudioMode): ManagedAudioReference[] | undefined {
  const given = asList(value)
  const references = given.flatMap((entry) => parseManagedAudioReference(entry) ?? [])
  if (given.length > MAX_REFERENCES || references.length < given.length) return undefined
  const images = references.filter((reference) => IMAGE_FIELDS.some((field) => field in reference)).length
  const audios = references.length - images
  const areMixed = images > 0 && audios > 0
  const lacksSource = mode === 'source-separation' && audios !== 1
  return areMixed || images > 1 || lacksSource ? undefined : references
}

function readAudioConfig(config: UnknownRecord): ManagedCanvasAudioRequest['audioConfig'] {
  const integer = (field: string, min: number, max: number, fallback = 0) =>
    Math.round(clampedNumber(config[field], min, max, fallback))
  const sampleRate = integer('sample_rate', 8000, 48_000, DEFAULT_SAMPLE_RATE)
  return {
    format: choice(trimmedText(config.format).toLowerCase(), FORMATS, 'wav'),
    sample_rate: SAMPLE_RATES.includes(sampleRate) ? sampleRate : DEFAULT_SAMPLE_RATE,
    speech_rate: integer('speech_rate', -50, 100),
    loudness_rate: integer('loudness_rate', -50, 100),
    pitch_rate: integer('pitch_rate', -12, 12),
  }
}

/** Nothing when the request is not one for the audio models of the cloud. */
export function parseManagedCanvasAudioRequest(body: unknown): ManagedCanvasAudioRequest | undefined {
  if (!isRecord(body)) return undefined
  const [model] = trimmedList([body.model, body.audioModel])
  const mode = (trimmedText(body.mode) || 'seed-audio').toLowerCase()
  const [textPrompt = ''] = trimmedList([body.text_prompt, body.textPrompt, body.text, body.prompt])
  if ((model && !MODEL_KEY.test(model)) || !isOneOf(mode, AUDIO_MODES)) return undefined
  if (!textPrompt || [...textPrompt].length > MAX_PROMPT_CHARACTERS) return undefined
  const references = readReferences(body.references, mode)
  if (!references) return undefined
  return {
    ...(model && { model }),
    mode,
    textPrompt,
    speaker: trimmedText(body.speaker),
    references,
    audioConfig: readAudioConfig(asRecord(body.audio_config ?? body.audioConfig)),
  }
}
