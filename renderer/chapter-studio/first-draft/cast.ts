import type { ProjectWorkspace } from '@shared/workspace/types'

type Cast = Pick<
  ProjectWorkspace,
  'characters' | 'characterRelationships' | 'organizations' | 'organizationMemberships'
>

function highestFirst<Entry>(entries: readonly Entry[], rank: (entry: Entry) => number): Entry[] {
  return entries.toSorted((a, b) => rank(b) - rank(a))
}

/** Prompts print only the first few of each list, so those whom the chapter's plan names go to the front. */
export function orderCastByMention(cast: Cast, plan: string): Cast {
  const named = [...cast.characters, ...cast.organizations].filter(({ name }) => name && plan.includes(name))
  const namedIds = new Set(named.map(({ id }) => id))
  const countNamed = (...ids: string[]) => ids.filter((id) => namedIds.has(id)).length
  return {
    characters: highestFirst(cast.characters, ({ id }) => countNamed(id)),
    organizations: highestFirst(cast.organizations, ({ id }) => countNamed(id)),
    characterRelationships: highestFirst(cast.characterRelationships, (tie) =>
      countNamed(tie.fromCharacterId, tie.toCharacterId),
    ),
    organizationMemberships: highestFirst(cast.organizationMemberships, (tie) =>
      countNamed(tie.characterId, tie.organizationId),
    ),
  }
}
