import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import type { SavedImages } from '@shared/assets/requests'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import {
  type AssetTarget,
  type ImageSetOptions,
  isStoredImageReference,
  type NewImage,
  saveProjectEntityImageAssetSet,
} from './image-sets'
import {
  applyImageListChange,
  type ImageEntity,
  type ImageListChange,
  PALETTE_COLUMN,
  readEntityRow,
  readImageList,
  withoutDeletedImages,
  writeEntityColumns,
} from './rows'

export interface ImageListOptions extends ImageSetOptions {
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'writeHeldChanges'>
}

export type ImageLists = ReturnType<typeof createImageLists>

export function entityOf({ kind, projectId, entityId }: AssetTarget): ImageEntity {
  return { projectId, entityType: kind.entityType, entityId }
}

/** Every change of an entity's lists goes through here, and waits for the change before it. */
export function createImageLists(options: ImageListOptions) {
  const { workspace } = options
  const queue = createKeyedSerialQueue()

  /** An entity that a page has made but not saved yet gets its row first. */
  function runQueued<T>(entity: ImageEntity, work: (db: SqliteDatabase) => T | Promise<T>): Promise<T> {
    return queue.run(`${entity.entityType}:${entity.projectId}:${entity.entityId}`, async () => {
      if (!readEntityRow(await workspace.ensureWorkspaceDb(), entity)) await workspace.writeHeldChanges()
      return work(await workspace.ensureWorkspaceDb())
    })
  }

  /** For work that reads, changes and writes the row in one step; it runs again while the database is locked. */
  const changeRow = <T>(entity: ImageEntity, change: (db: SqliteDatabase) => T) =>
    runQueued(entity, (db) => runWithSqliteBusyRetry(() => change(db)))

  /** `pageImages` is the list as a page holds it: its order leads. */
  function saveImage(image: NewImage, pageImages: string[] = []): Promise<SavedImages> {
    const entity = entityOf(image)
    return runQueued(entity, async (db) => {
      const stored = readImageList(db, entity)
      const named = withoutDeletedImages(db, entity.projectId, pageImages.filter(isStoredImageReference), stored)
      const before = new Set([...named, ...stored])
      const saved = await saveProjectEntityImageAssetSet(options, image, [...before])
      const images = await runWithSqliteBusyRetry(() => {
        // While the files were written, a recovery or a page's save may have listed more.
        const meanwhile = readImageList(db, entity).filter((entry) => !before.has(entry))
        const list = [...new Set([...saved, ...meanwhile])]
        if (!writeEntityColumns(db, entity, { [image.kind.column]: list })) {
          const heading = `[image-save] ${image.kind.kind} asset saved but SQL row was not found yet:`
          console.warn(heading, { ...entity, images: list.filter(isStoredImageReference) })
        }
        return list
      })
      return { images, addedImages: saved.filter((entry) => !before.has(entry)) }
    })
  }

  return {
    runQueued,
    changeRow,
    saveImage,
    persistWorkspaceImageEntityOperation: (change: ImageListChange) =>
      changeRow(change, (db) => applyImageListChange(db, change)),
    /** Of a scene or a scene family. */
    putPaletteInFront: (entity: ImageEntity, path: string) =>
      changeRow(entity, (db) => {
        const palettes = new Set([path, ...readImageList(db, entity, PALETTE_COLUMN)])
        if (!writeEntityColumns(db, entity, { [PALETTE_COLUMN]: [...palettes] })) {
          console.warn('[image-save] palette saved but SQL row was not found yet:', { ...entity, path })
        }
      }),
    settled: queue.settled,
  }
}
