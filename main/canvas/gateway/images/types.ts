export type ManagedImageExtension = 'png' | 'jpg' | 'webp' | 'gif'

export interface DecodedImage {
  bytes: Buffer
  mimeType: string
  extension: ManagedImageExtension
}

/** A single image that the gateway itself holds. */
export interface ManagedImageOutput extends DecodedImage {
  taskId: string
  createdAt: number
}

/** Images that lie in the cloud until the canvas has fetched and kept each of them. */
export interface ManagedCloudImageDelivery {
  cloudTaskId: string
  projectId: string
  /** The canvas library's name of the project. */
  libraryProjectId: string
  targetId: string
  outputs: { mimeType: string; extension: ManagedImageExtension; sizeBytes?: number }[]
  /** Which outputs the canvas has received whole. */
  downloaded: Set<number>
  createdAt: number
  claimed: boolean
}
