// Which of the known cards a reading means. It has nothing but names, so only one that tells a single asset counts.
import { tellingAliases } from '@shared/characters/aliases'
import { aliasesOfCast } from '@shared/characters/former-names'
import { buildCharacterAppearanceLookup } from '@shared/characters/name-index'
import type { CharacterRecord } from '@shared/characters/types'
import { isSpecificPropName, normalizePropName } from '@shared/props/labels'
import type { PropItemRecord } from '@shared/props/types'
import { normalizeSceneIdentityText } from '@shared/scenes/identity'
import { wholePlaceName } from '@shared/scenes/place-names'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import { toSimplified } from '@shared/text/script'
import { groupBy, groupByEach } from '@shared/values'
import type { AssetExtractionType } from './types'

export interface NamedAsset {
  name: string
  aliases?: readonly string[]
  /** Of a scene: what its family is and was called. */
  families?: readonly string[]
  /** Of a prop. */
  type?: string
}

interface Library {
  characters: readonly Pick<CharacterRecord, 'id' | 'name' | 'tags' | 'formerNames'>[]
  sceneFamilies: readonly Pick<SceneFamilyRecord, 'id' | 'name' | 'formerNames'>[]
  sceneLocations: readonly Pick<SceneLocationRecord, 'id' | 'name' | 'formerNames' | 'formerFamilies' | 'familyId'>[]
  propItems: readonly Pick<PropItemRecord, 'id' | 'name' | 'aliases' | 'type'>[]
}

export type KnownAssets = Record<AssetExtractionType, (NamedAsset & { id: string })[]>

/** The cards of a project, with all names that the text may have for them. */
export function knownAssetsOf({ characters, sceneFamilies, sceneLocations, propItems }: Library): KnownAssets {
  const families = new Map(sceneFamilies.map(({ id, name, formerNames = [] }) => [id, [name, ...formerNames]]))
  const called = aliasesOfCast(characters)
  return {
    characters: characters.map(({ id, name }, at) => ({ id, name, aliases: called[at] })),
    scenes: sceneLocations.map(({ id, name, formerNames: aliases, formerFamilies = [], familyId }) => ({
      id,
      name,
      aliases,
      families: [...(families.get(familyId) ?? []), ...formerFamilies],
    })),
    props: propItems.map(({ id, name, aliases, type }) => ({ id, name, aliases, type })),
  }
}

type Finder<Known> = (found: NamedAsset) => Known | undefined

const firstOfEach = <Known extends NamedAsset>(known: readonly Known[], keyOf: (name: string) => string) =>
  new Map(known.toReversed().map((one) => [keyOf(one.name), one]))

/** Many are called 师父 by somebody, so that counts only as one's own name. */
function characterFinder<Known extends NamedAsset>(known: readonly Known[]): Finder<Known> {
  const bearers = firstOfEach(known, (name) => name)
  const owners = known.map(({ name, aliases }, at) => ({ id: `${at}`, name, aliases: tellingAliases(aliases) }))
  const knownAs = buildCharacterAppearanceLookup(owners, [])
  return ({ name, aliases }) => {
    const borne = [name, ...tellingAliases(aliases)].find((own) => bearers.has(own))
    return borne === undefined ? known[Number(knownAs({ characterName: name }) || -1)] : bearers.get(borne)
  }
}

const placeKey = (text: string) => toSimplified(normalizeSceneIdentityText(text))

/** Every house has a 客厅. */
function sceneFinder<Known extends NamedAsset>(known: readonly Known[]): Finder<Known> {
  function readPlace({ name, aliases = [], families = [] }: NamedAsset) {
    const [key, others] = [placeKey(name), aliases.map(placeKey)]
    // The family that a scene gets by itself is called after it.
    const own = families.map(placeKey).filter((family) => family && ![key, ...others].includes(family))
    return { key, others, families: own }
  }
  const inFamilies = (names: readonly string[], families: readonly string[]) =>
    names.flatMap((name) => (families.length ? families : ['']).map((family) => wholePlaceName(name, family)))
  const places = known.map((one) => {
    const { key, others, families } = readPlace(one)
    const names = [key, ...others]
    return { one, names, hasFamily: families.length > 0, whole: inFamilies(names, families) }
  })
  // The first that bears a name is meant, and before it the first that bears it today.
  const ranked = [...places.map((place) => ({ ...place, whole: place.whole.slice(0, 1) })), ...places]
  const byWholeName = new Map(ranked.toReversed().flatMap((place) => place.whole.map((name) => [name, place] as const)))
  const byName = groupByEach(places, ({ names }) => names)

  return (found) => {
    const { key, others, families } = readPlace(found)
    if (!key) return undefined
    // Without a house, a shorter name is that of a room in any of them.
    const telling = others.filter((other) => families.length > 0 || other.length > key.length)
    const [same] = inFamilies([key, ...telling], families).flatMap((name) => byWholeName.get(name) ?? [])
    if (same) return same.one
    // 林家老宅正厅 says itself whose it is, whatever else the house is called.
    const named = byWholeName.get(key)
    if (named?.hasFamily) return named.one
    const [only, rival] = byName.get(key) ?? []
    return !only || rival || (only.hasFamily && families.length > 0) ? undefined : only.one
  }
}

/** 钥匙 means one that is called just so, but no 保险柜钥匙. */
function propFinder<Known extends NamedAsset>(known: readonly Known[]): Finder<Known> {
  const bearers = firstOfEach(known, normalizePropName)
  const labelsOf = ({ name, aliases = [], type }: NamedAsset) =>
    [name, ...aliases].filter((label) => isSpecificPropName(label, type)).map(normalizePropName)
  const called = new Map(known.toReversed().flatMap((one) => labelsOf(one).map((label) => [label, one] as const)))
  return (found) =>
    bearers.get(normalizePropName(found.name)) ??
    labelsOf(found).flatMap((label) => bearers.get(label) ?? called.get(label) ?? [])[0]
}

const FINDERS = { characters: characterFinder, scenes: sceneFinder, props: propFinder }

export const assetFinder = <Known extends NamedAsset>(type: AssetExtractionType, known: readonly Known[]) =>
  FINDERS[type](known)

/** Two that a reading has told apart can't both be one card: it is the one that bears its name. */
export function matchKnownAssets<Found extends NamedAsset, Known extends NamedAsset>(
  type: AssetExtractionType,
  found: readonly Found[],
  known: readonly Known[],
): Map<Found, Known> {
  const matches = new Map<Found, Known>()
  for (const [card, aimed] of groupBy(found, assetFinder(type, known))) {
    const own = aimed.length > 1 ? aimed.find(({ name }) => name === card?.name) : aimed[0]
    if (card && own) matches.set(own, card)
  }
  return matches
}
