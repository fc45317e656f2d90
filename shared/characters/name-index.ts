// Which character an extracted name or look belongs to.
import { normalizeAssetCandidateName as canonical } from '@shared/assets/candidate-name'

interface Named {
  name: string
  aliases?: readonly string[]
}

export interface AppearanceOwner extends Named {
  id: string
  longTextIdentityId?: string
}

function collectOwners(pairs: Iterable<readonly [key: string, owner: string]>): Map<string, Set<string>> {
  const owners = new Map<string, Set<string>>()
  for (const [key, owner] of pairs) if (key) owners.set(key, (owners.get(key) ?? new Set<string>()).add(owner))
  return owners
}

/** `aliasOwners` leads from an alias to the names of all who list it. */
export function buildCharacterAliasIndex(items: readonly Named[]) {
  const named = items.map(({ name, aliases = [] }) => ({ name: canonical(name), aliases })).filter(({ name }) => name)
  const pairs = named.flatMap(({ name, aliases }) => aliases.map((alias) => [canonical(alias), name] as const))
  return {
    primaryNames: new Set(named.map(({ name }) => name)),
    aliasOwners: collectOwners(pairs.filter(([alias, name]) => alias !== name)),
  }
}

/** A key that two owners share leads to neither. */
export function uniqueOwners<Owner extends { id: string }>(
  owners: readonly Owner[],
  keys: (owner: Owner) => readonly string[],
): Map<string, string> {
  const all = collectOwners(owners.flatMap((owner) => keys(owner).map((key) => [key, owner.id] as const)))
  return new Map([...all].flatMap(([key, [id, rival]]) => (id !== undefined && !rival ? [[key, id] as const] : [])))
}

/** The lookup answers a character's id, or ''. A look that was identified is never matched by its name. */
export function buildCharacterAppearanceLookup(owners: readonly AppearanceOwner[], primaryNames: Iterable<string>) {
  const reserved = new Set([...primaryNames, ...owners.map(({ name }) => canonical(name))])
  const byIdentity = uniqueOwners(owners, ({ longTextIdentityId = '' }) => [longTextIdentityId])
  const byName = uniqueOwners(owners, ({ name }) => [canonical(name)])
  const byAlias = uniqueOwners(owners, ({ aliases = [] }) =>
    aliases.map(canonical).filter((alias) => !reserved.has(alias)),
  )

  return ({ characterName, longTextIdentityId }: { characterName: string; longTextIdentityId?: string }): string => {
    if (longTextIdentityId) return byIdentity.get(longTextIdentityId) ?? ''
    const name = canonical(characterName)
    return byName.get(name) ?? byAlias.get(name) ?? ''
  }
}
