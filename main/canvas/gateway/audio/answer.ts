import { downloadManagedCanvasMediaAsBuffer } from '@main/canvas/media-fetch/download'
import type { ManagedMediaDependencies } from '@main/canvas/media-fetch/types'
import { trimmedList, type UnknownRecord } from '@shared/values'

export const MANAGED_AUDIO_MAX_OUTPUT_BYTES = 100 * 1024 * 1024

const DATA_URL_HEAD = /^data:(audio\/[a-z\d.+-]+);base64,/i
const BASE64 = /^[A-Za-z\d+/]+={0,2}$/
const MIMES: Partial<Record<string, string>> = { mp3: 'audio/mpeg', pcm: 'audio/pcm', ogg_opus: 'audio/ogg' }

/** The cloud's answer with the audio itself in it, in whichever form it came. */
export async function normalizeManagedCanvasAudioSuccessPayload(
  payload: UnknownRecord,
  dependencies?: ManagedMediaDependencies,
  format = 'wav',
): Promise<UnknownRecord> {
  const [inline] = trimmedList([payload.audio, payload.data])
  if (inline) {
    const [head = '', headMime] = DATA_URL_HEAD.exec(inline) ?? []
    const audio = inline.slice(head.length).replace(/\s/g, '')
    if (!audio) throw new Error('CANVAS_MANAGED_AUDIO_EMPTY')
    if (!BASE64.test(audio)) throw new Error('CANVAS_MANAGED_AUDIO_BASE64_INVALID')
    if (Buffer.byteLength(audio, 'base64') > MANAGED_AUDIO_MAX_OUTPUT_BYTES) {
      throw new Error('CANVAS_MANAGED_AUDIO_TOO_LARGE')
    }
    const [mimeType] = trimmedList([payload.mimeType, payload.mime, headMime, MIMES[format], 'audio/wav'])
    return { ...payload, audio, mimeType }
  }
  const [address] = trimmedList([payload.url, payload.audio_url])
  if (!address) throw new Error('CANVAS_MANAGED_AUDIO_EMPTY')
  const maxBytes = MANAGED_AUDIO_MAX_OUTPUT_BYTES
  const { bytes, mimeType } = await downloadManagedCanvasMediaAsBuffer(address, 'audio', { maxBytes, dependencies })
  return { ...payload, audio: bytes.toString('base64'), mimeType }
}
