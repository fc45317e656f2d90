/*
 * Picks one model from the cloud's list for writing, images, video or speech. The general rule
 * takes the flagged default, then a recommended tag, then the first entry; fixed fallbacks cover
 * an empty list, except for speech. For images, a scored model family goes before that rule. No
 * state is kept, and list order settles ties.
 */
import { CLOUD_IMAGE_MODEL, CLOUD_VIDEO_MODEL, LEGACY_FIXED_CLOUD_MODEL } from '../settings/cloud-lines'
import { asList } from '../values'
import type { CloudModelEntry } from './types'

export const DUSKMERE_FALLBACK_WRITING_MODEL = LEGACY_FIXED_CLOUD_MODEL
export const DUSKMERE_FALLBACK_IMAGE_MODEL = CLOUD_IMAGE_MODEL
export const DUSKMERE_FALLBACK_VIDEO_MODEL = CLOUD_VIDEO_MODEL

type LineKind = 'writing' | 'image' | 'video' | 'audio'

/** The entries that carry metadata of this kind, or all when none does. */
export function routedEntries(entries: CloudModelEntry[], kind: LineKind): CloudModelEntry[] {
  const routed = entries.filter((entry) => entry[kind])
  return routed.length ? routed : entries
}

function preferredEntry(entries: CloudModelEntry[], kind: LineKind): CloudModelEntry | undefined {
  return (
    entries.find((entry) => entry[kind]?.isDefault) ??
    entries.find((entry) => asList(entry[kind]?.tags).includes('recommended')) ??
    entries[0]
  )
}

function preferredKey(entries: CloudModelEntry[], kind: LineKind): string | undefined {
  return preferredEntry(routedEntries(entries, kind), kind)?.value
}

export function selectPreferredDuskmereWritingModel(entries: CloudModelEntry[]): string {
  return preferredKey(entries, 'writing') || DUSKMERE_FALLBACK_WRITING_MODEL
}

export function selectPreferredDuskmereVideoModel(entries: CloudModelEntry[]): string {
  return preferredKey(entries, 'video') || DUSKMERE_FALLBACK_VIDEO_MODEL
}

/** Zero outside the favoured family; within it the variant counts more than the line. */
function imageScore({ value, label, provider, providerName, image }: CloudModelEntry): number {
  const identity = [value, label, provider, providerName].join(' ').toLowerCase()
  // The underscore alternative is needed because \b finds no boundary between 5 and _. With 2.51
  // neither alternative matches, so it scores zero.
  if (!image || !/gpt[-_. ]image[-_. ]2\.5(?:\b|_)/.test(identity)) return 0
  const line = /line-m|orvanta/.test(identity) ? 1 : 0
  // Variant points need the hyphenated spelling: gpt_image_2.5_sunburst gets 10 and loses to gpt
  // image 2.5 orvanta with 11.
  if (identity.includes('gpt-image-2.5-sunburst')) return 30 + line
  return (identity.includes('gpt-image-2.5-flare') ? 20 : 10) + line
}

function favouredImageModel(entries: readonly CloudModelEntry[]): string | undefined {
  // A zero score is falsy and drops out. Sorting works on the filter's new array, so the caller's
  // list keeps its order.
  const [best] = entries.filter(imageScore).sort((a, b) => imageScore(b) - imageScore(a))
  return best?.value
}

export function selectPreferredDuskmereImageModel(entries: CloudModelEntry[]): string {
  return favouredImageModel(entries) || preferredKey(entries, 'image') || DUSKMERE_FALLBACK_IMAGE_MODEL
}

/** On the canvas, the default that the cloud names comes second. */
export function preferredCanvasImageModelValue(entries: readonly CloudModelEntry[], configured: string): string {
  const isOffered = entries.some(({ value }) => value === configured)
  // A configured model that is not offered gives way to the first entry; an empty list gives ''.
  return favouredImageModel(entries) || (isOffered ? configured : (entries[0]?.value ?? ''))
}

export const VOLCENGINE_DEFAULT_MODEL_KEY = 'volcengine-speech::seed-audio-1.0'

export function selectPreferredDuskmereVolcengineAudioModel(entries: CloudModelEntry[]): CloudModelEntry | undefined {
  const lines = entries.filter(({ value, provider, providerName }) =>
    /volcengine|doubao|火山|豆包/i.test([value, provider, providerName].join(' ')),
  )
  // Other makers are already filtered out, so their default flags cannot win; with no line left
  // the result is undefined.
  return lines.find(({ value }) => value === VOLCENGINE_DEFAULT_MODEL_KEY) ?? preferredEntry(lines, 'audio')
}
