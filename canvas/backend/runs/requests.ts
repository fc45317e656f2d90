/*
 * Builds the generation requests for pictures, videos and sound from a card and its choices;
 * nothing is sent here. Picture and video cards first pass through `asSent`, and prompt and media
 * are then read from that one result. `promptOf` numbers the pictures for the text, and
 * `sourcesOf` lists their addresses. `jimengRequest` reuses `videoRequest` for videos and changes
 * only how addresses are written and one part of the path.
 */
import { type CanvasAssetReference, MANAGED_ASSET_SCHEME } from '@shared/canvas/asset-reference'
import { meaningOfMarks } from '@shared/images/annotations'
import type { CanvasCard } from '../../board/card'
import type { CardChoices } from '../../board/choices'
import type { CardKind } from '../../board/kinds'
import { presentReferences } from '../../board/new-card'
import { asSent } from '../../board/sent-references'
import { voicesOf } from '../../board/voices'

/**
 * The part after the last slash is taken whole as an encoded id, so `/api/vq/assets/a%2Fb` becomes
 * the scheme followed by `a/b`. A malformed percent sign makes the decoding throw.
 */
const ASSETS = '/api/vq/assets/'

/** The gateway knows assets by their ids, and reads the canvas's own media by their addresses. */
const gatewaySource = (url: string) =>
  url.startsWith(ASSETS) ? MANAGED_ASSET_SCHEME + decodeURIComponent(url.slice(ASSETS.length)) : url

/**
 * Keeps the order of the references and any repeats. `videoRequest` relies on the order, because
 * it picks the first and last frame by position.
 */
const sourcesOf = ({ references }: CanvasCard, kind: CardKind, sourceOf = gatewaySource) =>
  references.filter((reference) => reference.kind === kind).map(({ url }) => sourceOf(url))

/**
 * The pictures travel without names: the prompt says whom or what each shows, unless the author has done so, and which
 * marks are not to be drawn.
 */
function promptOf(card: CanvasCard, assets: readonly CanvasAssetReference[]): string {
  const { prompt } = card
  const pictures = presentReferences(card, assets).filter(({ kind }) => kind === 'image')
  // The number is the place among the pictures alone, from 1. A picture with nothing to tell
  // yields an empty list and so no line, but the next one still keeps its own number.
  const names = pictures.flatMap(({ label }, at) => {
    const number = at + 1
    // The lookahead keeps `图片12` from counting as a mention of picture 1.
    const isNamed = new RegExp(`(?:@图|图片)${number}(?!\\d)`).test(prompt)
    const told = [isNamed ? '' : label, meaningOfMarks(label)].filter(Boolean).join('。')
    return told ? `${isNamed ? '' : '@'}图片${number}：${told}` : []
  })
  return [prompt, names.join('\n')].filter(Boolean).join('\n\n')
}

export function imageRequest(
  given: CanvasCard,
  choices: CardChoices,
  clientTaskId: string,
  projectId: string,
  assets: readonly CanvasAssetReference[],
) {
  const { modelValue: model, mode, ratio, resolution, params } = choices
  const card = asSent(given, choices, assets)
  // `params` comes first so that the named fields win over equal keys in it. An empty mode, ratio
  // or resolution is not written, and a value from `params` then stands.
  return {
    ...params,
    clientTaskId,
    projectId,
    model,
    prompt: promptOf(card, assets),
    ...(mode && { imageMode: mode }),
    ...(ratio && { aspectRatio: ratio }),
    ...(resolution && { resolution }),
    images: sourcesOf(card, 'image'),
  }
}

const TASK_TYPES: Record<string, string> = {
  'text-to-video': 'text2video',
  'first-frame': 'image2video',
  'i2v-first-last-frame': 'frames2video',
  multimodal: 'multimodal2video',
}

/** The path names the kind of task. What is none of the four works on a finished video. */
export function videoRequest(
  given: CanvasCard,
  choices: CardChoices,
  requestId: string,
  assets: readonly CanvasAssetReference[],
  sourceOf = gatewaySource,
) {
  const { modelValue: model, mode, ratio, resolution, duration, params } = choices
  const taskType = TASK_TYPES[mode] ?? 'video-tools'
  const card = asSent(given, choices, assets)
  const images = sourcesOf(card, 'image', sourceOf)
  const videos = sourcesOf(card, 'video', sourceOf)
  // The picture and the voice of a character get the same rewriting as the other media; the
  // remaining fields pass through as they are.
  const bindings = voicesOf(card, choices, assets).map(({ imageUrl, audioUrl, ...character }) => ({
    ...character,
    imageUrl: sourceOf(imageUrl),
    audioUrl: sourceOf(audioUrl),
  }))
  // Both sides are rewritten before they meet in the set, so a voice that is also a reference of
  // the card travels once.
  const audios = new Set([...sourcesOf(card, 'audio', sourceOf), ...bindings.map(({ audioUrl }) => audioUrl)])
  // `image2video` takes the first picture only, `frames2video` the first two by position, and
  // other tasks the whole list. Only `multimodal` has the lines about its pictures added to the
  // prompt.
  const body = {
    ...params,
    requestId,
    model,
    mode,
    prompt: taskType === TASK_TYPES.multimodal ? promptOf(card, assets) : card.prompt,
    ...(duration && { duration }),
    ...(ratio && { ratio }),
    ...(resolution && { resolution }),
    ...(taskType === 'image2video' && { image: images[0] }),
    ...(taskType === 'frames2video' && { first: images[0], last: images[1] }),
    ...(taskType !== 'image2video' && taskType !== 'frames2video' && { images }),
    videos,
    audios: [...audios],
    assetRefs: card.references.map(({ kind, url, label }) => ({ type: kind, url: sourceOf(url), label })),
    characterVoiceBindings: bindings,
  }
  return { path: `/api/v2/dreamina/${taskType}`, body }
}

/** The author's own account reads all media where the canvas serves them, the project's assets too. */
export function jimengRequest(
  given: CanvasCard,
  choices: CardChoices,
  requestId: string,
  assets: readonly CanvasAssetReference[],
) {
  const asServed = (url: string) => url
  if (given.kind === 'video') {
    const { path, body } = videoRequest(given, choices, requestId, assets, asServed)
    // Only the service's part changes: `/api/v2/dreamina/image2video` becomes
    // `/api/v2/jimeng-local/image2video`.
    return { path: path.replace('dreamina', 'jimeng-local'), body }
  }
  const { modelValue: model, ratio, resolution } = choices
  const card = asSent(given, choices, assets)
  const images = sourcesOf(card, 'image', asServed)
  // The pictures that are really sent decide the path, not the mode: one is enough for
  // `image2image`.
  return {
    path: `/api/v2/jimeng-local/${images.length ? 'image2image' : 'text2image'}`,
    body: { requestId, model, prompt: promptOf(card, assets), ratio, resolution, images },
  }
}

const AUDIO_SETTINGS = ['format', 'sample_rate', 'speech_rate', 'loudness_rate', 'pitch_rate']

/** `references` hold the media themselves, because this route fetches nothing from the canvas. */
export function audioRequest(card: CanvasCard, choices: CardChoices, references: readonly Record<string, string>[]) {
  const { modelValue: model, mode, params } = choices
  // Other keys of `params` do not reach `audio_config`; `speaker` travels beside it, and only when
  // it is set.
  const settings = Object.entries(params).filter(([key]) => AUDIO_SETTINGS.includes(key))
  return {
    model,
    mode,
    text_prompt: card.prompt,
    ...(params.speaker && { speaker: params.speaker }),
    references,
    audio_config: Object.fromEntries(settings),
  }
}
