import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import type { CanvasCharacterVoiceBinding } from '@shared/canvas/media-references'
import { normalizeCanvasMediaRef } from '@shared/canvas/media-references'
import type { ManagedMediaSources } from './media-sources'

export interface UploadPlanEntry {
  /** What to upload. */
  source: string
  /** The same, in the form that can be compared. */
  normalizedSource: string
  kind: MediaKind
  /** Its place among the request's media of this kind, from 1. */
  kindIndex: number
}

interface UploadPlanBinding {
  characterId?: string
  characterName: string
  /** Places among the entries, from 0. */
  imageIndex: number
  audioIndex?: number
}

export interface ManagedSeedanceUploadPlan {
  entries: UploadPlanEntry[]
  bindings: UploadPlanBinding[]
}

interface PlanInput {
  managed: ManagedMediaSources
  /** Where the running canvas serves its media; empty when it is not known. */
  origin: string
  normalizedImages: readonly string[]
  normalizedAudios: readonly string[]
  characterVoiceBindings: readonly CanvasCharacterVoiceBinding[]
}

/** The order in which the references go to the cloud: each picture, its voices, the videos, and the other sounds. */
export function buildManagedSeedanceUploadPlan({
  managed,
  origin,
  normalizedImages,
  normalizedAudios,
  characterVoiceBindings,
}: PlanInput): ManagedSeedanceUploadPlan {
  const entryOf = (kind: MediaKind) => (source: string, index: number) => {
    const normalizedSource = normalizeCanvasMediaRef(source, origin) || source
    const uploaded = /^https?:/i.test(normalizedSource) ? normalizedSource : source
    return { source: uploaded, normalizedSource, kind, kindIndex: index + 1 }
  }
  const audios = managed.audios.map(entryOf('audio'))
  const voicesOf = (image: string | undefined) =>
    characterVoiceBindings.flatMap(({ imageUrl, audioUrl }) => {
      const voice = imageUrl === image && audioUrl ? audios[normalizedAudios.indexOf(audioUrl)] : undefined
      return voice ? [voice] : []
    })
  const images = managed.images.map(entryOf('image'))
  const entries = [
    ...new Set([
      ...images.flatMap((image, index) => [image, ...voicesOf(normalizedImages[index])]),
      ...managed.videos.map(entryOf('video')),
      ...audios,
    ]),
  ]

  const placeOf = (kind: MediaKind, url: string) =>
    entries.findIndex((entry) => entry.kind === kind && entry.normalizedSource === url)
  const bindings = characterVoiceBindings.flatMap(({ characterId, characterName, imageUrl, audioUrl }) => {
    const imageIndex = placeOf('image', imageUrl)
    const audioIndex = audioUrl ? placeOf('audio', audioUrl) : undefined
    if (imageIndex < 0 || (audioIndex ?? 0) < 0) return []
    const character = { ...(characterId && { characterId }), characterName }
    return [{ ...character, imageIndex, ...(audioIndex !== undefined && { audioIndex }) }]
  })
  return { entries, bindings }
}
