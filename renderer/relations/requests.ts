// One request serves both a new record (with an empty form) and the suggestions for an open form.
import type { AiRequest } from '@renderer/ai/client'
import { cardMaterial } from '@renderer/ai/context/card'
import type { AppStore } from '@renderer/store'
import type { RelationContext } from '@shared/ai/tasks/story'
import { clamp, finiteNumber } from '@shared/values'
import { DEFAULT_RELATIONSHIP_INTENSITY } from '@shared/workspace/story-records'

export const RELATIONS_TASK = { kind: 'character', panel: 'relations' }

/** A model that answers 0 has not judged the relationship. */
export function readIntensity(value: unknown): number {
  return clamp(finiteNumber(value) || DEFAULT_RELATIONSHIP_INTENSITY, 0, 100)
}

async function request(store: AppStore, context: RelationContext): Promise<AiRequest<'relation-enhance'>> {
  const { fromCharacterName, toCharacterName, characterName, organizationName, currentForm } = context
  const named = [fromCharacterName, toCharacterName, characterName, organizationName ?? currentForm.name]
  const described = [
    context.fromCharacterDescription,
    context.toCharacterDescription,
    context.characterDescription,
    context.organizationDescription,
  ]
  return {
    task: 'relation-enhance',
    context: {
      ...(await cardMaterial(
        store,
        named.flatMap((name) => name || []),
        [Object.values(currentForm).join('\n'), described.join('\n')],
      )),
      ...context,
    },
  }
}

function find(records: readonly { id: string; name: string; description: string }[], id: string) {
  return records.find((record) => record.id === id) ?? { name: '', description: '' }
}

export function organizationRequest(store: AppStore, { name = '', type = '', description = '', motto = '' } = {}) {
  return request(store, {
    mode: 'organization',
    currentForm: { name, type, description, motto },
  })
}

export function relationshipRequest(
  store: AppStore,
  { fromCharacterId = '', toCharacterId = '', type = '', description = '', intensity = DEFAULT_RELATIONSHIP_INTENSITY },
) {
  const from = find(store.characters, fromCharacterId)
  const to = find(store.characters, toCharacterId)
  return request(store, {
    mode: 'relationship',
    currentForm: { type, description, intensity },
    fromCharacterName: from.name,
    fromCharacterDescription: from.description,
    toCharacterName: to.name,
    toCharacterDescription: to.description,
  })
}

export function membershipRequest(store: AppStore, { characterId = '', organizationId = '', role = '', notes = '' }) {
  const character = find(store.characters, characterId)
  const organization = find(store.organizations, organizationId)
  return request(store, {
    mode: 'membership',
    currentForm: { role, notes },
    characterName: character.name,
    characterDescription: character.description,
    organizationName: organization.name,
    organizationDescription: organization.description,
  })
}
