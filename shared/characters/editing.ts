// How a character is made, changed and removed.
import { givenFields } from '@shared/assets/given-fields'
import { rememberingRemovals } from '@shared/assets/removed-labels'
import { updatePropCharacterLinks } from '@shared/images/associations'
import { isStandIn, NEW_CHARACTER_DESCRIPTION, UNFINISHED_TAG, UNSET_ROLE } from '@shared/stand-ins/texts'
import { uniqueId, uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { formerNamesAfter } from './former-names'
import { normalizeCharacter, normalizeCharacterOrder } from './normalize'
import { isReplacedBy } from './read-tags'
import type { CharacterRecord } from './types'

export type CharacterFields = Partial<CharacterRecord>

const NEW_CHARACTER_AVATAR = 'linear-gradient(135deg, #9be15d 0%, #00e3ae 100%)'

/** Stands before all others without renumbering them. */
export function characterSortOrderAtFront(characters: readonly { sortOrder: number }[]): number {
  return characters[0] ? characters[0].sortOrder - 1 : 0
}

/** Puts several in front, in their order. */
export function prependCharacters(
  existing: CharacterRecord[],
  incoming: readonly CharacterRecord[],
): CharacterRecord[] {
  const first = characterSortOrderAtFront(existing) - incoming.length + 1
  return normalizeCharacterOrder([...incoming.map((one, index) => ({ ...one, sortOrder: first + index })), ...existing])
}

const MUST_BE_FILLED = ['name', 'description', 'avatar', 'importance'] as const

const isUnfinished = ({ role, description }: CharacterFields) => isStandIn(role) || isStandIn(description)

export function newCharacter(fields: CharacterFields, others: readonly CharacterRecord[]): CharacterRecord {
  const number = others.length + 1
  const given = givenFields(fields, [...MUST_BE_FILLED, 'id', 'assetCode', 'role'])
  const mark = isUnfinished(given) ? [{ label: UNFINISHED_TAG, tone: 'warning' }] : []
  return normalizeCharacter({
    id: uniqueId('char'),
    assetCode: `CHAR-${String(number).padStart(2, '0')}`,
    name: `新角色 ${number}`,
    role: UNSET_ROLE,
    avatar: NEW_CHARACTER_AVATAR,
    description: NEW_CHARACTER_DESCRIPTION,
    ...given,
    sortOrder: characterSortOrderAtFront(others),
    tags: fields.tags?.length ? fields.tags : mark,
  })
}

/** A blank name or description keeps the old one; any other blank text clears its field. */
export function updatedCharacter(old: CharacterRecord, fields: CharacterFields): CharacterRecord {
  const { id, sortOrder } = old
  const next = { ...old, ...givenFields(fields, MUST_BE_FILLED) }
  const isFinished = isUnfinished(old) && !isUnfinished(next)
  const tags = (fields.tags?.length ? fields.tags : old.tags).filter(
    ({ label }) => !(isFinished && label === UNFINISHED_TAG),
  )
  const voiceReference = fields.voiceReference === undefined ? old.voiceReference : fields.voiceReference
  const chapterTitles = uniqueTrimmedList(fields.chapterTitles ?? old.chapterTitles)
  const kept = { id, sortOrder, tags, voiceReference, chapterTitles }
  const updated = normalizeCharacter({ ...next, ...kept })
  const given = updated.tags.map(({ label }) => label)
  const comparable = { ...old, tags: old.tags.filter(({ label }) => !isReplacedBy(label, given)) }
  const remembering = rememberingRemovals(comparable, updated)
  return updated.name === old.name ? remembering : { ...remembering, formerNames: formerNamesAfter(old, updated.name) }
}

/** Their relationships, their memberships and the links of props go with them. */
export function withoutCharacters(workspace: ProjectWorkspace, ids: ReadonlySet<string>): ProjectWorkspace {
  const stays = (id: string) => !ids.has(id)
  return {
    ...workspace,
    characters: workspace.characters.filter(({ id }) => stays(id)),
    characterRelationships: workspace.characterRelationships.filter(
      ({ fromCharacterId, toCharacterId }) => stays(fromCharacterId) && stays(toCharacterId),
    ),
    organizationMemberships: workspace.organizationMemberships.filter(({ characterId }) => stays(characterId)),
    propItems: workspace.propItems.map((prop) =>
      prop.characterIds.every(stays) ? prop : updatePropCharacterLinks(prop, prop.characterIds.filter(stays)),
    ),
  }
}
