import type { AssetFiles } from '@main/asset-files/files'
import type { ProjectAssetKind } from '@main/asset-files/paths'
import type { SqliteDatabase } from '@main/support/sqlite'
import { asList, isRecord, parseJson, uniqueTrimmedList } from '@shared/values'
import { cellText } from '../rows/codec'
import { statement, updateRow } from '../rows/statements'
import { TABLES, type Table } from '../rows/tables'
import { holdsInlineImage } from '../schema/49-inline-images'

type MoveList = (images: unknown, stem: string) => string[]

interface ImageColumn {
  table: Table
  kind: ProjectAssetKind
  column: string
  move(value: unknown, moveList: MoveList): unknown
}

const listNamed = (stem: string) => (images: unknown, moveList: MoveList) => moveList(images, stem)

export function moveVariantImages(variants: unknown, moveList: MoveList): unknown {
  return asList(variants).map((variant, index) =>
    isRecord(variant) ? { ...variant, images: moveList(variant.images, `appearance-${index + 1}`) } : variant,
  )
}

const IMAGE_COLUMNS: ImageColumn[] = [
  { table: TABLES.characters, kind: 'character', column: 'character_images_json', move: listNamed('character') },
  { table: TABLES.characters, kind: 'character', column: 'appearance_variants_json', move: moveVariantImages },
  { table: TABLES.sceneLocations, kind: 'scene', column: 'scene_images_json', move: listNamed('scene') },
  {
    table: TABLES.sceneLocations,
    kind: 'scene',
    column: 'color_palette_images_json',
    move: listNamed('scene-palette'),
  },
  { table: TABLES.propItems, kind: 'prop', column: 'prop_images_json', move: listNamed('prop') },
]

/** Works on the stored rows, so an image that could not be written is tried again by the next save. */
export function moveInlineImagesToFiles(db: SqliteDatabase, assets: Pick<AssetFiles, 'migrateDataUrlImageSync'>): void {
  for (const { table, kind, column, move } of IMAGE_COLUMNS) {
    const query = `SELECT project_id, id, ${column} FROM ${table.name} WHERE ${holdsInlineImage(column)}`
    for (const row of statement(db, query).all()) {
      const stored = parseJson(row[column])
      if (!Array.isArray(stored)) continue
      const place = { projectId: cellText(row.project_id), kind, entityId: cellText(row.id) }
      const moveList: MoveList = (images, stem) =>
        uniqueTrimmedList(
          asList(images).map((image, index) =>
            assets.migrateDataUrlImageSync(image, { ...place, fileName: `${stem}-${index + 1}.png` }),
          ),
        )
      const moved = JSON.stringify(move(stored, moveList))
      if (moved !== row[column]) updateRow(db, table, { ...row, [column]: moved })
    }
  }
}
