/*
 * Replaces images held inline in stored rows by what the asset store returns for them. For each
 * image field with a stem, a query picks the rows whose column holds such an image. changeLists
 * then finds the picture lists within the parsed cell and hands each to a callback that migrates
 * its images one by one. A row is updated only if its cell came out different.
 */
import type { AssetFiles } from '@main/asset-files/files'
import type { SqliteDatabase } from '@main/support/sqlite'
import { ASSET_KIND_LIST } from '@shared/assets/kinds'
import { columnOf, type FileField, fileFieldsOf } from '@shared/images/file-fields'
import { asList, isRecord, parseJson, uniqueTrimmedList } from '@shared/values'
import { cellText } from '../rows/codec'
import { statement, updateRow } from '../rows/statements'
import { TABLES } from '../rows/tables'
import { holdsInlineImage } from '../schema/49-inline-images'

/** The value of a field's column with other pictures. `stem` names their files. */
export function changeLists(
  { at, stem }: Pick<FileField, 'at' | 'stem'>,
  value: unknown,
  change: (images: unknown, stem: string) => string[],
): unknown {
  // `at` names a column, or a column and a member of its entries. Without a dot the value itself
  // is the list of pictures.
  const [, member] = at.split('.')
  if (!member) return change(value, `${stem}`)
  // The entry's position goes into the stem so that entries do not share file names: the third
  // image of the second entry is named `${stem}-2-3.png`.
  return asList(value).map((entry, index) =>
    isRecord(entry) ? { ...entry, [member]: change(entry[member], `${stem}-${index + 1}`) } : entry,
  )
}

/** Works on the stored rows, so an image that could not be written is tried again by the next save. */
export function moveInlineImagesToFiles(db: SqliteDatabase, assets: Pick<AssetFiles, 'migrateDataUrlImageSync'>): void {
  for (const { kind, entityType, collection } of ASSET_KIND_LIST) {
    const table = TABLES[collection]
    for (const field of fileFieldsOf(entityType).filter(({ stem }) => stem)) {
      const column = columnOf(field)
      const query = `SELECT project_id, id, ${column} FROM ${table.name} WHERE ${holdsInlineImage(column)}`
      for (const row of statement(db, query).all()) {
        const stored = parseJson(row[column])
        // A cell that does not parse to a list is left as it is.
        if (!Array.isArray(stored)) continue
        const place = { projectId: cellText(row.project_id), kind, entityId: cellText(row.id) }
        const moved = changeLists(field, stored, (images, stem) =>
          uniqueTrimmedList(
            asList(images).map((image, index) =>
              assets.migrateDataUrlImageSync(image, { ...place, fileName: `${stem}-${index + 1}.png` }),
            ),
          ),
        )
        const cell = JSON.stringify(moved)
        // The row has just the key and this column, so the update touches no other cell.
        if (cell !== row[column]) updateRow(db, table, { ...row, [column]: cell })
      }
    }
  }
}
