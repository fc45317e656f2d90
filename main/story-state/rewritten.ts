// What the state still repeats of chapters that have another text by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { PresentState, Told, UntoldChapter } from '@shared/story-state/types'
import { changesBetween } from './characters'
import { CHARACTERS } from './rows'

/** What a chapter has told of somebody, as far as it still holds. What he knows only grows, and is marked by itself. */
function stillHolds(told: ReturnType<typeof changesBetween>, now: PresentState): boolean {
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
  const rewritten = new Set(untold.flatMap(({ place, reason }) => (reason === 'rewritten' ? place : [])))
  const ofProject = `FROM ${CHARACTERS.name} WHERE project_id = ?`
  const latestFirst = 'ORDER BY chapter_index DESC'
  const told = `SELECT character_id, chapter_index ${ofProject} ${latestFirst}`
  const withFormer = `SELECT * ${ofProject} AND character_id = ? AND chapter_index <= ? ${latestFirst} LIMIT 2`

  /** The record, with the last of its chapters that was rewritten. */
  function mark<Entry>(entry: Entry, chapters: readonly number[]): Told<Entry> {
    const rewrittenIn = Math.max(0, ...chapters.filter((chapter) => rewritten.has(chapter)))
    return { ...entry, ...(rewrittenIn > 0 && { rewrittenIn }) }
  }

  return {
    mark,
    /** A state repeats what earlier chapters have told. */
    markStates(states: readonly PresentState[]): Told<PresentState>[] {
      if (rewritten.size === 0) return [...states]
      const present = new Map(states.map((state) => [state.characterId, state]))
      const found = new Map<string, number>()
      const learned = new Map<string, [fact: string, chapter: number][]>()
      for (const { character_id, chapter_index } of statement(db, told).all(projectId)) {
        const [name, chapter] = [cellText(character_id), Number(chapter_index)]
        const now = present.get(name)
        if (!now || !rewritten.has(chapter)) continue
        const [row, former] = statement(db, withFormer).all(projectId, name, chapter)
        if (!row) continue
        const changes = changesBetween(former, row)
        const facts = changes.new_knowledge.map((fact): [string, number] => [fact, chapter])
        learned.set(name, [...(learned.get(name) ?? []), ...facts])
        if (!found.has(name) && stillHolds(changes, now)) found.set(name, chapter)
      }
      return states.map((state) => {
        const facts = learned.get(state.characterId) ?? []
        const marked = mark(state, [found.get(state.characterId) ?? 0])
        return facts.length > 0 ? { ...marked, rewrittenKnowledge: Object.fromEntries(facts) } : marked
      })
    },
  }
}
