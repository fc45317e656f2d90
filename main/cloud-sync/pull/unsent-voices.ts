import { hashPayload } from '@main/support/payload-hash'
import {
  appendCharacterVoiceCandidate,
  type CharacterVoices,
  normalizeCharacterVoiceHistory,
  normalizeCharacterVoiceReference,
} from '@shared/characters/voice-reference'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { asRecord, type UnknownRecord } from '@shared/values'

function voicesOf(payload: unknown): CharacterVoices {
  const { voiceReference, voiceReferenceHistory } = asRecord(payload)
  return {
    current: normalizeCharacterVoiceReference(voiceReference),
    history: normalizeCharacterVoiceHistory(voiceReferenceHistory),
  }
}

/** The local version of a character without the voices that were deleted elsewhere, wherever it has moved them. */
export function withoutDeletedVoices(local: UnknownRecord, base: UnknownRecord, remote: UnknownRecord): UnknownRecord {
  const idsOf = (payload: unknown) => {
    const { current, history } = voicesOf(payload)
    return new Set([current, ...history].map((voice) => voice?.id))
  }
  const stays = idsOf(remote)
  const deleted = new Set([...idsOf(base)].filter((id) => !stays.has(id)))
  const { current, history } = voicesOf(local)
  if (![current, ...history].some((voice) => voice && deleted.has(voice.id))) return local
  return {
    ...local,
    voiceReference: current && !deleted.has(current.id) ? current : null,
    voiceReferenceHistory: history.filter(({ id }) => !deleted.has(id)),
  }
}

/**
 * The cloud's version of a character with the voices that were added here since `lastSyncedAt`. They are candidates
 * there, unless it has no voice. Answers nothing when there are none: an older one was deleted elsewhere.
 */
export function withUnsentVoices(
  entity: WorkspaceCloudEntity,
  local: unknown,
  lastSyncedAt = '',
): WorkspaceCloudEntity | undefined {
  if (entity.entityType !== 'character' || entity.deleted) return undefined
  const { current, history } = voicesOf(local)
  const added = [...(current ? [current] : []), ...history].filter(({ createdAt }) => createdAt > lastSyncedAt)
  if (added.length === 0) return undefined
  let voices = voicesOf(entity.payload)
  for (const next of added.toReversed()) voices = appendCharacterVoiceCandidate({ ...voices, next })
  const payload = {
    ...asRecord(entity.payload),
    voiceReference: voices.current,
    voiceReferenceHistory: voices.history,
  }
  return { ...entity, payload, payloadHash: hashPayload(payload) }
}
