import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasImportResult, CanvasStoryboardImport } from '@shared/canvas/page-hooks'
import { readStoryboardVideo, type StoryboardVideo } from '@shared/canvas/storyboard-videos'
import { uniqueBy } from '@shared/values'
import type { BoardContent, CanvasCard, CardReference } from './card'
import { newCard, referenceTo } from './new-card'
import type { BoardOutputs } from './outputs'

const MAX_REFERENCES = 9

/** What the storyboard calls the one that an asset shows. "角色外观 · 林舟 · 少年" shows 林舟. */
function shownName({ label, characterAppearances }: CanvasAssetReference): string {
  return characterAppearances?.[0]?.characterName || (label.split(' · ')[1] ?? label).trim()
}

/** One picture for each character, scene and prop that the segment names: the chosen one, else the first. */
function picturesFor(
  { video, title, prompt }: StoryboardVideo,
  assets: readonly CanvasAssetReference[],
  chosenImages: NonNullable<CanvasStoryboardImport['chosenImages']>,
): CardReference[] {
  const chosen = chosenImages.filter((choice) => choice.video === video).map(({ assetId }) => assetId)
  const named = assets.filter((asset) => {
    const name = shownName(asset)
    return asset.kind === 'image' && name && `${title}\n${prompt}`.includes(name)
  })
  const chosenFirst = [true, false].flatMap((isChosen) =>
    named.filter(({ assetId }) => chosen.includes(assetId) === isChosen),
  )
  return uniqueBy(chosenFirst, (asset) => `${asset.category}\0${shownName(asset)}`)
    .flatMap((asset) => referenceTo(asset) ?? [])
    .slice(0, MAX_REFERENCES)
}

const settingsOf = ({ ratio, duration, references }: CanvasCard) =>
  JSON.stringify([ratio, duration, references.map(({ url }) => url)])

/**
 * Gives every video segment its card. Cards of an earlier import make room, unless the author has worked on them or
 * they have made something; a segment that has not changed keeps its card.
 */
export function importStoryboard(
  content: BoardContent,
  outputs: BoardOutputs,
  {
    videos,
    source: { documentId },
    episodeAssets,
    ratio: commonRatio,
    people = [],
    chosenImages = [],
  }: Omit<CanvasStoryboardImport, 'requestId'>,
): { content: BoardContent; result: CanvasImportResult } {
  const segments = videos.flatMap((video) => readStoryboardVideo(video) ?? [])
  const isOf = (card: CanvasCard, video: number) =>
    card.segment?.documentId === documentId && card.segment.video === video
  const isReplaceable = ({ id, isUntouched, segment }: CanvasCard) =>
    isUntouched && segment?.documentId === documentId && !outputs[id]?.results.length && !outputs[id]?.run

  const made = segments.map((segment): CanvasCard => {
    const { video, title, prompt, look, duration, ratio = commonRatio } = segment
    const references = picturesFor(segment, episodeAssets, chosenImages)
    const named = people.filter((name) => `${title}\n${prompt}`.includes(name))
    const content = {
      title: `视频 ${video}${title && ` · ${title}`}`,
      prompt: look && prompt ? `${look}\n\n${prompt}` : prompt,
      duration,
      ratio: ratio ?? '',
      references,
    }
    const asked = { documentId, video, duration, ratio, people: named }
    return newCard('video', { ...content, segment: asked, isUntouched: true })
  })
  const isSameSegment = (card: CanvasCard, { prompt, segment }: CanvasCard) =>
    isOf(card, segment!.video) && card.prompt === prompt
  const isCurrent = (card: CanvasCard, next: CanvasCard) =>
    isSameSegment(card, next) && settingsOf(card) === settingsOf(next)
  const isKept = (card: CanvasCard) => !isReplaceable(card) || made.some((next) => isCurrent(card, next))
  const kept = content.cards.filter(isKept)
  // Earlier imports brought the segment alone.
  const isKnown = (card: CanvasCard, next: CanvasCard) =>
    isOf(card, next.segment!.video) && card.prompt !== '' && next.prompt.endsWith(card.prompt)
  const fresh = made.filter((next) => !kept.some((card) => isSameSegment(card, next) || isKnown(card, next)))

  // In the place of the card that makes room; what is new stands at the end.
  const cards = content.cards.flatMap((card) => {
    if (isKept(card)) return [card]
    const successor = fresh.findIndex(({ segment }) => segment?.video === card.segment?.video)
    return successor < 0 ? [] : fresh.splice(successor, 1)
  })
  const worked = segments.filter(({ video }) => kept.some((card) => isOf(card, video) && !card.isUntouched))
  const warnings = worked.length
    ? [`视频 ${worked.map(({ video }) => video).join('、')} 已有改动过的卡片，原卡片保留`]
    : []
  return {
    content: { ...content, cards: [...cards, ...fresh], episodeAssetIds: episodeAssets.map(({ assetId }) => assetId) },
    result: { count: segments.length, assetCount: episodeAssets.length, warnings },
  }
}
