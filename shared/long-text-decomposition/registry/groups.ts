// What the groups of a registrar say. It may copy what it was shown, so they overlap, and a bad entry costs only itself.

import { groupByEach } from '@shared/values'
import { isFormOfAddress } from '../../characters/aliases'
import { withoutNote } from '../../characters/found-names'
import { spellingOf } from '../../text/flexible-range'
import { groupBy } from '../../values'
import { ContentValidationError } from '../content-errors'
import { createUnionFind, distinct } from '../lists'
import { type CharacterTier, commonLabels, highestTier, labelsOf, type RegistryEntity } from './types'

interface AnsweredGroup {
  refs: readonly string[]
  name?: string
  tier?: CharacterTier
}

export interface RegistryGroup {
  members: RegistryEntity[]
  name?: string
  tier?: CharacterTier
}

type Members = Pick<RegistryGroup, 'members'>

/** Somebody of whom the text says only 侯爷. */
export const isOnlyAddressed = ({ kind, name }: RegistryEntity) => kind === 'character' && isFormOfAddress(name)

/**
 * Groups that overlap are one. But two men may both be called 侯爷: so whoever is only called that joins nobody to a
 * second person, nor does a group that has nothing but the title in common.
 */
export function joinOverlapping(groups: readonly Members[]) {
  const holders = groupByEach(
    groups.filter(({ members }) => members.length > 1),
    ({ members }) => members.map(({ id }) => id),
  )
  const holdersOf = ({ id }: RegistryEntity) => holders.get(id) ?? []
  function peopleNamedIn({ members }: Members): RegistryEntity[] {
    const named = members.filter((member) => !isOnlyAddressed(member))
    const common = commonLabels(named)
    const isPartly = (other: Members) => !members.every((member) => other.members.includes(member))
    const isTitleAlone = named.length > 1 && common.length > 0 && common.every(isFormOfAddress)
    return isTitleAlone && members.flatMap(holdersOf).some(isPartly) ? [] : named
  }
  const namedIn = new Map(groups.map((group) => [group, peopleNamedIn(group)]))
  const links = createUnionFind<RegistryEntity>()
  for (const named of namedIn.values()) links.join(named)

  function whoIsMeant(addressed: RegistryEntity): RegistryEntity | undefined {
    const people = distinct(
      holdersOf(addressed)
        .flatMap((group) => namedIn.get(group) ?? [])
        .map(links.rootOf),
    )
    return people.length === 1 ? people[0] : undefined
  }
  for (const { members } of groups) {
    const addressed = members.filter(isOnlyAddressed)
    const unclear = addressed.filter((member) => !whoIsMeant(member))
    for (const member of addressed) {
      const meant = whoIsMeant(member)
      if (meant) links.join([meant, member])
    }
    links.join(unclear)
  }
  return links
}

/** 孙悟空（行者） is 孙悟空. What nobody in the text is called is no name. */
function nameAmong(members: readonly RegistryEntity[], given = ''): string | undefined {
  const labels = members.flatMap(labelsOf)
  const spell = spellingOf(labels.join('\n'))
  return [given, withoutNote(given.trim())].map(spell).find((name) => labels.includes(name))
}

/** `entityOf` finds whom a number means. */
export function readRegistryGroups(
  answered: readonly AnsweredGroup[],
  entityOf: (ref: string) => RegistryEntity | undefined,
): RegistryGroup[] {
  const groups = answered
    .map(({ refs, ...said }) => ({ ...said, members: distinct(refs.flatMap((ref) => entityOf(ref) ?? [])) }))
    .filter(({ members }) => new Set(members.map(({ kind }) => kind)).size === 1)
  if (answered.length > 0 && groups.length === 0) {
    const refs = answered.flatMap((group) => group.refs)
    throw new ContentValidationError('UNUSABLE_REGISTRY_GROUPS', '各组只能填材料中的编号，且须同属一个类别', refs)
  }

  const links = joinOverlapping(groups)
  const joined = groupBy(distinct(groups.flatMap(({ members }) => members)), links.rootOf)
  return [...joined].map(([root, members]) => {
    const said = groups.filter((group) => group.members.some((member) => links.rootOf(member) === root))
    const names = said.flatMap((group) => nameAmong(members, group.name) ?? [])
    const name = names.find((text) => !isFormOfAddress(text)) ?? (members.every(isOnlyAddressed) ? names[0] : undefined)
    const hasTier = said.some(({ tier }) => tier)
    return { members, ...(name && { name }), ...(hasTier && { tier: highestTier(said) }) }
  })
}
