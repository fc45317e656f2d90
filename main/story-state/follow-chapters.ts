// The state is kept by the places of the chapters in the book. They change whenever a chapter is added, moved or deleted.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readRenamed } from '@main/workspace/cast'
import { editsSince, IS_OF_BOOK } from '@main/workspace/chapters'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { Renamed } from '@shared/chapters/source-mark'
import type { UntoldChapter } from '@shared/story-state/types'
import { asRecord, finiteNumber, isSameValue } from '@shared/values'
import { redraftCharacters, retellCharacters } from './characters'
import { relationshipAfter, relationshipSteps } from './relationships'
import { CHARACTERS, projectRows, RELATIONSHIPS, type Rows, storedList, THREADS, TIMELINE, WANTED_ANEW } from './rows'
import { withdrawEvents } from './withdraw-events'

/** What was kept of a chapter that the team has deleted has a place in the list, but tells nothing of the story any more. */
export const PLACES = `SELECT id, place FROM (
    SELECT id, title, row_number() OVER (ORDER BY sort_order, rowid) AS place FROM chapters WHERE project_id = :projectId)
  WHERE ${IS_OF_BOOK}`

/** Shorter texts tell nothing. */
export const MIN_BODY_LENGTH = 50

const BY_CHAPTER = [TIMELINE, CHARACTERS]

/** In the order of the book. */
export function readChapterTitles(db: SqliteDatabase, projectId: string): string[] {
  const sql = 'SELECT title FROM chapters WHERE project_id = ? ORDER BY sort_order, rowid'
  return statement(db, sql)
    .all(projectId)
    .map(({ title }) => cellText(title))
}

/** Where the chapter stands in the book, from 1; nothing when it is gone. */
export function findPlace(db: SqliteDatabase, projectId: string, chapterId: string): number | undefined {
  const row = statement(db, `SELECT place FROM (${PLACES}) WHERE id = :chapterId`).get({ projectId, chapterId })
  return finiteNumber(row?.place)
}

function whatIsUntold(
  { id, due, read_text, content, has_other_length }: Row,
  renamed: Renamed,
): Omit<UntoldChapter, 'place'> | undefined {
  if (!id) return { reason: 'unread' }
  // Of readings from before their texts were kept, the length alone is known.
  const edits = read_text ? editsSince(read_text, content, renamed) : has_other_length ? undefined : []
  if (!edits) return { reason: 'rewritten' }
  if (edits.length > 0) return { reason: 'edited', edits, repeated: [] }
  return due ? { reason: 'due' } : undefined
}

export function findUntoldChapters(db: SqliteDatabase, projectId: string): UntoldChapter[] {
  const sql = `SELECT chapter.place, told.id, due, read_text, iif(read_text <> '', content, '') AS content,
      text_length NOT IN (0, word_count) AS has_other_length
    FROM chapters JOIN (${PLACES}) AS chapter USING (id)
      LEFT JOIN ${TIMELINE.name} AS told ON told.project_id = :projectId AND told.chapter_id = chapters.id
    WHERE chapters.project_id = :projectId
      AND iif(told.id IS NULL, word_count >= ${MIN_BODY_LENGTH}, has_other_length OR read_text <> '' OR due <> '')
    ORDER BY chapter.place`
  const renamed = readRenamed(db, projectId)
  const untold: UntoldChapter[] = []
  // One by one: together, the texts can be larger than the memory.
  for (const row of statement(db, sql).iterate({ projectId })) {
    const reason = whatIsUntold(row, renamed)
    if (reason) untold.push({ place: Number(row.place), ...reason })
  }
  return untold
}

export function wantAllAnew(db: SqliteDatabase, projectId: string): void {
  statement(db, `UPDATE ${TIMELINE.name} SET due = ? WHERE project_id = ? AND due = ''`).run(WANTED_ANEW, projectId)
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

/**
 * Where the chapters of the state stand now, by their former places; undefined for one that is gone. SQLite would compare
 * each with all chapters of the book.
 */
function findMoves(
  db: SqliteDatabase,
  projectId: string,
  places: Map<unknown, number>,
): Map<number, number | undefined> {
  const ofTable = BY_CHAPTER.map(
    ({ name }) => `SELECT chapter_id, chapter_index FROM ${name} WHERE project_id = :projectId AND chapter_id <> ''`,
  )
  const told = statement(db, ofTable.join(' UNION ')).all({ projectId })
  const moved = told.filter(({ chapter_id, chapter_index }) => places.get(chapter_id) !== chapter_index)
  return new Map(moved.map(({ chapter_id, chapter_index }) => [Number(chapter_index), places.get(chapter_id)]))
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

/** Whether the state was read in the text that the chapter has, but for a few edits. Of an early reading, nobody knows. */
function tellsPresentText(db: SqliteDatabase, projectId: string, chapterId: string): boolean {
  const sql = `SELECT read_text, content, text_length = word_count AND word_count > 0 AS has_its_length
    FROM ${TIMELINE.name} AS told JOIN chapters ON chapters.id = chapter_id AND chapters.project_id = told.project_id
    WHERE told.project_id = ? AND chapter_id = ?`
  const told = statement(db, sql).get(projectId, chapterId)
  if (!told?.read_text) return told?.has_its_length === 1
  return editsSince(told.read_text, told.content, readRenamed(db, projectId)) !== undefined
}

/** Takes back what the chapter has told, if another text has: the author may have gone back to the one that was read. */
export function withdrawReplacedText(db: SqliteDatabase, projectId: string, chapterId: string): void {
  followChapters(db, projectId)
  const place = findPlace(db, projectId, chapterId)
  if (place === undefined || tellsPresentText(db, projectId, chapterId)) return
  inTransaction(db, () => {
    const rows = projectRows(db, projectId)
    withdrawEvents(rows, place)
    redraftCharacters(rows, place)
  })
}

/** Before the state is read or written: brings its numbers in line with the book, and drops what deleted chapters told. */
export function followChapters(db: SqliteDatabase, projectId: string): void {
  nameChapters(db, projectId)
  const chapters = statement(db, PLACES).all({ projectId })
  const places = new Map(chapters.map(({ id, place }) => [id, Number(place)]))
  const moves = findMoves(db, projectId, places)
  if (moves.size === 0) return
  inTransaction(db, () => {
    const rows = projectRows(db, projectId)
    const placeOfRow = ({ chapter_id, chapter_index }: Row) =>
      chapter_id ? places.get(chapter_id) : Number(chapter_index)
    for (const [chapter, place] of moves) if (place === undefined) withdrawEvents(rows, chapter)
    retellCharacters(rows, { placeOf: placeOfRow })
    const moved = rows.all(TIMELINE).filter((row) => placeOfRow(row) !== row.chapter_index)
    const placed = moved.map((row) => ({ ...row, chapter_index: placeOfRow(row) }))
    rows.exchange(TIMELINE, moved, placed)
    renumberThreads(rows, (chapter) => moves.get(Number(chapter)) ?? chapter)
  })
}
