import { hashPayload } from '@main/support/payload-hash'
import {
  appendCharacterVoiceCandidate,
  type CharacterVoices,
  normalizeCharacterVoiceHistory,
  normalizeCharacterVoiceReference,
} from '@shared/characters/voice-reference'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { asRecord } from '@shared/values'

function voicesOf(payload: unknown): CharacterVoices {
  const { voiceReference, voiceReferenceHistory } = asRecord(payload)
  return {
    current: normalizeCharacterVoiceReference(voiceReference),
    history: normalizeCharacterVoiceHistory(voiceReferenceHistory),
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
