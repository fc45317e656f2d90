import { isLoopbackUrl } from '../cloud/service-url'
import { asList, asRecord, isOneOf, isRecord, scalarText, trimmedList, trimmedText, uniqueBy } from '../values'
import { isAllowedCanvasLocalMediaPath } from './local-media'

/** A character's picture among the media of a request, and the voice that speaks for it. */
export interface CanvasCharacterVoiceBinding {
  characterId?: string
  characterName: string
  imageUrl: string
  audioUrl?: string
}

interface CanvasReferenceMedium {
  kind: 'image' | 'video' | 'audio'
  source: string
  /** Its place among the request's media of this kind, from 1. */
  kindIndex: number
  characterVoiceBindings?: readonly CanvasCharacterVoiceBinding[]
}

const MAX_IMAGE_CANDIDATES = 16
const VOICE_SOURCES = ['', 'seedance-character-voice', 'seedance-character-reference']
const KIND_NAMES = { image: '图片', video: '视频', audio: '音频' }

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is removed.
const CONTROL_CHARACTERS = /[\0-\x1f\x7f]/g
const GENERATED_NAME = /^character[-_]?task[-_]/i
const UUID = /[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}/i
const HASH_NAME = /^[\da-f_-]{20,}$/i

const valuesOf = (value: unknown) => (isRecord(value) ? Object.values(value) : asList(value))

function mediaRefValue(value: unknown): string {
  const { localUrl, url, imageUrl, videoUrl, src, localPath, path } = asRecord(value)
  return trimmedList([value, localUrl, url, imageUrl, videoUrl, src, localPath, path])[0] ?? ''
}

const isCanvasOrigin = (url: URL) => url.protocol === 'http:' && url.port !== '' && isLoopbackUrl(url.href)

/** Saved addresses name the port of an earlier canvas. */
function onRunningCanvas(reference: string, origin: URL): string {
  if (!/^https?:\/\//i.test(reference)) return new URL(reference, origin).href
  if (!URL.canParse(reference)) return reference
  const url = new URL(reference)
  if (!isCanvasOrigin(url) || !isCanvasOrigin(origin) || !isAllowedCanvasLocalMediaPath(url.pathname)) return reference
  url.host = origin.host
  return url.href
}

/** The references of a list or record, in one form that can be compared. */
export function normalizeCanvasMediaRefs(value: unknown, canvasOrigin = ''): string[] {
  const references = valuesOf(value).map(mediaRefValue).filter(Boolean)
  if (!URL.canParse(canvasOrigin)) return references
  return references.map((reference) => onRunningCanvas(reference, new URL(canvasOrigin)))
}

export function normalizeCanvasMediaRef(value: unknown, canvasOrigin?: string): string | undefined {
  return normalizeCanvasMediaRefs([value], canvasOrigin)[0]
}

const withoutRuns = (text: string, max: number) => text.replace(/\s+/g, ' ').trim().slice(0, max)

function safeCharacterName(value: unknown): string {
  const text = scalarText(value).replace(CONTROL_CHARACTERS, '')
  return withoutRuns(text.replace(/[^\p{L}\p{N}\s·._-]/gu, ''), 64)
}

function safeMediaDisplayName(value: unknown): string {
  return withoutRuns(
    scalarText(value)
      .replace(CONTROL_CHARACTERS, '')
      .replace(/[\\/:*?"<>|]/g, ' '),
    128,
  )
}

function basenameOf(reference: string): string {
  let path = reference
  try {
    path = decodeURIComponent(new URL(reference, 'http://localhost').pathname)
  } catch {
    // No address: the text itself is the path.
  }
  return path
    .replaceAll('\\', '/')
    .replace(/^.*\//s, '')
    .replace(/\.[^.]+$/, '')
}

/** The file's name as a character's; empty when no person has given it. */
export function readableImageBasename(reference: string): string {
  const name = safeCharacterName(basenameOf(reference))
  return [GENERATED_NAME, UUID, HASH_NAME].some((pattern) => pattern.test(name)) ? '' : name
}

export function readableMediaBasename(reference: string): string {
  return /^(?:data|blob):|^$/.test(reference) ? '' : safeMediaDisplayName(basenameOf(reference))
}

/** The bindings whose media are among those of the request, which have the normalized form. */
export function normalizeCanvasCharacterVoiceBindings(
  value: unknown,
  canvasOrigin: string | undefined,
  { images, audios }: { images: readonly string[]; audios: readonly string[] },
): CanvasCharacterVoiceBinding[] {
  const bindings = valuesOf(value).flatMap((item) => {
    if (!isRecord(item) || !isOneOf(trimmedText(item.assetRefSource), VOICE_SOURCES)) return []
    const [image] = trimmedList([item.imageUrl, item.characterImageUrl])
    const candidates = [image, ...asList(item.imageUrls).slice(0, MAX_IMAGE_CANDIDATES)]
    const imageUrl = normalizeCanvasMediaRefs(candidates, canvasOrigin).find((url) => images.includes(url))
    const audioUrl = normalizeCanvasMediaRef(trimmedList([item.audioUrl, item.url])[0], canvasOrigin)
    if (!imageUrl || (audioUrl && !audios.includes(audioUrl))) return []

    const [givenName] = [item.characterName, item.label, item.name].map((name) => scalarText(name)).filter(Boolean)
    const [givenId = ''] = [item.characterId, item.vqEntityId].map((id) => scalarText(id)).filter(Boolean)
    const characterId = givenId.replace(/[^\w:-]/g, '').slice(0, 128)
    const characterName =
      safeCharacterName(givenName) || readableImageBasename(imageUrl) || `角色${images.indexOf(imageUrl) + 1}`
    return [{ ...(characterId && { characterId }), characterName, imageUrl, ...(audioUrl && { audioUrl }) }]
  })
  return uniqueBy(bindings, ({ imageUrl, audioUrl }) => `${imageUrl}\n${audioUrl ?? ''}`)
}

/** What to call a reference where an author reads of it. */
export function resolveCanvasReferenceMediaDisplayName(medium: CanvasReferenceMedium): string {
  const { kind, source, kindIndex, characterVoiceBindings = [] } = medium
  const speaker = kind === 'audio' && characterVoiceBindings.find(({ audioUrl }) => audioUrl === source)
  if (speaker) return `${safeMediaDisplayName(speaker.characterName)}声音`
  return readableMediaBasename(source) || `${KIND_NAMES[kind]}${Math.max(1, Math.trunc(kindIndex) || 1)}`
}
