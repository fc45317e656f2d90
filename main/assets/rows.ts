// The row is the truth about an entity's pictures: they enter and leave a list here, and nowhere else.
import { sha256Of } from '@main/support/file-digests'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import type { Row } from '@main/workspace/rows/codec'
import { selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { changeLists } from '@main/workspace/snapshot/inline-images'
import type { RowWrite } from '@main/workspace/snapshot/plan'
import type { WorkspaceStore } from '@main/workspace/store'
import { patchesOfWrites } from '@main/workspace/written-records'
import { assetKindOf } from '@shared/assets/kinds'
import { withLeadingImages } from '@shared/characters/appearance'
import { columnOf, fileFieldsOf, mainListOf } from '@shared/images/file-fields'
import { applyWorkspaceImageListOperation, type ImageListOperation } from '@shared/images/list-operations'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import type { ImageEntityType, ImageOwner } from '@shared/images/types'
import { nowIso, parseJson, recordList, uniqueTrimmedList } from '@shared/values'

export const PALETTE_COLUMN = 'color_palette_images_json'

export interface ImageListChange extends ImageOwner {
  operation: ImageListOperation
  images: string[]
  removedImages: string[]
  /** A new one when it is absent. */
  operationId?: string
}

/** The same change of the same entity always has the same id. */
export function derivedImageOperationId(change: ImageListChange): string {
  const { projectId, entityType, entityId, operation, images, removedImages } = change
  const text = JSON.stringify({ projectId, entityType, entityId, operation, images, removedImages })
  return `derived-image:${sha256Of(text).slice(0, 32)}`
}

/** Where the main list of an entity stands. That of a scene family is its palettes. */
function placeOf({ entityType }: ImageOwner): { table: string; column: string } {
  return entityType === 'scene_family' ? { table: 'scene_families', column: PALETTE_COLUMN } : assetKindOf(entityType)
}

const tableOf = (entity: ImageOwner) => ({ name: placeOf(entity).table, key: ['project_id', 'id'] })
const keyOf = ({ projectId, entityId }: ImageOwner): Row => ({ project_id: projectId, id: entityId })

export const mainColumnOf = (entity: ImageOwner) => placeOf(entity).column

export const parseStoredImageList = (cell: unknown): string[] => uniqueTrimmedList(parseJson(cell))

export function readEntityRow(db: SqliteDatabase, entity: ImageOwner): Row | undefined {
  return selectRow(db, tableOf(entity), keyOf(entity))
}

/** Empty when there is no such row. */
export function readImageList(db: SqliteDatabase, entity: ImageOwner, column = mainColumnOf(entity)): string[] {
  return parseStoredImageList(readEntityRow(db, entity)?.[column])
}

/** Sets JSON columns of the row; false when there is none. Characters have no time of change. */
export function writeEntityColumns(db: SqliteDatabase, entity: ImageOwner, values: Record<string, unknown>): boolean {
  const cells = Object.fromEntries(Object.entries(values).map(([column, value]) => [column, JSON.stringify(value)]))
  const time = entity.entityType === 'character' ? {} : { updated_at: nowIso() }
  return updateRow(db, tableOf(entity), { ...keyOf(entity), ...cells, ...time })
}

/** The text that goes with the newest palette. A family uses it only once the author has seen it. */
export function writePalettePrompt(db: SqliteDatabase, entity: ImageOwner, prompt: string): void {
  const mode = entity.entityType === 'scene_family' && { color_palette_mode: 'inherit' }
  updateRow(db, tableOf(entity), { ...keyOf(entity), color_palette_prompt: prompt, ...mode })
}

export function writesOf(entity: ImageOwner): RowWrite[] {
  const table = Object.values<Table>(TABLES).find(({ entityType }) => entityType === entity.entityType)
  return table ? [{ kind: 'update', table, row: keyOf(entity) }] : []
}

/** A page that was opened while the picture was drawn has nothing else to learn of it by. */
export function announceEntity(workspace: Pick<WorkspaceStore, 'writeRecords'>, entity: ImageOwner): Promise<unknown> {
  return workspace.writeRecords((db) => ({ patches: patchesOfWrites(db, writesOf(entity)) }))
}

/** What the author has deleted from the lists of a project. The files stay, so nothing else could tell. */
export function readRemovedImages(db: SqliteDatabase, projectId: string): Set<string> {
  const rows = statement(db, 'SELECT path FROM removed_images WHERE project_id = ?').all(projectId)
  return new Set(rows.map(({ path }) => String(path)))
}

/** A list that a page sent, without what has been deleted since the page read it. */
export function withoutDeletedImages(db: SqliteDatabase, projectId: string, images: string[], stored: string[]) {
  const deletion = statement(db, 'SELECT 1 FROM removed_images WHERE project_id = ? AND path = ?')
  const listed = new Set(stored)
  return images.filter((image) => listed.has(image) || !deletion.get(projectId, image))
}

/** The variants of a character, one of which has got the images. */
export function variantsWith(
  row: Row | undefined,
  variantId: string,
  images: readonly string[],
): Record<string, unknown> {
  const variants = recordList(parseJson(row?.appearance_variants_json)).map((variant) =>
    variant.id === variantId
      ? { ...variant, images: withLeadingImages(normalizeWorkspaceImagePaths(variant.images), images) }
      : variant,
  )
  return { appearance_variants_json: variants }
}

/** The other lists of the row that hold one of the images, without them. */
function sideListsWithout(row: Row, entityType: ImageEntityType, images: string[]): Record<string, unknown> {
  const rest = (list: unknown) => normalizeWorkspaceImagePaths(list).filter((image) => !images.includes(image))
  const side = fileFieldsOf(entityType).filter(({ at, stem }) => stem && at !== mainListOf(entityType))
  return Object.fromEntries(
    side.map((field) => [columnOf(field), changeLists(field, parseJson(row[columnOf(field)]), rest)]),
  )
}

/** Answers the new main list, also when there is no row to hold it. */
export function applyImageListChange(db: SqliteDatabase, change: ImageListChange): string[] {
  const { projectId, entityType, operation, removedImages } = change
  return inTransaction(db, () => {
    const row = readEntityRow(db, change) ?? {}
    const currentImages = normalizeWorkspaceImagePaths(parseJson(row[mainColumnOf(change)]))
    const images =
      operation === 'reorder' ? withoutDeletedImages(db, projectId, change.images, currentImages) : change.images
    const next = applyWorkspaceImageListOperation({ currentImages, operation, images, removedImages })
    const removed = operation === 'remove' ? removedImages : []
    const sideLists = removed.length ? sideListsWithout(row, entityType, removed) : {}
    if (!writeEntityColumns(db, change, { [mainColumnOf(change)]: next, ...sideLists })) return next

    const note = statement(db, 'INSERT OR IGNORE INTO removed_images (project_id, path) VALUES (?, ?)')
    const gone = [...removed, ...currentImages.filter((image) => !next.includes(image))]
    for (const path of gone) if (!path.startsWith('data:')) note.run(projectId, path)
    return next
  })
}
