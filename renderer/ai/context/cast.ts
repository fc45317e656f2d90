import { highestFirst, MAX_TOLD_CHARACTERS } from '@shared/ai/context-budget'
import { nearnessIn, type WorkTexts } from '@shared/ai/nearness'
import { isLead } from '@shared/characters/attractiveness'
import { tellingFormerNames } from '@shared/characters/former-names'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import type { CharacterRecord } from '@shared/characters/types'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { nearnessOfPeople } from './nearness'

type Cast = Pick<
  ProjectWorkspace,
  'characters' | 'characterRelationships' | 'organizations' | 'organizationMemberships'
>

/** The characters as every task is told of them. Without the voice, its prompt would say that the author has given none. */
const castFor = (characters: readonly CharacterRecord[]) => {
  const formerNamesOf = tellingFormerNames(characters)
  return pickFields(
    characters.map((character) => ({ ...character, formerNames: formerNamesOf(character) })),
    'id',
    'name',
    'role',
    'description',
    'tags',
    'ageProfile',
    'appearanceDescription',
    'defaultVoiceProfile',
    'formerNames',
  )
}

const MAX_LEADS = 2

/** Outlines may say 我 or 她 of the lead, whose card goes along all the same, behind those whom the work names. */
function withLeads(nearest: readonly CharacterRecord[]): CharacterRecord[] {
  const leads = nearest.filter(isLead).slice(0, MAX_LEADS)
  const left = leads.filter((lead) => !nearest.slice(0, MAX_TOLD_CHARACTERS).includes(lead))
  const others = nearest.filter((character) => !left.includes(character))
  return others.toSpliced(MAX_TOLD_CHARACTERS - left.length, 0, ...left)
}

/**
 * The cast with its ties. Prompts print only the first few of each list, and a long book has hundreds: those whom the
 * work at hand names stand in front.
 */
export function castAround(cast: Cast, work: WorkTexts) {
  const nearness = nearnessIn(work)
  const nearnessOf = nearnessOfPeople(work, cast.characters)
  const near = new Map([
    ...cast.characters.map(({ id }) => [id, nearnessOf(id)] as const),
    ...cast.organizations.map(({ id, name }) => [id, nearness(name)] as const),
  ])
  const rank = (...ids: string[]) => ids.reduce((sum, id) => sum + (near.get(id) ?? 0), 0)
  return {
    characters: castFor(withLeads(highestFirst(cast.characters, ({ id }) => rank(id)))),
    organizations: pickFields(
      highestFirst(cast.organizations, ({ id }) => rank(id)),
      'id',
      'name',
      'type',
      'description',
      'motto',
    ),
    characterRelationships: pickFields(
      highestFirst(cast.characterRelationships, (tie) => rank(tie.fromCharacterId, tie.toCharacterId)),
      'fromCharacterId',
      'toCharacterId',
      'type',
      'description',
      'intensity',
    ),
    organizationMemberships: pickFields(
      highestFirst(cast.organizationMemberships, (tie) => rank(tie.characterId, tie.organizationId)),
      'characterId',
      'organizationId',
      'role',
      'notes',
    ),
  }
}

/** For a prompt that holds the records as they are, of a whole book. */
export function castBriefFor(characters: readonly CharacterRecord[]) {
  const formerNamesOf = tellingFormerNames(characters)
  return characters.map((character) => {
    const { name, role, description } = character
    const 曾用名 = formerNamesOf(character).join('、') || undefined
    return { name, role, description, age: characterAgeProfileLabel(character) || undefined, 曾用名 }
  })
}
