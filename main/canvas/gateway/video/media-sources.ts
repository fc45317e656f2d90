import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import { isOneOf, recordList, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'

export interface ManagedMediaSources {
  images: string[]
  videos: string[]
  audios: string[]
}

export interface ManagedAssetRef {
  url: string
  type: MediaKind
  label?: string
}

/** The first field that is there at all, even an empty one. A single text is a list of one. */
function sourcesIn(body: UnknownRecord, ...fields: string[]): string[] {
  const value = fields.map((field) => body[field]).find((entry) => entry !== undefined && entry !== null)
  return trimmedList(typeof value === 'string' ? [value] : value)
}

/** The frames of a video come before its other images. */
export function managedSeedanceMediaSources(body: UnknownRecord, taskType: string): ManagedMediaSources {
  const images = sourcesIn(body, 'images', 'reference_images', 'reference_image', 'referenceImages')
  const withFrames: Record<string, readonly unknown[]> = {
    image2video: images.includes(trimmedText(body.image)) ? images : [...images, body.image],
    frames2video: [...new Set(trimmedList([body.first, body.last, ...images]))],
  }
  return {
    images: trimmedList(withFrames[taskType] ?? images),
    videos: sourcesIn(body, 'videos', 'referenceVideos', 'reference_videos'),
    audios: sourcesIn(body, 'audios', 'referenceAudios', 'reference_audios'),
  }
}

/** What the canvas calls the references that are assets of the project. */
export function normalizeManagedSeedanceAssetRefs(value: unknown): ManagedAssetRef[] {
  return recordList(value).flatMap(({ url, imageUrl, audioUrl, type, kind, label, name }) => {
    const [source] = trimmedList([url, imageUrl, audioUrl])
    const [mediaKind] = trimmedList([type, kind]).map((text) => text.toLowerCase())
    const [calledBy] = trimmedList([label, name])
    if (!source || !isOneOf(mediaKind, ['image', 'video', 'audio'] as const)) return []
    return [{ url: source, type: mediaKind, ...(calledBy && { label: calledBy }) }]
  })
}
