// What the rows said at the last import. A text that has become another one since then is the author's.
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement, upsertRow } from '@main/workspace/rows/statements'
import { createCurrentTitles } from '@shared/episodes/episode-titles'
import { asRecord, isSameValue, parseJson, type UnknownRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { cellsOf, type FetchedRow } from './records'
import { hasFeishuSourceTag, type Tagged } from './rows'

const TABLE = { name: 'feishu_imported_cells', key: ['project_id', 'record_id'] }

export function readLastCells(db: SqliteDatabase, projectId: string): Map<string, UnknownRecord> {
  const rows = statement(db, `SELECT record_id, cells_json FROM ${TABLE.name} WHERE project_id = ?`).all(projectId)
  return new Map(rows.map((row) => [String(row.record_id), asRecord(parseJson(row.cells_json))]))
}

/** The names of the records whose rows say something new where the author's own words have stayed. */
export function namesOfKeptTexts(workspace: ProjectWorkspace, rows: readonly FetchedRow[]): string[] {
  const { characters, sceneFamilies, sceneLocations, propItems } = workspace
  const looks = characters.flatMap(({ appearanceVariants }) => appearanceVariants)
  const records = [...characters, ...looks, ...sceneFamilies, ...sceneLocations, ...propItems]
  const byId = new Map<string, Tagged & { name: string }>(records.map((record) => [record.id, record]))
  const currentTitles = createCurrentTitles(workspace.chapters)
  const isTold = (cell: unknown, held: unknown, card: object) =>
    isSameValue(cell, held) || (Array.isArray(held) && isSameValue(cell, currentTitles(card, held)))
  return rows.flatMap((fetched) => {
    const record = byId.get(fetched.target.id)
    // An import on another machine has made it: nobody here knows whose words these are.
    const lastCells = fetched.lastCells ?? (record && hasFeishuSourceTag(record) ? {} : undefined)
    if (!lastCells || !record) return []
    const held = asRecord(record)
    const wasKept = Object.entries(cellsOf(fetched)).some(
      ([field, cell]) => cell.length > 0 && !isSameValue(cell, lastCells[field]) && !isTold(cell, held[field], held),
    )
    return wasKept ? record.name : []
  })
}

/** An empty cell has cleared nothing, so what stood there before still counts. */
export function keepLastCells(db: SqliteDatabase, projectId: string, rows: readonly FetchedRow[]): void {
  for (const fetched of rows) {
    const filled = Object.entries(cellsOf(fetched)).filter(([, cell]) => cell.length > 0)
    const cells = { ...fetched.lastCells, ...Object.fromEntries(filled) }
    upsertRow(db, TABLE, { project_id: projectId, record_id: fetched.target.id, cells_json: JSON.stringify(cells) })
  }
}
