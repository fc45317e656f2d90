// What the state still repeats of chapters that have another text by now, or other sentences.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { PresentState, Told, UntoldChapter } from '@shared/story-state/types'
import { NEWCOMER } from './characters'
import { CHARACTERS, storedTexts } from './rows'

const KNOWLEDGE = 'knowledge_json'

const factsIn = (row: Row, name: string): string[] =>
  name.endsWith('_json') ? storedTexts(row[name]) : [cellText(row[name])]

interface Field {
  name: string
  chapters: Map<string, number>
  /** What all rows say that were read so far. */
  standing?: string[]
}

export function createRewrittenMarks(db: SqliteDatabase, projectId: string, untold: readonly UntoldChapter[]) {
  const rewritten = new Set(untold.flatMap(({ place, reason }) => (reason === 'rewritten' ? place : [])))
  const repeated = new Map(untold.flatMap((chapter) => (chapter.repeated ? [[chapter.place, chapter.repeated]] : [])))
  const first = Math.min(...rewritten, ...repeated.keys())
  const latestFirst = `SELECT * FROM ${CHARACTERS.name} WHERE project_id = ? AND character_id = ? AND chapter_index <= ?
    ORDER BY chapter_index DESC`

  /** The record, with the last of its chapters that was rewritten. */
  function mark<Entry>(entry: Entry, chapters: readonly number[]): Told<Entry> {
    for (const chapter of chapters) repeated.get(chapter)?.push(entry)
    const rewrittenIn = Math.max(0, ...chapters.filter((chapter) => rewritten.has(chapter)))
    return { ...entry, ...(rewrittenIn > 0 && { rewrittenIn }) }
  }

  /** Of each field, by what it says, the chapter that has told it: a row repeats what the chapters before have told. */
  function toldIn({ characterId, chapterIndex }: PresentState): Field[] {
    const fields = Object.keys(NEWCOMER).map((name): Field => ({ name, chapters: new Map() }))
    for (const row of statement(db, latestFirst).iterate(projectId, characterId, chapterIndex)) {
      for (const field of fields.filter(({ standing }) => standing?.length !== 0)) {
        const facts = new Set(factsIn(row, field.name))
        field.standing = field.standing?.filter((fact) => facts.has(fact)) ?? [...facts]
        for (const fact of field.standing) field.chapters.set(fact, Number(row.chapter_index))
      }
      if (Number(row.chapter_index) < first) return fields
    }
    // Nobody had to tell that a newcomer is well.
    for (const { name, chapters, standing } of fields)
      for (const fact of factsIn(NEWCOMER, name)) if (standing?.includes(fact)) chapters.delete(fact)
    return fields
  }

  function markState(state: PresentState): Told<PresentState> {
    const fields = toldIn(state)
    const known = fields.find(({ name }) => name === KNOWLEDGE)
    const doubtful = [...(known?.chapters ?? [])].filter(([, chapter]) => rewritten.has(chapter))
    const others = fields.flatMap((one) => (one === known ? [] : [...one.chapters.values()]))
    for (const { chapters } of fields) for (const [fact, chapter] of chapters) repeated.get(chapter)?.push(fact)
    const body = fields.find(({ name }) => name === 'physical_state')?.chapters
    const bodyToldIn = state.physicalState === NEWCOMER.physical_state ? 0 : (body?.get(state.physicalState) ?? 0)
    return {
      ...state,
      ...mark({}, others),
      ...(doubtful.length > 0 && { rewrittenKnowledge: Object.fromEntries(doubtful) }),
      ...(repeated.has(bodyToldIn) && { bodyToldIn }),
    }
  }
  return {
    mark,
    markStates: (states: readonly PresentState[]) =>
      first < Number.POSITIVE_INFINITY ? states.map(markState) : [...states],
  }
}
