import { inTransaction, runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import type { SavedImages } from '@shared/assets/requests'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { ImageOwner } from '@shared/images/types'
import {
  type AssetTarget,
  type ImageSetOptions,
  isStoredImageReference,
  type NewImage,
  saveProjectEntityImageAssetSet,
} from './image-sets'
import {
  applyImageListChange,
  type ImageListChange,
  mainColumnOf,
  PALETTE_COLUMN,
  readEntityRow,
  readImageList,
  variantsWith,
  withoutDeletedImages,
  writeEntityColumns,
  writePalettePrompt,
  writesOf,
} from './rows'
import type { TeamImages } from './team-images'

export interface ImageListOptions extends ImageSetOptions {
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'writeHeldChanges' | 'announceWritten'>
  team?: Pick<TeamImages, 'noteImageListChange'>
}

export type ImageLists = ReturnType<typeof createImageLists>

export function entityOf({ kind, projectId, entityId }: AssetTarget): ImageOwner {
  return { projectId, entityType: kind.entityType, entityId }
}

/** Every change of an entity's lists goes through here, and waits for the change before it. */
export function createImageLists(options: ImageListOptions) {
  const { workspace, team } = options
  const queue = createKeyedSerialQueue()

  /** An entity that a page has made but not saved yet gets its row first. */
  function runQueued<T>(entity: ImageOwner, work: (db: SqliteDatabase) => T | Promise<T>): Promise<T> {
    return queue.run(`${entity.entityType}:${entity.projectId}:${entity.entityId}`, async () => {
      if (!readEntityRow(await workspace.ensureWorkspaceDb(), entity)) await workspace.writeHeldChanges()
      return work(await workspace.ensureWorkspaceDb())
    })
  }

  /** In one step, which runs again while the database is locked. The page that has asked has its answer, the others this. */
  async function write<T>(db: SqliteDatabase, entity: ImageOwner, change: () => T): Promise<T> {
    const answer = await runWithSqliteBusyRetry(() => inTransaction(db, change))
    workspace.announceWritten(db, writesOf(entity))
    return answer
  }

  const changeRow = <T>(entity: ImageOwner, change: (db: SqliteDatabase) => T) =>
    runQueued(entity, (db) => write(db, entity, () => change(db)))

  /** Belongs into the transaction that has listed them. */
  function noteAddition(db: SqliteDatabase, entity: ImageOwner, added: readonly string[]): void {
    const images = added.filter(isStoredImageReference)
    if (images.length > 0) team?.noteImageListChange(db, { ...entity, operation: 'add', images, removedImages: [] })
  }

  function changeList(db: SqliteDatabase, change: ImageListChange): string[] {
    const next = applyImageListChange(db, change)
    const isRemoval = change.operation === 'remove'
    // What a stale page still names is not wanted back.
    const images = isRemoval ? change.images : change.images.filter((image) => next.includes(image))
    team?.noteImageListChange(db, { ...change, images })
    return next
  }

  /** `pageImages` is the list as a page holds it: its order leads. */
  function saveImage(image: NewImage, pageImages: string[] = []): Promise<SavedImages> {
    const entity = entityOf(image)
    return runQueued(entity, async (db) => {
      // What comes too late must leave no file behind.
      if (!readEntityRow(db, entity)) throw new Error(`${image.kind.label}已不存在，图片未保存`)
      const stored = readImageList(db, entity)
      const named = withoutDeletedImages(db, entity.projectId, pageImages.filter(isStoredImageReference), stored)
      const before = new Set([...named, ...stored])
      const saved = await saveProjectEntityImageAssetSet(options, image, [...before])
      const addedImages = saved.filter((entry) => !before.has(entry))
      const store = () => {
        // While the files were written, a recovery or a page's save may have listed more.
        const meanwhile = readImageList(db, entity).filter((entry) => !before.has(entry))
        const list = [...new Set([...saved, ...meanwhile])]
        const variants = image.variantId && variantsWith(readEntityRow(db, entity), image.variantId, addedImages)
        if (!writeEntityColumns(db, entity, { [image.kind.column]: list, ...(variants || {}) })) {
          const heading = `[image-save] ${image.kind.kind} asset saved but SQL row was not found yet:`
          console.warn(heading, { ...entity, images: list.filter(isStoredImageReference) })
        }
        noteAddition(db, entity, addedImages)
        return list
      }
      return { images: await write(db, entity, store), addedImages }
    })
  }

  return {
    runQueued,
    saveImage,
    persistWorkspaceImageEntityOperation: (change: ImageListChange) =>
      changeRow(change, (db) => changeList(db, change)),
    /** Of a scene or a scene family. */
    putPaletteInFront: (entity: ImageOwner, path: string, prompt: string) =>
      changeRow(entity, (db) => {
        const palettes = new Set([path, ...readImageList(db, entity, PALETTE_COLUMN)])
        writeEntityColumns(db, entity, { [PALETTE_COLUMN]: [...palettes] })
        writePalettePrompt(db, entity, prompt)
        if (mainColumnOf(entity) === PALETTE_COLUMN) noteAddition(db, entity, [path])
      }),
    settled: queue.settled,
  }
}
