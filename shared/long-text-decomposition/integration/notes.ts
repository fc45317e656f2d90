// What the cards observed, in the order in which it earns a place in a prompt that cannot hold it all.
import type { UnknownRecord } from '../../values'
import { contextualDescription, joinTexts } from '../assets/records'
import { distinct } from '../lists'
import type { NarrativeLayer, ReadingCard } from '../reading/card'
import { cardsById, mentionsOf, type Sighting, sightingOf } from '../registry/lookup'
import type { EntityRegistry, RegistryEntity } from '../registry/types'
import type { Cast } from './cast'
import type { IntegrationTopic } from './topics'

const QUOTES_PER_NOTE = 2
const GOLDEN_SECTION = 0.618_034

export interface Note extends UnknownRecord {
  chapterNumber: number
  entityId?: string
  evidenceIds: string[]
}

/** The first of every list, then the second of every list, and so on. */
function inTurns<T>(lists: readonly T[][]): T[] {
  const placed = lists.flatMap((list) => list.map((entry, turn) => ({ entry, turn })))
  return placed.sort((a, b) => a.turn - b.turn).map(({ entry }) => entry)
}

/** Any beginning of the result is spread evenly over the whole, so that a book's end is quoted as well as its start. */
function spread<T>(entries: readonly T[]): T[] {
  const placed = entries.map((entry, at) => ({ entry, place: (at * GOLDEN_SECTION) % 1 }))
  return placed.sort((a, b) => a.place - b.place).map(({ entry }) => entry)
}

const isQuoted = (note: Note) => note.evidenceIds.length > 0

/** A character's age, voice and looks have evidence of their own. */
function particulars({ item }: Sighting): { fields: UnknownRecord; evidenceIds: string[] } {
  if ('age' in item) {
    const [age, voice] = [item.age, item.voice].map((it) => (it.basis === 'unspecified' ? undefined : it))
    const { role, form, assetKind, appearances } = item
    const evidenceIds = [item.age, item.voice, ...appearances].flatMap((it) => it.evidenceIds)
    return { fields: { role, form, assetKind, age, voice, appearances }, evidenceIds }
  }
  if ('sharedVisualRules' in item) return { fields: { sharedVisualRules: item.sharedVisualRules }, evidenceIds: [] }
  const details =
    'state' in item
      ? [item.physicalIdentity, item.visualDescription, item.state, item.storyFunction]
      : [item.familyRole, item.spatialArrangement, item.visualDescription, item.stateLabel]
  return { fields: { type: item.type, details: joinTexts(details) }, evidenceIds: [] }
}

function linkedName({ item, card }: Sighting): UnknownRecord {
  if ('holderId' in item) return { holder: card.characters.find(({ id }) => id === item.holderId)?.name }
  return 'familyId' in item ? { family: card.sceneFamilies.find(({ id }) => id === item.familyId)?.name } : {}
}

/** Every entity gets its first sighting before any gets a second; its last comes next. */
export function assetNotes(
  entities: readonly RegistryEntity[],
  cards: readonly ReadingCard[],
  registry: EntityRegistry,
) {
  const byEntity = entities.map((entity) => {
    const notes = mentionsOf(entity, registry.mentions)
      .filter(({ cardId }) => cardsById(cards).has(cardId))
      .map((mention): Note => {
        const sighting = sightingOf(mention, mention.kind, cards)
        const { fields, evidenceIds } = particulars(sighting)
        const { item, card } = sighting
        return {
          chapterNumber: card.chapterNumber,
          entityId: entity.id,
          text: contextualDescription(item),
          ...fields,
          ...linkedName(sighting),
          exclusionReason: 'exclusionReason' in item ? item.exclusionReason : '',
          evidenceIds: item.evidenceIds.length
            ? distinct([...item.evidenceIds.slice(0, QUOTES_PER_NOTE), ...evidenceIds])
            : [],
        }
      })
      .filter(isQuoted)
      .sort((a, b) => a.chapterNumber - b.chapterNumber)
    return [...notes.splice(0, 1), ...notes.splice(-1), ...spread(notes)]
  })
  return inTurns(byEntity)
}

function notesOfCard(topic: IntegrationTopic, card: ReadingCard, cast: Cast): Note[] {
  type Entry = { description: string; layer: NarrativeLayer; evidenceIds: string[] }
  const noteOf = (kind: string, title: string, entry: Entry, ...more: string[]): Note => ({
    chapterNumber: card.chapterNumber,
    kind,
    text: joinTexts([title, contextualDescription(entry), ...more]),
    evidenceIds: entry.evidenceIds.slice(0, QUOTES_PER_NOTE),
  })
  function nameOf(id: string): string {
    const person = card.characters.find((entry) => entry.id === id)
    return person ? cast.called(card, person) : (card.props.find((entry) => entry.id === id)?.name ?? '')
  }
  const events = card.events.map((it) => noteOf('事件', it.title, it, it.cause, it.result))
  const people = card.characters.map((it) => noteOf('人物', cast.called(card, it), it, it.role))
  const ties = card.relationships.map((it) => noteOf('关系', `${nameOf(it.fromId)}→${nameOf(it.toId)} ${it.type}`, it))
  const hints = card.foreshadowing.map((it) => noteOf('伏笔', it.title, it))
  const rules = card.worldRules.map((it) => noteOf('设定', it.title, it))
  const style = card.style.map((it) => noteOf('文风', it.title, it))
  if (topic === 'reference') return inTurns([events, style, rules, hints, ties, people])
  if (topic === 'adaptation-characters') return inTurns([people, ties, events])
  return topic === 'adaptation-lead' ? inTurns([events, people, ties]) : [...events, ...hints, ...ties, ...people]
}

export function storyNotes(topic: IntegrationTopic, cards: readonly ReadingCard[], cast: Cast): Note[] {
  const byCard = spread(cards).map((card, at) => {
    const notes = notesOfCard(topic, card, cast).filter(isQuoted)
    // A reference needs every kind of note, also where only one of each card finds room.
    const first = topic === 'reference' ? at % 4 : 0
    return [...notes.slice(first), ...notes.slice(0, first)]
  })
  return inTurns(byCard)
}
