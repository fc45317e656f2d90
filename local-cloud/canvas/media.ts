import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { createFileStore } from '../file-store'
import type { SignedAddresses } from '../sync/signed-addresses'

export const CANVAS_MEDIA_PATH = '/canvas-media'

export interface CanvasUpload {
  id: string
  accountId: string
  type: string
  createdAt: string
}

export type CanvasMedia = ReturnType<typeof createCanvasMedia>

/** What the canvas uploads, and the videos that are made for it. */
export function createCanvasMedia(addresses: SignedAddresses, dataDir?: string) {
  const files = createFileStore(dataDir, 'canvas-media')
  const pathOf = (name: string) => `${CANVAS_MEDIA_PATH}/${name}`

  return {
    files,
    addresses,
    addressOf: (name: string, type: string, method: 'GET' | 'PUT' = 'GET') =>
      addresses.sign(method, pathOf(name), type),

    /** The bytes behind an address of this cloud, which no model elsewhere could reach. */
    async readAddress(address: string): Promise<Buffer | undefined> {
      const start = LOCAL_MEDIA_ORIGIN + pathOf('')
      return address.startsWith(start) ? files.read(new URL(address).pathname.slice(pathOf('').length)) : undefined
    },
  }
}
