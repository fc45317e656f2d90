import { isLoopbackUrl } from './service-url'

/** Services take only https addresses of media, which a cloud on this machine does not have. Its own begin like this. */
export const LOCAL_MEDIA_ORIGIN = 'https://media.local-cloud.invalid'

/** Where the file of a signed address really lies. Any other address is its own answer. */
export function reachableMediaUrl(address: string, cloudUrl: string): string {
  const isOurs = address.startsWith(`${LOCAL_MEDIA_ORIGIN}/`) && cloudUrl && isLoopbackUrl(cloudUrl)
  return isOurs ? new URL(cloudUrl).origin + address.slice(LOCAL_MEDIA_ORIGIN.length) : address
}

/** Where a cloud on this machine keeps what the canvas uploads, and the videos that were made for it. */
export const CANVAS_MEDIA_PATH = '/canvas-media'

/** The address by which a page plays a video. A page cannot reach a cloud on this machine, but its own origin can. */
export function playableVideoUrl(address: string): string {
  const isOurs = address.startsWith(`${LOCAL_MEDIA_ORIGIN}${CANVAS_MEDIA_PATH}/`)
  return isOurs ? address.slice(LOCAL_MEDIA_ORIGIN.length) : address
}
