import type { CanvasImportResult, CanvasStoryboardImport } from '@shared/canvas/page-hooks'
import { readStoryboardVideo } from '@shared/canvas/storyboard-videos'
import { applyChange } from '@shared/changes/apply-change'
import { isSameValue } from '@shared/values'
import type { BoardContent, CanvasCard, ImportedSettings } from './card'
import { newCard, referenceTo } from './new-card'
import type { BoardOutputs } from './outputs'

const settingsOf = ({ title, prompt, duration, ratio, references }: ImportedSettings): ImportedSettings => ({
  ...{ title, prompt, duration, ratio, references },
})

/**
 * What the storyboard said when it brought the card. Earlier imports did not note it. A segment names its neighbours by
 * their numbers, which change when another one is parted.
 */
const textOf = ({ segment, prompt }: CanvasCard) =>
  (segment?.brought?.prompt ?? prompt).replace(/(视频(?:编号)?)[ \t]*\d+(?![\d.]*[ \t]*秒)/g, '$1')

const hasTextOf = (card: CanvasCard, next: CanvasCard) => textOf(card) === textOf(next)
const hasNumberOf = (card: CanvasCard, next: CanvasCard) => card.segment?.video === next.segment?.video
/** What is fixed for the whole film stands before the segment. Earlier imports brought the segment alone. */
const isPartOf = (card: CanvasCard, next: CanvasCard) => textOf(card) !== '' && textOf(next).endsWith(textOf(card))

type Pairing = [cards: readonly CanvasCard[], isOf: (card: CanvasCard, next: CanvasCard) => boolean]

/** Answers the segments that have a card already, by the card's id. Earlier pairings come first. */
function findSegments(made: readonly CanvasCard[], pairings: readonly Pairing[]) {
  const found = new Map<string, CanvasCard>()
  const open = new Set(made)
  for (const [cards, isOf] of pairings) {
    for (const card of cards) {
      const next = found.has(card.id) ? undefined : [...open].find((candidate) => isOf(card, candidate))
      if (next) found.set(card.id, next)
      if (next) open.delete(next)
    }
  }
  return { found, fresh: [...open] }
}

/** By their addresses the references can be merged one by one. */
const mergeable = (settings: ImportedSettings) => ({
  ...settings,
  references: settings.references.map((reference) => ({ ...reference, id: reference.url })),
})

/** The card of a segment that the project sets otherwise now. What the author has set stays. */
function follow(card: CanvasCard, next: CanvasCard) {
  const [now, own] = [settingsOf(card), settingsOf(next)]
  const base = card.segment?.brought ?? (card.isUntouched ? now : own)
  const change = { base: mergeable(base), own: mergeable(own) }
  const { value, contested } = applyChange(mergeable(now), change, { late: 'yields' })
  const references = value.references.map(({ id, ...reference }) => reference)
  // Names and numbers of segments are not worth a word.
  const quiet = hasTextOf(card, next) ? ['title', 'prompt'] : ['title']
  return {
    card: { ...card, ...settingsOf({ ...value, references }), segment: next.segment },
    isContested: contested.some(({ path: [field] }) => !quiet.includes(field ?? '')),
  }
}

/** It bears the number and often the title of the card that takes its place. */
const asReplaced = (card: CanvasCard): CanvasCard =>
  card.segment ? { ...card, segment: { ...card.segment, isReplaced: true } } : card

/** The cards of segments follow each other as in the film. The author's own keep their places. */
export function inFilmOrder(kept: readonly CanvasCard[], fresh: readonly CanvasCard[]): CanvasCard[] {
  const end = kept.findLastIndex(({ segment }) => segment) + 1
  const cards = kept.toSpliced(end || kept.length, 0, ...fresh)
  const numberOf = ({ segment }: CanvasCard) => segment?.video ?? 0
  const ordered = cards.filter(({ segment }) => segment).toSorted((a, b) => numberOf(a) - numberOf(b))
  let at = 0
  return cards.map((card) => (card.segment && ordered[at++]) ?? card)
}

/**
 * Gives every video segment its card. One that the author has worked on, or that has made something, goes with its
 * segment wherever that has moved, and stays when the segment is another one now. What the author has not set follows
 * the project.
 */
export function importStoryboard(
  content: BoardContent,
  outputs: BoardOutputs,
  {
    videos,
    source: { documentId },
    episodeAssets,
    ratio: commonRatio,
    duration: commonDuration,
    segments: shown = [],
  }: Omit<CanvasStoryboardImport, 'requestId'>,
): { content: BoardContent; result: CanvasImportResult } {
  const segments = videos.flatMap((video) => readStoryboardVideo(video) ?? [])
  const made = segments.map((segment): CanvasCard => {
    const { video, title, look, duration = commonDuration, ratio = commonRatio } = segment
    const prompt = look && segment.prompt ? `${look}\n\n${segment.prompt}` : segment.prompt
    const { pictures = [], people } = shown.find((entry) => entry.video === video) ?? {}
    const settings = {
      title: `视频 ${video}${title && ` · ${title}`}`,
      prompt,
      duration,
      ratio: ratio ?? '',
      references: pictures.flatMap((asset) => referenceTo(asset) ?? []),
    }
    const asked = { documentId, video, brought: settings, duration, ratio, people }
    return newCard('video', { ...settings, segment: asked, isUntouched: true })
  })

  const isUnmade = ({ id }: CanvasCard) => !outputs[id]?.results.length && !outputs[id]?.run
  const isReplaceable = (card: CanvasCard) => card.isUntouched === true && isUnmade(card)
  const earlier = content.cards.filter(({ segment }) => segment)
  const worked = earlier.filter((card) => !isReplaceable(card))
  const others = earlier.filter(isReplaceable)
  // The author has chosen a model, perhaps, but written nothing: that goes with another text as well.
  const unwritten = worked.filter((card) => isUnmade(card) && card.segment?.brought?.prompt === card.prompt)
  const { found, fresh } = findSegments(made, [
    [worked, (card, next) => hasNumberOf(card, next) && (hasTextOf(card, next) || isPartOf(card, next))],
    [worked, hasTextOf],
    [unwritten, hasNumberOf],
    [others, hasNumberOf],
  ])
  const contested: (number | undefined)[] = []
  const kept = content.cards.flatMap((card) => {
    const next = found.get(card.id)
    if (!next) return others.includes(card) ? [] : [asReplaced(card)]
    // What failed with other settings says nothing of these, so that is another card.
    if (others.includes(card) && !isSameValue(settingsOf(card), settingsOf(next))) return [next]
    const followed = follow(card, next)
    if (followed.isContested) contested.push(next.segment?.video)
    return [followed.card]
  })

  const isLeft = ({ id, segment }: CanvasCard) => !found.has(id) && !segment?.isReplaced
  const left = worked.filter(isLeft).map(({ segment }) => segment?.video)
  const unclear = [...new Set(shown.flatMap((entry) => entry.unclear))]
  const cut = shown.filter(({ isCut }) => isCut)
  const warnings = [
    ...(cut[0]
      ? [
          `视频 ${cut.map(({ video }) => video).join('、')} 的图片太多，只带入了前 ${cut[0].pictures.length} 张，可在卡片里更换`,
        ]
      : []),
    ...(unclear.length ? [`“${unclear.join('”“')}”有同名资产，没有带入图片，请在卡片里选择`] : []),
    ...(left.length ? [`视频 ${left.join('、')} 的分镜已改动或删去，原卡片保留`] : []),
    ...(contested.length ? [`视频 ${contested.join('、')} 保留了画布上改过的设置`] : []),
  ]
  return {
    content: {
      ...content,
      cards: inFilmOrder(kept, fresh),
      episodeAssetIds: episodeAssets.map(({ assetId }) => assetId),
    },
    result: { count: segments.length, assetCount: episodeAssets.length, warnings },
  }
}
