// The state is kept by the places of the chapters in the book. They change whenever a chapter is added, moved or deleted.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import { asRecord, finiteNumber, isSameValue } from '@shared/values'
import { relationshipAfter, relationshipSteps } from './relationships'
import { CHARACTERS, projectRows, RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE } from './rows'
import { withdrawChapter } from './withdraw-chapter'

const PLACES = `SELECT id, row_number() OVER (ORDER BY sort_order, rowid) AS place FROM chapters WHERE project_id = :projectId`

const BY_CHAPTER = [TIMELINE, CHARACTERS]

/** Where the chapter stands in the book, from 1; nothing when it is gone. */
export function findPlace(db: SqliteDatabase, projectId: string, chapterId: string): number | undefined {
  const row = statement(db, `SELECT place FROM (${PLACES}) WHERE id = :chapterId`).get({ projectId, chapterId })
  return finiteNumber(row?.place)
}

/** Rows that know no chapter yet are those of the one that stands at their place, unless it has others elsewhere. */
export function nameChapters(db: SqliteDatabase, projectId: string): void {
  for (const { name } of BY_CHAPTER) {
    // Reading the state must not wait for whoever is writing.
    const unnamed = statement(db, `SELECT 1 FROM ${name} WHERE project_id = ? AND chapter_id = '' LIMIT 1`)
    if (!unnamed.get(projectId)) continue
    statement(
      db,
      `UPDATE ${name} SET chapter_id = chapter.id FROM (${PLACES}) AS chapter
        WHERE ${name}.project_id = :projectId AND chapter_id = '' AND chapter_index = chapter.place AND NOT EXISTS (
          SELECT 1 FROM ${name} AS other WHERE other.project_id = :projectId AND other.chapter_id = chapter.id
            AND other.chapter_index <> chapter.place)`,
    ).run({ projectId })
  }
}

/** Where the chapters of the state stand now, by their former places; null for one that is gone. */
function findMoves(db: SqliteDatabase, projectId: string): Map<number, number | null> {
  const ofTable = BY_CHAPTER.map(
    ({ name }) => `SELECT chapter_index, place FROM ${name} LEFT JOIN (${PLACES}) AS chapter ON chapter.id = chapter_id
      WHERE project_id = :projectId AND chapter_id <> '' AND place IS NOT chapter_index`,
  )
  const moves = statement(db, ofTable.join(' UNION ')).all({ projectId })
  return new Map(moves.map(({ chapter_index, place }) => [Number(chapter_index), finiteNumber(place) ?? null]))
}

function renumberThreads(rows: Rows, placeOf: <Chapter>(chapter: Chapter) => Chapter | number): void {
  for (const thread of rows.all(THREADS)) {
    const clues = storedList(thread.clues_json).map(asRecord)
    const numbers = {
      planted_chapter: placeOf(thread.planted_chapter),
      resolved_chapter: placeOf(thread.resolved_chapter),
      clues_json: JSON.stringify(clues.map((clue) => ({ ...clue, chapter: placeOf(clue.chapter) }))),
    }
    if (!isSameValue({ ...thread, ...numbers }, thread))
      rows.update(THREADS, { foreshadowing_id: thread.foreshadowing_id, ...numbers })
  }
  for (const relationship of rows.all(RELATIONSHIPS)) {
    const steps = relationshipSteps(relationship)
    const moved = steps.map((step) => ({ ...step, chapter: Number(placeOf(step.chapter)) }))
    const { relationship_id, last_interaction_chapter } = relationship
    const place = placeOf(last_interaction_chapter)
    if (place !== last_interaction_chapter || !isSameValue(moved, steps))
      rows.update(RELATIONSHIPS, { relationship_id, ...relationshipAfter(moved), last_interaction_chapter: place })
  }
}

/** Takes back what the chapter has told, since another text has taken the place of its own. */
export function withdrawReplacedText(db: SqliteDatabase, projectId: string, chapterId: string): void {
  followChapters(db, projectId)
  const place = findPlace(db, projectId, chapterId)
  if (place !== undefined) inTransaction(db, () => withdrawChapter(projectRows(db, projectId), place))
}

/** Before the state is read or written: brings its numbers in line with the book, and drops what deleted chapters told. */
export function followChapters(db: SqliteDatabase, projectId: string): void {
  nameChapters(db, projectId)
  const moves = findMoves(db, projectId)
  if (moves.size === 0) return
  inTransaction(db, () => {
    const rows = projectRows(db, projectId)
    for (const [chapter, place] of moves) if (place === null) withdrawChapter(rows, chapter)
    const places = new Map(
      statement(db, PLACES)
        .all({ projectId })
        .map(({ id, place }) => [id, place]),
    )
    for (const table of BY_CHAPTER) {
      const moved = rows.all(table).filter((row) => row.chapter_id && places.get(row.chapter_id) !== row.chapter_index)
      // All leave their places before the first takes its new one: no two rows may stand at one.
      for (const row of moved) rows.remove(table, row)
      for (const { updated_at: _before, ...row } of moved)
        rows.replace(table, { ...row, chapter_index: places.get(row.chapter_id) })
    }
    renumberThreads(rows, (chapter) => moves.get(Number(chapter)) ?? chapter)
  })
}
