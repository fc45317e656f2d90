// A row says where a character stands after a chapter, so it repeats what the chapters before it have told. What a chapter
// has told itself is the difference between its row and the one before.
import type { Cell, Row } from '@main/workspace/rows/codec'
import { NORMAL_PHYSICAL_STATE } from '@shared/story-state/characters'
import type { CharacterChanges, CharacterUpdate } from '@shared/story-state/delta'
import { groupBy, isSameValue } from '@shared/values'
import { CHARACTERS, type Rows, storedList } from './rows'

const NEWCOMER: Row = {
  location: '',
  physical_state: NORMAL_PHYSICAL_STATE,
  mental_state: '',
  arc_stage: '',
  power_level: '',
  knowledge_json: '[]',
  inventory_json: '[]',
  goals_json: '[]',
}

const exchanged = (list: unknown[], removed: unknown[] = [], added: unknown[] = []) => [
  ...list.filter((entry) => !removed.includes(entry)),
  ...added,
]

const exchangedIn = (cell: unknown, removed?: string[], added?: string[]) =>
  JSON.stringify(exchanged(storedList(cell), removed, added))

function changed(now: Row, changes: CharacterChanges): Row {
  return {
    location: changes.location?.to ?? now.location,
    physical_state: changes.physical_state ?? now.physical_state,
    mental_state: changes.mental_state ?? now.mental_state,
    arc_stage: changes.arc_progression ?? now.arc_stage,
    power_level: changes.power_level ?? now.power_level,
    knowledge_json: exchangedIn(now.knowledge_json, [], changes.new_knowledge),
    inventory_json: exchangedIn(now.inventory_json, changes.inventory_delta.removed, changes.inventory_delta.added),
    goals_json: exchangedIn(now.goals_json, changes.goals_update?.completed, changes.goals_update?.added),
  }
}

/** Without one entry for each of the others. */
function beyond(list: unknown[], others: unknown[]): unknown[] {
  const rest = [...others]
  return list.filter((entry) => {
    const at = rest.indexOf(entry)
    if (at >= 0) rest.splice(at, 1)
    return at < 0
  })
}

/** The row `after` of a chapter, had the character come into that chapter as `now` and not as `before`. */
function retold(before: Row, after: Row, now: Row): Row {
  if (before === now) return after
  function cell(name: string) {
    const [was, is, present] = [before[name], after[name], now[name]]
    if (is === was) return present
    if (!name.endsWith('_json') || present === was) return is
    const [earlier, later, held] = [storedList(was), storedList(is), storedList(present)]
    return JSON.stringify(exchanged(held, beyond(earlier, later), beyond(beyond(later, earlier), held)))
  }
  const row = { ...after, ...Object.fromEntries(Object.keys(NEWCOMER).map((name) => [name, cell(name)])) }
  return isSameValue(row, after) ? after : row
}

type Name = Cell | undefined

interface Told {
  place: number
  /** How the character leaves the chapter. */
  tell(now: Row): Row
}

function rewrite(rows: Rows, stored: Row[], told: Told[]): void {
  let now = NEWCOMER
  const left = new Set(stored)
  const written: Row[] = []
  for (const { place, tell } of told.toSorted((one, other) => one.place - other.place)) {
    now = tell(now)
    const isAsBefore = now.chapter_index === place && left.delete(now)
    if (!isAsBefore) written.push({ ...now, chapter_index: place })
  }
  rows.exchange(CHARACTERS, left, written)
}

/**
 * Follows chapters that have moved, are gone, or have a new draft. Later rows lose what is told no more and get what is
 * new, as far as no chapter between has changed it.
 */
export function retellCharacters(
  rows: Rows,
  placeOf: (row: Row) => number | undefined,
  draft?: { chapter: number; updates: CharacterUpdate[] },
): void {
  const present = draft ? rows.charactersFrom(draft.chapter) : rows.all(CHARACTERS)
  const inOrder = present.toSorted((one, other) => Number(one.chapter_index) - Number(other.chapter_index))
  const stored = groupBy<Row, Name>(inOrder, (row) => row.character_id)
  const drafted = groupBy<CharacterUpdate, Name>(draft?.updates ?? [], (update) => update.character_id)
  for (const character_id of new Set([...stored.keys(), ...drafted.keys()])) {
    const chain = stored.get(character_id) ?? []
    const told = chain.flatMap((row, index): Told[] => {
      const place = placeOf(row)
      const before = chain[index - 1] ?? NEWCOMER
      return place === undefined ? [] : [{ place, tell: (now) => retold(before, row, now) }]
    })
    // A character may be named twice in one delta; the second entry builds on the first.
    const updates = drafted.get(character_id)
    if (draft && updates) {
      const tell = (now: Row) => updates.reduce((row, { changes }) => changed(row, changes), now)
      told.push({ place: draft.chapter, tell: (now) => ({ ...tell(now), character_id }) })
    }
    rewrite(rows, chain, told)
  }
}

/** What the chapter has told leaves the characters, and its new draft takes the place. */
export function redraftCharacters(rows: Rows, chapter: number, updates: CharacterUpdate[] = []): void {
  const placeOf = ({ chapter_index }: Row) => (chapter_index === chapter ? undefined : Number(chapter_index))
  retellCharacters(rows, placeOf, { chapter, updates })
}
