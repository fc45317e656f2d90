/*
 * Reads stored voice samples, refuses those outside their owner's folder, and keeps one current
 * sample beside a history without duplicates. Both ways of adding a sample first normalize the
 * current one, the new one and the history against the same owner. They differ in which sample
 * ends up current, then share one step that keeps it out of the history.
 */
import { slashedPath } from '@shared/images/references'
import {
  asList,
  asRecord,
  dropUndefined,
  finiteNumber,
  isRecord,
  nowIso,
  parseIsoTime,
  trimmedText,
  uniqueBy,
  withUnknownMembers,
} from '@shared/values'
import type { CharacterVoiceReference, VoiceGenerationParams } from './types'

/**
 * Matches anywhere in a key and in any case, so "apiKey", "api_key" and "X-Base-URL" are dropped,
 * and so is "maxTokens".
 */
const SECRET_KEY = /authorization|token|cookie|api.?key|base.?url/i
const MAX_DURATION_SEC = 3600

export interface VoiceOwner {
  /** With it, a sample must lie in this project's folder; with both ids, in this character's. */
  projectId?: string
  characterId?: string
  now?: string
}

export interface CharacterVoices {
  current: CharacterVoiceReference | null
  history: CharacterVoiceReference[]
}

/**
 * Extends the owner, so a change can itself be passed as the owner when its samples are read.
 */
interface VoiceChange extends VoiceOwner {
  current?: unknown
  next: unknown
  history?: unknown
}

/** Scalars only, and nothing that could be a credential: the parameters are stored, synced and exported. */
export function normalizeGenerationParams(value: unknown): VoiceGenerationParams {
  const params: VoiceGenerationParams = {}
  // The limit of 30 counts entries before filtering, so skipped ones use up places too.
  for (const [storedKey, param] of Object.entries(asRecord(value)).slice(0, 30)) {
    const key = trimmedText(storedKey, 80)
    if (!key || SECRET_KEY.test(key)) continue
    // Strings are cut to 500 characters; objects and arrays are left out altogether.
    if (typeof param === 'string') params[key] = param.slice(0, 500)
    else if (param === null || typeof param === 'number' || typeof param === 'boolean') params[key] = param
  }
  return params
}

/**
 * Gives "assets/" without a project, "assets/projects/p1/" with one, and
 * "assets/projects/p1/characters/c1/voices/" with both ids. A character id alone has no effect.
 * The closing slash keeps "p1" from matching the folder of "p10".
 */
function requiredFolder(owner: VoiceOwner): string {
  const projectId = trimmedText(owner.projectId, 160)
  const characterId = trimmedText(owner.characterId, 160)
  if (!projectId) return 'assets/'
  return `assets/projects/${projectId}/${characterId && `characters/${characterId}/voices/`}`
}

/** Null when the audio file does not lie in its owner's folder. */
export function normalizeCharacterVoiceReference(
  value: unknown,
  owner: VoiceOwner = {},
): CharacterVoiceReference | null {
  if (!isRecord(value)) return null
  const audioPath = slashedPath(value.audioPath, 1000)
  // The prefix alone is not enough: a path with ".." could begin in the right folder and still
  // lead out of it.
  if (!audioPath.startsWith(requiredFolder(owner)) || audioPath.includes('..')) return null

  // The update time stands in only for an absent creation time. A creation time that cannot be
  // parsed falls through to the owner's time, then to the clock.
  const createdAt = parseIsoTime(value.createdAt || value.updatedAt) ?? parseIsoTime(owner.now) ?? nowIso()
  const digest = trimmedText(value.sha256, 128)
  const source = value.source === 'generated' ? 'generated' : 'uploaded'
  const durationSec = finiteNumber(value.durationSec) ?? 0
  // Without a stored id, the first 16 characters of the hash serve, or else the creation time in
  // milliseconds. A duration of zero or less, or one that is no number, is left out; 7200 becomes
  // 3600.
  const voice: CharacterVoiceReference = {
    id: trimmedText(value.id, 160) || `voice-${trimmedText(digest, 16) || Date.parse(createdAt)}`,
    source,
    audioPath,
    fileName: trimmedText(value.fileName, 240) || trimmedText(audioPath.split('/').at(-1), 240) || 'voice.wav',
    mimeType: trimmedText(value.mimeType, 120) || 'audio/wav',
    sha256: digest.toLowerCase(),
    durationSec: durationSec > 0 ? Math.min(durationSec, MAX_DURATION_SEC) : undefined,
    sampleText: trimmedText(value.sampleText, 2000),
    voiceDescription: trimmedText(value.voiceDescription, 4000),
    modelId: trimmedText(value.modelId, 240),
    modelLabel: trimmedText(value.modelLabel, 240) || undefined,
    provider: trimmedText(value.provider, 160) || (source === 'generated' ? 'volcengine-speech' : ''),
    generationParams: normalizeGenerationParams(value.generationParams),
    createdAt,
    updatedAt: parseIsoTime(value.updatedAt) ?? createdAt,
  }
  return dropUndefined(withUnknownMembers(value, voice))
}

/**
 * With a hash, the same audio under two paths counts as one sample; without one, only the path
 * tells samples apart.
 */
export function sampleKey(voice: CharacterVoiceReference): string {
  return voice.sha256 || voice.audioPath
}

export function normalizeCharacterVoiceHistory(value: unknown, owner: VoiceOwner = {}): CharacterVoiceReference[] {
  // A refused entry becomes an empty list, which flatMap removes, so one bad entry does not cost
  // the rest of the history.
  const voices = asList(value).flatMap((entry) => normalizeCharacterVoiceReference(entry, owner) ?? [])
  return uniqueBy(voices, sampleKey)
}

function readChange(change: VoiceChange) {
  return {
    current: normalizeCharacterVoiceReference(change.current, change),
    next: normalizeCharacterVoiceReference(change.next, change),
    history: normalizeCharacterVoiceHistory(change.history, change),
  }
}

function withCurrent(current: CharacterVoiceReference, history: CharacterVoiceReference[]): CharacterVoices {
  // The current sample goes first so that its copies in the history fall to it, then it is cut off
  // itself. With A current and a history of B, A, B, only B remains.
  return { current, history: uniqueBy([current, ...history], sampleKey).slice(1) }
}

/** A generated sample becomes current only when there is none; otherwise it waits at the front of the history. */
export function appendCharacterVoiceCandidate(change: VoiceChange): CharacterVoices {
  const { current, next, history } = readChange(change)
  // A refused sample, or one that is already current, adds nothing.
  if (!next || (current && sampleKey(current) === sampleKey(next))) return { current, history }
  // With A current and B in the history, a new C gives A and the history C, B. With none current,
  // C becomes current and withCurrent takes it out of the history.
  return withCurrent(current ?? next, [next, ...history])
}

/** An uploaded or imported sample becomes current; the one it replaces goes to the front of the history. */
export function replaceCharacterVoiceReference(change: VoiceChange): CharacterVoices {
  const { current, next, history } = readChange(change)
  if (!next) return { current, history }
  // Replacing A by B with a history of B, C gives B and the history A, C. Replacing a sample by
  // itself leaves no copy behind, and the new record's details win.
  return withCurrent(next, current ? [current, ...history] : history)
}
