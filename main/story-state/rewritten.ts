// What the state still repeats of chapters that have another text by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { CharacterState, Told, UntoldChapter } from '@shared/story-state/types'
import { changesBetween } from './characters'
import { CHARACTERS } from './rows'

/** What a chapter has told of somebody, as far as it still holds. What he knows only grows, and would mark him for ever. */
function stillHolds(told: ReturnType<typeof changesBetween>, now: CharacterState): boolean {
  const { location, physical_state, mental_state, arc_progression, power_level, inventory_delta, goals_update } = told
  const texts = [
    [location.to, now.location],
    [physical_state, now.physicalState],
    [mental_state, now.mentalState],
    [arc_progression, now.arcStage],
    [power_level, now.powerLevel],
  ]
  return (
    texts.some(([said, held]) => said && said === held) ||
    inventory_delta.added.some((thing) => now.inventory.includes(thing)) ||
    goals_update.added.some((goal) => now.goals.includes(goal))
  )
}

export function createRewrittenMarks(db: SqliteDatabase, projectId: string, untold: readonly UntoldChapter[]) {
  const rewritten = untold.flatMap(({ place, reason }) => (reason === 'rewritten' ? place : []))
  const rows = `SELECT * FROM ${CHARACTERS.name} WHERE project_id = ?`
  const ofChapter = `${rows} AND chapter_index = ?`
  const before = `${rows} AND character_id = ? AND chapter_index < ? ORDER BY chapter_index DESC LIMIT 1`

  /** The record, with the last of its chapters that was rewritten. */
  function mark<Entry>(entry: Entry, chapters: readonly (number | undefined)[]): Told<Entry> {
    const rewrittenIn = rewritten.findLast((place) => chapters.includes(place))
    return { ...entry, ...(rewrittenIn && { rewrittenIn }) }
  }

  return {
    mark,
    /** A state repeats what earlier chapters have told. */
    markStates(states: readonly CharacterState[]): Told<CharacterState>[] {
      const present = new Map(states.map((state) => [state.characterId, state]))
      const found = new Map<string, number>()
      for (const chapter of rewritten.toReversed()) {
        for (const row of statement(db, ofChapter).all(projectId, chapter)) {
          const name = cellText(row.character_id)
          const now = present.get(name)
          if (!now || found.has(name)) continue
          const told = changesBetween(statement(db, before).get(projectId, name, chapter), row)
          if (stillHolds(told, now)) found.set(name, chapter)
        }
      }
      return states.map((state) => mark(state, [found.get(state.characterId)]))
    },
  }
}
