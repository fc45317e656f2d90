import type { SqliteDatabase } from '@main/support/sqlite'
import type { Row } from '@main/workspace/rows/codec'
import { deleteRow, insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { asList, nowIso, parseJson, scalarTextList, uniqueId } from '@shared/values'

export const CHARACTERS = { name: 'story_character_state', key: ['project_id', 'character_id', 'chapter_index'] }
export const RELATIONSHIPS = { name: 'story_relationships', key: ['project_id', 'relationship_id'] }
export const THREADS = { name: 'story_foreshadowing', key: ['project_id', 'foreshadowing_id'] }
export const TIMELINE = { name: 'story_timeline', key: ['project_id', 'chapter_index'] }

/** Why a chapter that was read, and has not changed since, is to be read again: its reading broke off, or the author wants all anew. */
export const PARTLY_READ = 'partly'
export const WANTED_ANEW = 'anew'

export const storedList = (cell: unknown) => [...asList(parseJson(cell))]
export const storedTexts = (cell: unknown) => scalarTextList(parseJson(cell))

type Table = typeof CHARACTERS
/** Those of the later chapters, and how each character stood before. The rows of a long book are large. */
const CHARACTERS_FROM = `SELECT * FROM ${CHARACTERS.name} AS state WHERE project_id = :projectId
  AND chapter_index >= coalesce((SELECT max(chapter_index) FROM ${CHARACTERS.name} AS earlier
    WHERE project_id = :projectId AND earlier.character_id = state.character_id AND chapter_index < :chapter), 0)`

export type Rows = ReturnType<typeof projectRows>

/** The rows of one project; all that are written carry one time. A missing value is NULL, which its column refuses. */
export function projectRows(db: SqliteDatabase, projectId: string) {
  const stamp = { project_id: projectId, updated_at: nowIso() }
  const insert = (table: Table, row: Row) => insertRow(db, table, { id: uniqueId('story'), ...stamp, ...row })
  const remove = (table: Table, row: Row) => deleteRow(db, table, { ...stamp, ...row })
  function replace(table: Table, row: Row): void {
    remove(table, row)
    insert(table, row)
  }
  return {
    insert,
    find: (table: Table, key: Row) => selectRow(db, table, { ...stamp, ...key }),
    all: (table: Table) => statement(db, `SELECT * FROM ${table.name} WHERE project_id = ?`).all(projectId),
    charactersFrom: (chapter: number) => statement(db, CHARACTERS_FROM).all({ projectId, chapter }),
    update: (table: Table, row: Row) => updateRow(db, table, { ...stamp, ...row }),
    remove,
    replace,
    /** All leave their places before the first takes its new one: no two rows may stand at one. */
    exchange(table: Table, left: Iterable<Row>, written: Row[]): void {
      for (const row of left) remove(table, row)
      for (const { updated_at: _before, ...row } of written) replace(table, row)
    },
  }
}
