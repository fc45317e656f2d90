import { characterFinder } from '../../adaptation/characters'
import { recordList, trimmedList, type UnknownRecord } from '../../values'
import { contextualDescription, joinTexts } from '../assets/records'
import { distinct } from '../lists'
import type { ReadingCard } from '../reading/card'
import { sightingOf } from '../registry/lookup'
import type { EntityRegistry } from '../registry/types'
import { createCast } from './cast'

/** The people of the confirmed plot cards as the readings show them: an analysis leaves out the lesser ones, and all looks. */
export function readParticipants(context: UnknownRecord, cards: readonly ReadingCard[], registry: EntityRegistry) {
  const find = characterFinder(createCast(cards, registry).people.map((person) => ({ ...person, id: '' })))
  const named = recordList(context.cards).flatMap((card) => trimmedList(card.participatingCharacterIds))
  return distinct(named.flatMap((name) => find(name) ?? [])).map(({ name, aliases, mentions }) => {
    const seen = mentions.map((mention) => sightingOf(mention, 'character', cards).item)
    // Many a heroine is born in the first chapter, and a child in a flashback.
    const present = seen.filter(({ layer }) => layer === 'present')
    const grown = present.filter(({ age }) => age.lifeStage !== 'child')
    const shown = [grown, present, seen].find(({ length }) => length > 0) ?? []
    const look = shown.flatMap(({ appearances }) => appearances).find(({ kind }) => kind === 'base')
    const texts = [shown.find(({ description }) => description), look].flatMap((it) => it ?? [])
    return {
      ...{ name, aliases },
      identity: shown.find(({ role }) => role)?.role,
      age: shown.find(({ age }) => age.description)?.age.description,
      background: joinTexts(texts.map(contextualDescription)),
    }
  })
}
