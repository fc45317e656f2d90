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

/** One picture for each character, scene and prop that the segment names. */
function picturesFor({ title, prompt }: StoryboardVideo, assets: readonly CanvasAssetReference[]): CardReference[] {
  const named = assets.filter((asset) => {
    const name = shownName(asset)
    return asset.kind === 'image' && name && `${title}\n${prompt}`.includes(name)
  })
  return uniqueBy(named, (asset) => `${asset.category}\0${shownName(asset)}`)
    .flatMap((asset) => referenceTo(asset) ?? [])
    .slice(0, MAX_REFERENCES)
}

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
  }: Pick<CanvasStoryboardImport, 'videos' | 'source' | 'episodeAssets'>,
): { content: BoardContent; result: CanvasImportResult } {
  const segments = videos.flatMap((video) => readStoryboardVideo(video) ?? [])
  const isOf = (card: CanvasCard, video: number) =>
    card.segment?.documentId === documentId && card.segment.video === video
  const isReplaceable = ({ id, isUntouched, segment }: CanvasCard) =>
    isUntouched && segment?.documentId === documentId && !outputs[id]?.results.length && !outputs[id]?.run

  const isKept = (card: CanvasCard) =>
    !isReplaceable(card) || segments.some(({ video, prompt }) => isOf(card, video) && card.prompt === prompt)
  const kept = content.cards.filter(isKept)
  const fresh = segments
    .filter(({ video, prompt }) => !kept.some((card) => isOf(card, video) && card.prompt === prompt))
    .map((segment): CanvasCard => {
      const { video, title, prompt, duration } = segment
      const references = picturesFor(segment, episodeAssets)
      const made = { title: `视频 ${video}${title && ` · ${title}`}`, prompt, duration, references }
      return newCard('video', { ...made, segment: { documentId, video }, isUntouched: true })
    })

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
