// A row says where a character stands after a chapter, so it repeats what the chapters before it have told. What a chapter
// has told itself is the difference between its row and the one before.
import { cellText, type Row } from '@main/workspace/rows/codec'
import { NORMAL_STATE } from '@shared/story-state/characters'
import type { CharacterChanges, CharacterUpdate } from '@shared/story-state/delta'
import { exchangeTexts } from '@shared/story-state/wordings'
import { groupBy, isSameValue } from '@shared/values'
import { CHARACTERS, type Rows, storedTexts } from './rows'

export const NEWCOMER: Row = {
  location: '',
  physical_state: NORMAL_STATE,
  mental_state: '',
  arc_stage: '',
  power_level: '',
  knowledge_json: '[]',
  inventory_json: '[]',
  goals_json: '[]',
}

const KNOWLEDGE = 'knowledge_json'
/** What somebody knows only grows, and every row repeats it. */
const MAX_KNOWLEDGE = 100

function exchangedIn(name: string, cell: unknown, removed: string[] = [], added: string[] = []): string {
  const isKnowledge = name === KNOWLEDGE
  const after = exchangeTexts(storedTexts(cell), isKnowledge ? [] : removed, added)
  return JSON.stringify(isKnowledge ? after.slice(-MAX_KNOWLEDGE) : after)
}

function changed(now: Row, changes: CharacterChanges): Row {
  const { inventory_delta: things, goals_update: goals } = changes
  const lists: [name: string, removed?: string[], added?: string[]][] = [
    [KNOWLEDGE, [], changes.new_knowledge],
    ['inventory_json', things.removed, things.added],
    ['goals_json', goals?.completed, goals?.added],
  ]
  return {
    location: changes.location?.to ?? now.location,
    physical_state: changes.physical_state ?? now.physical_state,
    mental_state: changes.mental_state ?? now.mental_state,
    arc_stage: changes.arc_progression ?? now.arc_stage,
    power_level: changes.power_level ?? now.power_level,
    ...Object.fromEntries(lists.map(([name, removed, added]) => [name, exchangedIn(name, now[name], removed, added)])),
  }
}

function beyond(list: readonly string[], others: readonly string[]): string[] {
  const known = new Set(others)
  return list.filter((entry) => !known.has(entry))
}

/** The row `after` of a chapter, had the character come into that chapter as `now` and not as `before`. */
function retold(before: Row, after: Row, now: Row): Row {
  if (before === now) return after
  function cell(name: string) {
    const [was, is, present] = [before[name], after[name], now[name]]
    if (is === was) return present
    if (!name.endsWith('_json') || present === was) return is
    const [earlier, later] = [storedTexts(was), storedTexts(is)]
    return exchangedIn(name, present, beyond(earlier, later), beyond(later, earlier))
  }
  const row = { ...after, ...Object.fromEntries(Object.keys(NEWCOMER).map((name) => [name, cell(name)])) }
  return isSameValue(row, after) ? after : row
}

/** What the row of a chapter adds to the one before, in the form of a reading. */
export function changesBetween(before: Row = NEWCOMER, after: Row) {
  const text = (name: string) => (after[name] === before[name] ? '' : cellText(after[name]))
  function list(name: string) {
    const [earlier, later] = [storedTexts(before[name]), storedTexts(after[name])]
    return { added: beyond(later, earlier), removed: beyond(earlier, later) }
  }
  const goals = list('goals_json')
  return {
    location: { to: text('location') },
    physical_state: text('physical_state'),
    mental_state: text('mental_state'),
    arc_progression: text('arc_stage'),
    power_level: text('power_level'),
    inventory_delta: list('inventory_json'),
    new_knowledge: list(KNOWLEDGE).added,
    goals_update: { completed: goals.removed, added: goals.added },
  }
}

interface Told {
  place: number
  /** How the character leaves the chapter. */
  tell(now: Row): Row
}

function rewrite(rows: Rows, stored: Row[], told: Told[]): void {
  let now = NEWCOMER
  const after = new Map<number, Row>()
  for (const { place, tell } of told.toSorted((one, other) => one.place - other.place)) {
    now = tell(now)
    after.set(place, now)
  }
  const left = new Set(stored)
  const written = [...after]
    .filter(([place, row]) => !(row.chapter_index === place && left.delete(row)))
    .map(([place, row]) => ({ ...row, chapter_index: place }))
  rows.exchange(CHARACTERS, left, written)
}

interface Retelling {
  /** Where the chapter of a row stands now; nothing when it is gone. */
  placeOf?(row: Row): number | undefined
  /** Whom a name means by now. */
  nameOf?(name: string): string
  draft?: { chapter: number; updates: CharacterUpdate[] }
}

/**
 * Follows chapters that have moved, are gone, or have a new draft, and people who turn out to be one. Later rows lose what
 * is told no more and get what is new, as far as no chapter between has changed it.
 */
export function retellCharacters(
  rows: Rows,
  { placeOf = ({ chapter_index }) => Number(chapter_index), nameOf = (name) => name, draft }: Retelling,
): void {
  const present = draft ? rows.charactersFrom(draft.chapter) : rows.all(CHARACTERS)
  const inOrder = present.toSorted((one, other) => Number(one.chapter_index) - Number(other.chapter_index))
  const chains = groupBy(inOrder, (row) => cellText(row.character_id))
  const stored = groupBy([...chains], ([name]) => nameOf(name))
  const drafted = groupBy(draft?.updates ?? [], (update) => update.character_id)
  for (const character_id of new Set([...stored.keys(), ...drafted.keys()])) {
    // Without a name the store refuses the draft.
    const known = character_id === undefined ? [] : (stored.get(character_id) ?? [])
    const told = known.flatMap(([name, chain]) =>
      chain.flatMap((row, index): Told[] => {
        const place = placeOf(row)
        const before = chain[index - 1] ?? NEWCOMER
        const tell = (now: Row) => retold(before, row, now)
        const asNamed = (now: Row) => ({ ...tell(now), character_id })
        return place === undefined ? [] : [{ place, tell: name === character_id ? tell : asNamed }]
      }),
    )
    // A character may be named twice in one delta; the second entry builds on the first.
    const updates = drafted.get(character_id)
    if (draft && updates) {
      const tell = (now: Row) => updates.reduce((row, { changes }) => changed(row, changes), now)
      told.push({ place: draft.chapter, tell: (now) => ({ ...tell(now), character_id }) })
    }
    rewrite(
      rows,
      known.flatMap(([, chain]) => chain),
      told,
    )
  }
}

/** What the chapter has told leaves the characters, and its new draft takes the place. */
export function redraftCharacters(rows: Rows, chapter: number, updates: CharacterUpdate[] = []): void {
  const placeOf = ({ chapter_index }: Row) => (chapter_index === chapter ? undefined : Number(chapter_index))
  retellCharacters(rows, { placeOf, draft: { chapter, updates } })
}
