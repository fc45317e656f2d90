// What the state still repeats of chapters that have another text by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { PresentState, Told, UntoldChapter } from '@shared/story-state/types'
import { changesBetween } from './characters'
import { CHARACTERS, storedTexts } from './rows'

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
  const known = `SELECT chapter_index, knowledge_json ${ofProject} AND character_id = ? AND chapter_index < ? ${latestFirst}`
  const withFormer = `SELECT * ${ofProject} AND character_id = ? AND chapter_index <= ? ${latestFirst} LIMIT 2`

  /** The record, with the last of its chapters that was rewritten. */
  function mark<Entry>(entry: Entry, chapters: readonly number[]): Told<Entry> {
    const rewrittenIn = Math.max(0, ...chapters.filter((chapter) => rewritten.has(chapter)))
    return { ...entry, ...(rewrittenIn > 0 && { rewrittenIn }) }
  }

  /** By what somebody knows the chapter that has told it. Backwards, as the latest chapters have told nearly all. */
  function learnedIn({ characterId, chapterIndex, knowledge }: PresentState): Map<string, number> {
    const chapters = new Map(knowledge.map((fact) => [fact, chapterIndex]))
    const earlier = new Set(knowledge)
    for (const row of statement(db, known).iterate(projectId, characterId, chapterIndex)) {
      const held = new Set(storedTexts(row.knowledge_json))
      for (const fact of earlier) {
        if (held.has(fact)) chapters.set(fact, Number(row.chapter_index))
        else earlier.delete(fact)
      }
      if (earlier.size === 0) break
    }
    return chapters
  }

  return {
    mark,
    /** A state repeats what earlier chapters have told. */
    markStates(states: readonly PresentState[]): Told<PresentState>[] {
      if (rewritten.size === 0) return [...states]
      const present = new Map(states.map((state) => [state.characterId, state]))
      const found = new Map<string, number>()
      for (const { character_id, chapter_index } of statement(db, told).all(projectId)) {
        const [name, chapter] = [cellText(character_id), Number(chapter_index)]
        const now = present.get(name)
        if (!now || found.has(name) || !rewritten.has(chapter)) continue
        const [row, former] = statement(db, withFormer).all(projectId, name, chapter)
        if (row && stillHolds(changesBetween(former, row), now)) found.set(name, chapter)
      }
      return states.map((state) => {
        const doubtful = [...learnedIn(state)].filter(([, chapter]) => rewritten.has(chapter))
        const marked = mark(state, [found.get(state.characterId) ?? 0])
        return doubtful.length > 0 ? { ...marked, rewrittenKnowledge: Object.fromEntries(doubtful) } : marked
      })
    },
  }
}
