import { notBuilt } from './not-built'

export interface UploadedImage {
  image_uri: string
  uri: string
}

export interface UploadedMedium {
  vid: string
  width: number
  height: number
  /** In milliseconds. */
  duration: number
  fps: number
}

/** The source is base64 image data, an address or a path. */
export const uploadFile: (sessionId: string, source: string, localMediaAccessToken?: string) => Promise<UploadedImage> =
  notBuilt

export const uploadMediaFile: (
  sessionId: string,
  source: string,
  type: 'video' | 'audio',
  localMediaAccessToken?: string,
) => Promise<UploadedMedium> = notBuilt
