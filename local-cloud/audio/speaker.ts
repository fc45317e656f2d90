import { randomInt } from 'node:crypto'
import { readLimitedBody } from '@main/support/download'
import { GATEWAY_SPEAKER } from '@main/voices/gateway'
import { asRecord, finiteNumber, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { createMediaLine } from '../media-model'
import type { UpstreamOptions } from '../writing/upstream-options'

const SPEECH_MODEL_TIMEOUT_MS = 300_000
const SAMPLE_RATE = 24_000
const TONE_SECONDS = 0.3
const TONE_COUNT = 5
const PENTATONIC_HZ = [262, 294, 330, 392, 440, 523]
/** The endpoint demands a voice, and every compatible one knows this name. */
const DEFAULT_VOICE = 'alloy'

export interface SpeechOrder {
  prompt: string
  /** As the model calls it. Without one it speaks in its usual voice. */
  voice?: string
  /** 1 is the usual pace. */
  speed?: number
}

export interface Speaker {
  /** Who speaks, as the model list tells it. */
  name: string
  /** The author's own model has more than one voice. */
  hasVoices: boolean
  /** Answers a WAV file. */
  speak(order: SpeechOrder, signal: AbortSignal): Promise<Buffer>
  close?(): Promise<void>
}

/** Mono, 16 bits. */
function wavFile(samples: Int16Array): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(SAMPLE_RATE, 24)
  header.writeUInt32LE(SAMPLE_RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([header, Buffer.from(samples.buffer)])
}

/** Each tone is a little out of tune, so that no two samples are the same file. */
function sampleTones(): Buffer {
  const length = SAMPLE_RATE * TONE_SECONDS
  const samples = new Int16Array(length * TONE_COUNT)
  for (let tone = 0; tone < TONE_COUNT; tone++) {
    const hz = PENTATONIC_HZ[randomInt(PENTATONIC_HZ.length)]! + Math.random()
    for (let at = 0; at < length; at++) {
      const loudness = Math.min(1, at / 200) * (1 - at / length)
      samples[tone * length + at] = 9000 * loudness * Math.sin((2 * Math.PI * hz * at) / SAMPLE_RATE)
    }
  }
  return wavFile(samples)
}

/** The order in a request for speech, in the words of the cloud's speech service. */
export function readSpeechOrder(body: UnknownRecord): SpeechOrder {
  const [prompt = ''] = trimmedList([body.text_prompt, body.textPrompt])
  const voice = trimmedText(body.speaker)
  const rate = finiteNumber(asRecord(body.audio_config).speech_rate)
  return {
    prompt,
    // Sent where the author has chosen none; no other service knows it.
    ...(voice && voice !== GATEWAY_SPEAKER && { voice }),
    ...(rate && { speed: 1 + rate / 100 }),
  }
}

/** Passes requests on to an OpenAI-compatible speech endpoint. */
function createModelSpeaker(upstream: UpstreamOptions): Speaker {
  const { model } = upstream
  const line = createMediaLine(upstream, 'speech', SPEECH_MODEL_TIMEOUT_MS)

  async function speak({ prompt, voice = DEFAULT_VOICE, speed }: SpeechOrder, signal: AbortSignal) {
    const [, instructions = '', input = prompt] = /^(.*)\n台词[^“\n]*“(.*)”$/s.exec(prompt) ?? []
    const body = JSON.stringify({ model, voice, speed, input, instructions, response_format: 'wav' })
    const headers = { 'Content-Type': 'application/json' }
    const response = await line.order('audio/speech', { headers, body }, signal)
    return readLimitedBody(response).catch((error) => {
      throw line.lostResult(error)
    })
  }

  return { name: model || '自备模型', hasVoices: true, speak, close: line.close }
}

export function createSpeaker(upstream?: UpstreamOptions): Speaker {
  return upstream ? createModelSpeaker(upstream) : { name: '示例', hasVoices: false, speak: async () => sampleTones() }
}
