import { randomUUID } from 'node:crypto'
import { nowIso } from '@shared/values'
import type { StateStore } from '../state'
import type { CanvasMedia, CanvasUpload } from './media'

/** Whoever needs an upload for longer has made something of it by then. */
const KEPT_MS = 24 * 3_600_000

export type CanvasUploads = ReturnType<typeof createCanvasUploads>

/** Media that the studio sends so that a model can fetch them. */
export function createCanvasUploads(store: StateStore, { files, ...media }: CanvasMedia) {
  const uploads = (store.state.canvasUploads ??= [])

  async function remove(upload: CanvasUpload): Promise<void> {
    uploads.splice(uploads.indexOf(upload), 1)
    await files.remove(upload.id)
  }

  return {
    /** Nothing for another account's. */
    find: (accountId: string, id: unknown): CanvasUpload | undefined =>
      uploads.find((upload) => upload.id === id && upload.accountId === accountId),

    /** Without bytes it waits for them, under the address that they are to be put to. */
    async add(accountId: string, type: string, bytes?: Buffer): Promise<CanvasUpload> {
      const oldest = new Date(Date.now() - KEPT_MS).toISOString()
      for (const upload of uploads.filter(({ createdAt }) => createdAt < oldest)) await remove(upload)
      const upload = { id: randomUUID(), accountId, type, createdAt: nowIso() }
      if (bytes) await files.write(upload.id, bytes)
      uploads.push(upload)
      await store.save()
      return upload
    },
    remove,
    hasArrived: async ({ id }: CanvasUpload) => (await files.open(id)) !== undefined,
    addressOf: ({ id, type }: CanvasUpload, method: 'GET' | 'PUT' = 'GET') => media.addressOf(id, type, method),
  }
}
