import { type AssetFiles, createAssetFiles } from '@main/asset-files/files'
import type { SqliteDatabase } from '@main/support/sqlite'
import { columnOf, fileFieldsOf } from '@shared/images/file-fields'
import { normalizeAssetImageValues } from '@shared/images/references'
import { LIBRARY_PROJECT_ID } from '@shared/projects/id'
import { asList, asText, isRecord, parseJson } from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { statement, updateRow } from '../rows/statements'
import { TABLES, type Table } from '../rows/tables'
import { changeLists } from '../snapshot/inline-images'

const CHARACTER_LISTS = fileFieldsOf('character').filter(({ stem }) => stem)

type MoveImage = AssetFiles['migrateDataUrlImageSync']

/** The new text of a list column. One that does not change, or cannot be read, keeps its stored text. */
function movedList(cell: unknown, move: (list: readonly unknown[]) => unknown): string {
  const stored = asList(parseJson(cell))
  const moved = JSON.stringify(move(stored))
  return moved === JSON.stringify(stored) ? asText(cell) : moved
}

function moveCharacterImages(row: Row, move: MoveImage): Row {
  const place = { projectId: cellText(row.project_id), kind: 'character', entityId: cellText(row.id) } as const
  // Cleaned again afterwards: an inline image may turn out to be a file that the list already has.
  const moveList = (images: unknown, stem: string) =>
    normalizeAssetImageValues(
      normalizeAssetImageValues(images).map((image, index) =>
        move(image, { ...place, fileName: `${stem}-${index + 1}.png` }),
      ),
    )
  const cells = CHARACTER_LISTS.map((field) => {
    const column = columnOf(field)
    return [column, movedList(row[column], (list) => changeLists(field, list, moveList))]
  })
  return Object.fromEntries(cells)
}

function moveProjectCovers(row: Row, move: MoveImage): Row {
  const projectId = cellText(row.id)
  const moveEntry = (entry: unknown) => {
    if (!isRecord(entry)) return entry
    const fileName = `cover-history-${asText(entry.id)}.png`
    return { ...entry, cover: move(entry.cover, { projectId, kind: 'cover-history', fileName }) }
  }
  return {
    cover: move(row.cover, { projectId, kind: 'cover', fileName: 'current.png' }),
    cover_history_json: movedList(row.cover_history_json, (history) => history.map(moveEntry)),
  }
}

function moveWorkbenchCover(row: Row, move: MoveImage): Row {
  const fileName = `cover-workbench-${cellText(row.id)}.png`
  return { cover: move(row.cover, { projectId: LIBRARY_PROJECT_ID, kind: 'cover-history', fileName }) }
}

const MOVES: [table: Table, columns: string, moveRow: (row: Row, move: MoveImage) => Row][] = [
  [TABLES.characters, `project_id, ${CHARACTER_LISTS.map(columnOf)}`, moveCharacterImages],
  [TABLES.projects, 'cover, cover_history_json', moveProjectCovers],
  [TABLES.coverWorkbenchHistory, 'cover', moveWorkbenchCover],
]

/** Moves pictures that are stored inside rows into files. One that cannot be written stays for the next start. */
export function migrateInlineImagesToAssets(db: SqliteDatabase, { dataDirectory }: { dataDirectory: string }): void {
  const { migrateDataUrlImageSync } = createAssetFiles(dataDirectory)
  for (const [table, columns, moveRow] of MOVES) {
    for (const row of statement(db, `SELECT id, ${columns} FROM ${table.name}`).all()) {
      const moved = moveRow(row, migrateDataUrlImageSync)
      const hasChanged = Object.entries(moved).some(([column, cell]) => cell !== row[column])
      if (hasChanged) updateRow(db, table, { ...row, ...moved })
    }
  }
}
