// What one chapter changed, under the keys in which a model reports it.
import { readTexts } from '@shared/ai/reply-values'
import {
  asRecord,
  finiteNumber,
  isRecord,
  recordList,
  scalarText,
  scalarTextList,
  type UnknownRecord,
} from '@shared/values'
import { tellsNothing } from './wordings'

/** What is absent leaves the value as it was. */
export interface CharacterChanges {
  location?: { from?: string; to?: string }
  physical_state?: string
  mental_state?: string
  arc_progression?: string
  power_level?: string
  inventory_delta: { added: string[]; removed: string[] }
  new_knowledge: string[]
  goals_update?: { completed: string[]; added: string[] }
}

export interface CharacterUpdate {
  character_id?: string
  changes: CharacterChanges
}

export interface RelationshipUpdate {
  relationship_id?: string
  participants?: string[]
  status_change?: { to?: string }
  new_tension_points: string[]
  resolved_tension_points: string[]
}

export interface ForeshadowingDelta {
  planted: Array<{ id?: string; type: string; description: string; method: string; payoff_chapter?: number }>
  advanced: Array<{ id?: string; clue: string; method: string }>
  resolved: Array<{ id?: string }>
}

export interface StoryStateDelta {
  characters_updated: CharacterUpdate[]
  relationships_delta: RelationshipUpdate[]
  foreshadowing_delta: ForeshadowingDelta
  timeline: { current_story_date: string; events: string[]; world_state_changes: string[] }
}

/** The form that the model is shown. */
export const STATE_DELTA_SKELETON = {
  characters_updated: [
    {
      character_id: '',
      changes: {
        location: { from: '', to: '' },
        physical_state: '',
        mental_state: '',
        arc_progression: '',
        power_level: '',
        inventory_delta: { added: [], removed: [] },
        new_knowledge: [],
        goals_update: { completed: [], added: [] },
      },
    },
  ],
  relationships_delta: [
    {
      relationship_id: '',
      participants: ['', ''],
      status_change: { from: '', to: '', pivot_event: '' },
      new_tension_points: [],
      resolved_tension_points: [],
    },
  ],
  foreshadowing_delta: {
    planted: [{ id: '', type: '', description: '', method: '' }],
    advanced: [{ id: '', clue: '', method: '' }],
    resolved: [{ id: '', method: '', impact: '' }],
  },
  timeline: { story_time_elapsed: '', current_story_date: '', events: [], world_state_changes: [] },
}

const givenText = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? scalarText(value) : undefined

/**
 * A blank of the form changes nothing, whatever stands for it. Models write a power or a wound also as the form has a
 * place, with its origin, and several wounds as a list.
 */
function changedText(value: unknown): string | undefined {
  const told = isRecord(value) ? value.to : value
  const text = Array.isArray(told) ? textsOf(told).join('，') : givenText(told)
  return text === undefined || tellsNothing(text) ? undefined : text
}

/** Models write a change without its origin as its bare outcome. */
function transition(value: unknown): { from?: string; to?: string } | undefined {
  if (isRecord(value)) return { from: changedText(value.from), to: changedText(value.to) }
  const to = changedText(value)
  return to === undefined ? undefined : { to }
}

/** Also where one entry stands for the list. */
const entries = (value: unknown) => (isRecord(value) ? [value] : recordList(value))

/** A list of texts. Of a record that stands for one its name counts, or else all that it says. */
function textsOf(value: unknown): string[] {
  const textOf = (entry: UnknownRecord) => scalarText(entry.name) || scalarTextList(Object.values(entry)).join('，')
  const texts = [value].flat().map((entry) => (isRecord(entry) ? textOf(entry) : entry))
  return readTexts(texts).filter((text) => !tellsNothing(text))
}

/** An entry whose key is blank is the skeleton's own, copied back. */
const keyed = (value: unknown, key: string) =>
  entries(value).filter((entry) => givenText(entry[key]) === undefined || changedText(entry[key]) !== undefined)

/** Models leave the key of what is new to the reader; then its own words name it. */
const named = (value: unknown, key: string, ownName: (entry: UnknownRecord) => string) =>
  entries(value).flatMap((entry) => {
    const name = changedText(entry[key]) || ownName(entry)
    return name ? [{ ...entry, [key]: name }] : []
  })

/** A list alone tells what is new. */
function listsOf(change: unknown): UnknownRecord | undefined {
  if (Array.isArray(change)) return { added: change }
  return isRecord(change) ? change : undefined
}

function readChanges(changes: UnknownRecord): CharacterChanges {
  const { added, removed } = listsOf(changes.inventory_delta) ?? {}
  const goals = listsOf(changes.goals_update) ?? {}
  const [completed, newGoals] = [textsOf(goals.completed), textsOf(goals.added)]
  return {
    location: transition(changes.location),
    physical_state: changedText(changes.physical_state),
    mental_state: changedText(changes.mental_state),
    arc_progression: changedText(changes.arc_progression),
    power_level: changedText(changes.power_level),
    inventory_delta: { added: textsOf(added), removed: textsOf(removed) },
    new_knowledge: textsOf(changes.new_knowledge),
    ...(completed.length + newGoals.length > 0 && { goals_update: { completed, added: newGoals } }),
  }
}

/** The first that parts a text counts. 林晚和沈和平 are two. */
const BETWEEN_PEOPLE = [/\s*[、，,；;|/↔]\s*|\s+[-–—]\s+/, /与/, /(?<=..)和(?=..)/]

/** Also out of one text, as the prompt shows them, if that names several. In a list, 周远（账房，已死） is one. */
function peopleOf({ participants }: UnknownRecord): string[] | undefined {
  const [text = '', ...others] = textsOf(participants)
  if (others.length > 0) return [text, ...others]
  const people = BETWEEN_PEOPLE.map((mark) => readTexts(text.split(mark))).find(({ length }) => length > 1)
  return people ?? (Array.isArray(participants) && text ? [text] : undefined)
}

const pairName = (update: UnknownRecord) => (peopleOf(update) ?? textsOf(update.participants)).join('-')

/** Also where its words alone stand for a thread. */
function threadsOf(value: unknown): UnknownRecord[] {
  const told = [value].flat().flatMap((entry) => (isRecord(entry) ? entry : textsOf(entry).map((name) => ({ name }))))
  return named(told, 'id', ({ name, description }) => changedText(name) || changedText(description) || '')
}

function readForeshadowing({ planted, advanced, resolved }: UnknownRecord): ForeshadowingDelta {
  return {
    planted: threadsOf(planted).map((thread) => {
      const payoff = finiteNumber(thread.payoff_chapter)
      return {
        id: givenText(thread.id),
        type: scalarText(thread.type),
        description: scalarText(thread.description) || scalarText(thread.id),
        method: scalarText(thread.method),
        payoff_chapter: Number.isSafeInteger(payoff) ? payoff : undefined,
      }
    }),
    advanced: threadsOf(advanced).map(({ id, clue, method }) => ({
      id: givenText(id),
      clue: scalarText(clue),
      method: scalarText(method),
    })),
    resolved: threadsOf(resolved).map(({ id }) => ({ id: givenText(id) })),
  }
}

/** Completes a model's answer. What only describes an entry gets a default; what names it is left missing, for the store to refuse. */
export function readStateDelta(answer: UnknownRecord): StoryStateDelta {
  const timeline = Array.isArray(answer.timeline) ? { events: answer.timeline } : asRecord(answer.timeline)
  return {
    characters_updated: keyed(answer.characters_updated, 'character_id').map((update) => ({
      character_id: givenText(update.character_id),
      // Hurried models lay them into the entry itself.
      changes: readChanges(isRecord(update.changes) ? update.changes : update),
    })),
    relationships_delta: named(answer.relationships_delta, 'relationship_id', pairName).map((update) => ({
      relationship_id: givenText(update.relationship_id),
      participants: peopleOf(update),
      status_change: transition(update.status_change),
      new_tension_points: textsOf(update.new_tension_points),
      resolved_tension_points: textsOf(update.resolved_tension_points),
    })),
    foreshadowing_delta: readForeshadowing(asRecord(answer.foreshadowing_delta)),
    timeline: {
      current_story_date: changedText(timeline.current_story_date) ?? '',
      events: textsOf(timeline.events),
      world_state_changes: textsOf(timeline.world_state_changes),
    },
  }
}
