// A cover is an image source or a background value. A managed path is neither until the image cache has resolved it.
import { trimmedText } from '@shared/values'

const IMAGE_SOURCE = /^(?:data:image\/|blob:|https?:\/\/|file:\/\/)/i
const FALLBACK_BACKGROUND = 'linear-gradient(135deg, #f6d365 0%, #fda085 100%)'

export function isImageCover(cover?: string): boolean {
  return IMAGE_SOURCE.test(trimmedText(cover))
}

export function resolveCoverStyle(cover?: string): Record<string, string> {
  const value = trimmedText(cover)
  if (!isImageCover(value)) return { background: value || FALLBACK_BACKGROUND }
  return {
    backgroundColor: '#111827',
    backgroundImage: `url(${JSON.stringify(value)})`,
    backgroundPosition: 'center',
    backgroundRepeat: 'no-repeat',
    backgroundSize: 'cover',
  }
}
