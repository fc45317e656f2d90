import { CANVAS_MEDIA_PATH, LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { createFileStore } from '../file-store'
import type { SignedAddresses } from '../sync/signed-addresses'

const OWN_ADDRESS = new RegExp(`^${LOCAL_MEDIA_ORIGIN}${CANVAS_MEDIA_PATH}/([\\w-]+)\\?`)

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
  return {
    files,
    addresses,
    addressOf: (name: string, type: string, method: 'GET' | 'PUT' = 'GET') =>
      addresses.sign(method, `${CANVAS_MEDIA_PATH}/${name}`, type),

    /** The bytes behind an address of this cloud, which no model elsewhere could reach. */
    async readAddress(address: string): Promise<Buffer | undefined> {
      const [, name] = OWN_ADDRESS.exec(address) ?? []
      return name === undefined ? undefined : files.read(name)
    },
  }
}
