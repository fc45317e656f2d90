// What the state still repeats of chapters that have another text by now, or other sentences.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { createTelling } from '@shared/ai/nearness'
import type { PresentState, Told, UntoldChapter } from '@shared/story-state/types'
import { NEWCOMER } from './characters'
import { pairsIn } from './closed-threads'
import { CHARACTERS, storedTexts } from './rows'

const KNOWLEDGE = 'knowledge_json'
const BODY = 'physical_state'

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
  /** Of each edited chapter, what is repeated. */
  const repeated = new Map(untold.flatMap(({ place, edits }) => (edits ? [[place, [] as string[]]] : [])))
  const first = Math.min(...rewritten, ...repeated.keys())
  const latestFirst = `SELECT * FROM ${CHARACTERS.name} WHERE project_id = ? AND character_id = ? AND chapter_index <= ?
    ORDER BY chapter_index DESC`

  const repeats = (told: string, chapter: number) => repeated.get(chapter)?.push(told)

  /** The record, with the last of its chapters that was rewritten. */
  function withMark<Entry>(entry: Entry, chapters: readonly number[]): Told<Entry> {
    const rewrittenIn = Math.max(0, ...chapters.filter((chapter) => rewritten.has(chapter)))
    return { ...entry, ...(rewrittenIn > 0 && { rewrittenIn }) }
  }

  function mark<Entry>(entry: Entry, chapters: readonly number[]): Told<Entry> {
    for (const chapter of chapters) repeats(JSON.stringify(entry), chapter)
    return withMark(entry, chapters)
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
    for (const { chapters } of fields)
      for (const [fact, chapter] of chapters) repeats(`${state.characterId}，${fact}`, chapter)
    const bodyToldIn = fields.find(({ name }) => name === BODY)?.chapters.get(state.physicalState)
    return {
      ...withMark(state, others),
      ...(doubtful.length > 0 && { rewrittenKnowledge: Object.fromEntries(doubtful) }),
      ...(bodyToldIn && repeated.has(bodyToldIn) && { bodyToldIn }),
    }
  }

  /** Once all is marked. A correction changes what is repeated, and most polishing doesn't: a long book has no room for both. */
  function weighEdits(): UntoldChapter[] {
    const passages = untold.flatMap(({ edits }) => edits?.map(({ gone, come }) => gone + come).join('\n') ?? [])
    const telling = createTelling([...repeated.values()].flat().join('\n'), passages)
    return untold.map((chapter) => {
      if (!chapter.edits) return chapter
      const words = (repeated.get(chapter.place) ?? []).flatMap(pairsIn)
      const weigh = (passage: string) => telling(words.filter((word) => passage.includes(word)).join(' '))
      return { ...chapter, edits: chapter.edits.map((edit) => ({ ...edit, weight: weigh(edit.gone + edit.come) })) }
    })
  }
  return {
    mark,
    weighEdits,
    markStates: (states: readonly PresentState[]) =>
      first < Number.POSITIVE_INFINITY ? states.map(markState) : [...states],
  }
}
