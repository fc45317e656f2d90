/*
 * Turns a card into one speech order at the gateway and keeps the sound that comes back. The
 * card's choices and references are settled and checked first, then the media are read into data
 * URLs and sent inside the request, and the base64 answer is decoded and written to the library.
 * There is no search for an earlier order: a run that is taken up without its card fails at once
 * with LOST.
 */
import { asText, nowIso } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { CanvasCard, CardReference } from '../../board/card'
import type { CardChoices } from '../../board/choices'
import { asSent } from '../../board/sent-references'
import { GatewayError } from '../gateway'
import { audioRequest } from './requests'
import { type GenerationResults, type GenerationTask, mimeTypeFrom, prepare, waitingForDisk } from './task'

const MAX_SOUNDS = 3
const EXTENSIONS: Record<string, string> = {
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/ogg': 'ogg',
  'audio/pcm': 'pcm',
}

/** This route takes the media themselves. */
async function inline({ media }: GenerationTask, { kind, url }: CardReference): Promise<Record<string, string>> {
  const dataUrl = await media.readDataUrl(url)
  return kind === 'image' ? { image_data: dataUrl } : { audio_data: dataUrl }
}

/** Anything else would reach no model of the cloud. */
function assertSpeakable({ prompt, references }: CanvasCard, { model }: CardChoices): void {
  const limit = model?.audio?.maxPromptChars ?? Number.POSITIVE_INFINITY
  // Spreading the text counts code points, so an emoji that has a length of 2 counts as one
  // character against the limit.
  const { length } = [...prompt.trim()]
  if (length > limit) throw new Error(`这段文字有 ${length} 字，所选模型一次最多念 ${limit} 字。请分成几张卡片生成。`)
  const isOneImage = references.length === 1 && references[0]?.kind === 'image'
  // `every` holds for an empty list too, so a card without references passes as zero sounds.
  const areSounds = references.length <= MAX_SOUNDS && references.every(({ kind }) => kind === 'audio')
  if (!isOneImage && !areSounds) throw new Error('音频的参考只能是一张图片，或最多三段声音。请移除多余的参考。')
}

const LOST = '画布关闭时这段音频还没有收到，云端不保存音频，可能已经计费。请重新生成。'

/** The cloud keeps no speech, so what a crash cuts off is lost. */
export async function generateAudio(task: GenerationTask): Promise<GenerationResults> {
  const { gateway, media, card: given, run, update, readAssets } = task
  if (!given) throw new Error(LOST)
  const choices = await prepare(task, given)
  const card = asSent(given, choices, await readAssets())
  assertSpeakable(card, choices)
  // One reference that cannot be read rejects the whole list, and does so before anything is
  // ordered.
  const references = await Promise.all(card.references.map((reference) => inline(task, reference)))
  update({ state: 'generating' })
  const answer = await gateway
    .postJson('/api/v2/proxy/audio', audioRequest(card, choices, references))
    .catch((error) => {
      // The host has gone, and this process is about to follow.
      throw error instanceof GatewayError ? error : new Error(LOST, { cause: error })
    })
  const mimeType = mimeTypeFrom(answer.mimeType, 'audio/wav')
  // Buffer.from does not throw on text that is not base64, so an empty buffer is the sign that
  // nothing usable came.
  const bytes = Buffer.from(asText(answer.audio), 'base64')
  if (!bytes.length) throw new Error('云端没有返回音频，请重试。')
  // A type that EXTENSIONS does not list, audio/wav among them, gets the ending wav.
  const name = `${run.requestId}.${EXTENSIONS[mimeType] ?? 'wav'}`
  const url = await whenDiskAllows(() => media.keep('audio', name, [bytes]), waitingForDisk(task))
  return { results: [{ kind: 'audio', url, mimeType, createdAt: nowIso() }] }
}
