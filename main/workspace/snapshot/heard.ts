// Windows show each other what they have not saved yet, so a page may send records that are none of its work. Once they
// are saved, nobody writes them for their author: he may have changed or deleted them since.
import { textFingerprint } from '@shared/text/fingerprint'
import { groupBy } from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { rowKey, type Table } from '../rows/tables'
import type { Difference } from './difference'
import type { RowWrite } from './plan'

/** A row as somebody has saved it, by column. Fingerprints are short, and an idle page may not hear of it for long. */
export interface SavedRow {
  key: string
  cells: Record<string, string>
}

const keyOf = (table: Table, row: Row) => `${table.name}\0${rowKey(table, row)}`
const printOf = (cell: Row[string]) => textFingerprint(cellText(cell))

export const savedRowsOf = (writes: readonly RowWrite[]): SavedRow[] =>
  writes.map(({ table, row }) => ({
    key: keyOf(table, row),
    cells: Object.fromEntries(Object.entries(row).map(([column, cell]) => [column, printOf(cell)])),
  }))

/** Without what others have saved just so, while the writer had not heard of their saves. */
export function withoutHeard(difference: Difference, saved: readonly SavedRow[] = []): Difference {
  const byKey = groupBy(saved, ({ key }) => key)
  const changed = difference.changed.flatMap((change) => {
    const { table, row } = change
    const rows = byKey.get(keyOf(table, row))
    if (!rows) return [change]
    const columns = change.columns.filter((column) => {
      const print = printOf(row[column])
      return rows.every(({ cells }) => cells[column] !== print)
    })
    return columns.length > 0 ? [{ ...change, columns }] : []
  })
  return { ...difference, changed }
}
