import { rememberingDeletions } from '@shared/extraction/deletions'
import { rememberingFormerName } from '@shared/opening/known-material'
import { NEW_RELATIONSHIP_DESCRIPTION, NEW_RELATIONSHIP_TYPE } from '@shared/stand-ins/texts'
import { clamp, toIsoTimestamp, uniqueId } from '@shared/values'
import { DEFAULT_RELATIONSHIP_INTENSITY } from '@shared/workspace/story-records'
import type { CharacterRelationship, ProjectWorkspace } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'
import { creationTimes, type FieldsOf } from './fields'

type RelationshipFields = FieldsOf<CharacterRelationship>

function readIntensity(value: number | undefined, fallback: number): number {
  return value !== undefined && Number.isFinite(value) ? clamp(value, 0, 100) : fallback
}

export function createRelationships({ state, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (workspace: ProjectWorkspace) => CharacterRelationship[]): void {
    changeProject(projectId, (held) => rememberingDeletions(held, { ...held, characterRelationships: update(held) }))
  }

  function createCharacterRelationship(fields: RelationshipFields = {}, projectId = selectedProjectId.value): void {
    change(projectId, ({ characters, characterRelationships }) => {
      const from = fields.fromCharacterId || (characters[0]?.id ?? '')
      const relationship: CharacterRelationship = {
        id: uniqueId('relationship'),
        fromCharacterId: from,
        toCharacterId: fields.toCharacterId || (characters.find(({ id }) => id !== from)?.id ?? from),
        type: fields.type?.trim() || NEW_RELATIONSHIP_TYPE,
        description: fields.description?.trim() || NEW_RELATIONSHIP_DESCRIPTION,
        intensity: readIntensity(fields.intensity, DEFAULT_RELATIONSHIP_INTENSITY),
        ...creationTimes(fields),
      }
      return [relationship, ...characterRelationships]
    })
  }

  function updateCharacterRelationship(id: string, fields: RelationshipFields, projectId = selectedProjectId.value) {
    const update = (relationship: CharacterRelationship) =>
      rememberingFormerName('characterRelationships', relationship, {
        ...relationship,
        fromCharacterId: fields.fromCharacterId || relationship.fromCharacterId,
        toCharacterId: fields.toCharacterId || relationship.toCharacterId,
        type: fields.type?.trim() || relationship.type,
        description: fields.description?.trim() || relationship.description,
        intensity: readIntensity(fields.intensity, relationship.intensity),
        updatedAt: toIsoTimestamp(fields.updatedAt),
      })
    change(projectId, (held) => updateById(held.characterRelationships, id, update))
  }

  function deleteCharacterRelationship(id: string, projectId = selectedProjectId.value): void {
    persistence.queueExplicitCloudDelete(projectId, 'character_relationship', id)
    change(projectId, (held) => removeById(held.characterRelationships, id))
  }

  return { createCharacterRelationship, updateCharacterRelationship, deleteCharacterRelationship }
}
