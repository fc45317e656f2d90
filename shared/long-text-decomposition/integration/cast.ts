// Who is who in a book's readings. The registry of a long book is unjudged, and its readers name one person in many ways.

import { groupByEach } from '@shared/values'
import { normalizeAssetCandidateName } from '../../assets/candidate-name'
import { isFormOfAddress, tellingAliases } from '../../characters/aliases'
import { areSetApart } from '../../characters/set-apart'
import { groupBy } from '../../values'
import { createUnionFind, distinct } from '../lists'
import type { ReadingCard } from '../reading/card'
import { mentionsById, ownersByMention } from '../registry/lookup'
import type { EntityRegistry, RegistryEntity, RegistryMention } from '../registry/types'

/**
 * Both limits apply to the list that `main` returns; `people` keeps everybody with all aliases.
 */
const CAST_SIZE = 30
const MAX_ALIASES = 6

interface Person {
  name: string
  aliases: string[]
  mentions: RegistryMention[]
}

/**
 * Names are compared by this key, so spellings that normalize alike count as one name.
 */
const keyOf = (name: string) => normalizeAssetCandidateName(name)

type Numbers = ReadonlyMap<string, number>

/** As far as it was judged, else by name, and by a name that only one person has for a second one. */
function identify(registry: EntityRegistry, numbers: Numbers): (entity: RegistryEntity) => RegistryEntity {
  const people = registry.entities.filter(({ kind }) => kind === 'character')
  const mentions = mentionsById(registry.mentions)
  // The chapters in which each entity is mentioned. After a join, the entry of the group's root is
  // the one that counts, so read it through `rootOf`.
  const chapters = new Map(
    people.map((entity) => {
      const cards = entity.mentionIds.flatMap((id) => mentions.get(id)?.cardId ?? [])
      return [entity, new Set(cards.map((cardId) => numbers.get(cardId)))] as const
    }),
  )
  const owners = ownersByMention(registry.entities)
  const toldApart = registry.decisions
    .filter(({ relation }) => relation === 'different')
    .map(({ fromMentionId, toMentionId }) => [fromMentionId, toMentionId].flatMap((id) => owners.get(id) ?? []))
  // Entities are linked as objects, so the registry itself stays unchanged by the joins.
  const links = createUnionFind<RegistryEntity>()
  const rootsOf = (members: readonly RegistryEntity[]) => distinct(members.map(links.rootOf))
  function join(one: RegistryEntity, other: RegistryEntity): boolean {
    const both = rootsOf([one, other])
    // Compares the present roots, not the entities first judged. If A and B were told apart and C
    // has joined A, then C and B are refused as well.
    const isRefused = toldApart.some((pair) => both.every((root) => rootsOf(pair).includes(root)))
    if (both.length < 2 || isRefused) return false
    // Gathered from the old roots and stored under the new one, so that later checks see the
    // chapters of the whole group.
    const together = new Set(both.flatMap((root) => [...(chapters.get(root) ?? [])]))
    links.join(both)
    chapters.set(links.rootOf(one), together)
    return true
  }

  const byName = groupBy(people, ({ name }) => keyOf(name))
  // All namesakes are joined to the first, except where a decision or an earlier join stands
  // against it.
  for (const [first, ...namesakes] of byName.values()) for (const other of namesakes) join(first!, other)
  const listed = (entity: RegistryEntity) => ({
    name: entity.name,
    chapters: chapters.get(links.rootOf(entity)) ?? new Set(),
  })
  const secondNames = [...groupByEach(people, ({ aliases }) => tellingAliases(aliases).map(keyOf))]
  function joinSecondNames(): boolean {
    // `filter` tries every alias and keeps those that led to a join. An alias borne by two
    // separate people says nothing certain about either, so a `rival` stops it, as does an alias
    // that is nobody's own name.
    const joined = secondNames.filter(([alias, bearers]) => {
      const [bearer, rival] = rootsOf(bearers)
      const [named] = byName.get(alias) ?? []
      if (!named || !bearer || rival) return false
      return !areSetApart(listed(bearer), listed(named)) && join(bearer, named)
    })
    return joined.length > 0
  }
  // Two who bear a third name may have become one.
  while (joinSecondNames());
  // This repeats because a join can remove a rival: if A and B both bear an alias, it links nobody
  // until they become one. It ends because `join` returns true just when two groups become one,
  // and their number is finite.
  return links.rootOf
}

/** The most frequent first. A title stands for somebody only where the text has no name for him. */
function namesOf(mentions: readonly RegistryMention[]): string[] {
  // Counts mentions by exact name. The caller takes the first result as the person's name, and the
  // others become aliases.
  const named = [...groupBy(mentions, ({ name }) => name)].sort(([, a], [, b]) => b.length - a.length)
  const names = named.map(([name]) => name)
  return [...names.filter((name) => !isFormOfAddress(name)), ...names.filter(isFormOfAddress)]
}

export function createCast(cards: readonly ReadingCard[], registry: EntityRegistry) {
  const owners = ownersByMention(registry.entities)
  const numbers = new Map(cards.map(({ chunkId, chapterNumber }) => [chunkId, chapterNumber]))
  const rootOf = identify(registry, numbers)
  // Mentions without an owner are dropped here, which is what lets the next line rely on
  // `owners.get(id)!`.
  const mentions = registry.mentions.filter(({ kind, id }) => kind === 'character' && owners.has(id))
  const people = [...groupBy(mentions, ({ id }) => rootOf(owners.get(id)!)).values()].map((own): Person => {
    const [name = '', ...others] = namesOf(own)
    const aliases = distinct([...others, ...own.flatMap((mention) => tellingAliases(mention.aliases))])
    return { name, aliases: aliases.filter((alias) => alias !== name), mentions: own }
  })
  // Leads from a card's local id to the person, so a reading can be put in terms of the cast
  // without the registry.
  const byPlace = new Map(
    people.flatMap((person) => person.mentions.map(({ cardId, localId }) => [`${cardId}:${localId}`, person] as const)),
  )

  return {
    people,
    /** As the card calls somebody, and who that is: 昭阳公主（沈昭宁）. */
    called({ chunkId }: ReadingCard, { id, name }: { id: string; name: string }): string {
      const person = byPlace.get(`${chunkId}:${id}`)
      return person && person.name !== name ? `${name}（${person.name}）` : name
    },
    main: () =>
      people
        .map(({ name, aliases, mentions: own }) => {
          // Several mentions in one chapter count once: mentions in chapters 7, 3 and 3 give a
          // count of 2, first 3 and last 7. The numeric comparison is needed because a plain sort
          // would put 10 before 2.
          const chapters = distinct(own.flatMap(({ cardId }) => numbers.get(cardId) ?? [])).sort((a, b) => a - b)
          const told = aliases.slice(0, MAX_ALIASES)
          const range = { chapterCount: chapters.length, firstChapter: chapters[0], lastChapter: chapters.at(-1) }
          return { name, ...(told.length > 0 && { aliases: told }), ...range }
        })
        .sort((a, b) => b.chapterCount - a.chapterCount)
        .slice(0, CAST_SIZE),
  }
}

export type Cast = ReturnType<typeof createCast>
