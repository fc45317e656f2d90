import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasImportResult, CanvasStoryboardContext, CanvasStoryboardImport } from '@shared/canvas/page-hooks'
import { applyChange } from '@shared/changes/apply-change'
import { sharedEnds } from '@shared/text/wording'
import { groupBy, isSameValue } from '@shared/values'
import type { BoardContent, CanvasCard, ImportedSettings } from './card'
import { isCalledSo } from './new-card'
import { type BoardOutputs, hasMade } from './outputs'
import { withPictures } from './project-pictures'
import {
  findSegments,
  hasNumberOf,
  hasPromptOf,
  hasTextOf,
  type StoryboardSegment,
  segmentsOf,
} from './storyboard-segments'

const textsOf = ({ title, prompt, duration, ratio }: Omit<ImportedSettings, 'references'>) => ({
  ...{ title, prompt, duration, ratio },
})
const settingsOf = (card: ImportedSettings) => ({ ...textsOf(card), references: card.references })

/**
 * The card of a segment that the project sets otherwise now. What the author has set stays, and so does the shape of a
 * clip that was made while nobody had named one: else it would count as outdated.
 */
function follow(earlier: CanvasCard, next: CanvasCard, isMade: boolean, assets: readonly CanvasAssetReference[]) {
  const card = withPictures(earlier, next, assets)
  const [now, own] = [textsOf(card), textsOf(next)]
  const base = earlier.segment?.brought ?? (earlier.isUntouched ? now : own)
  const { value, contested } = applyChange(now, { base: textsOf(base), own }, { late: 'yields' })
  // What is fixed for the whole film stands first. It is told anew where the author has written in the segment only.
  const rest = own.prompt.slice(own.prompt.length - sharedEnds(base.prompt, own.prompt).end).replace(/^.*/, '')
  const [former = '', present = ''] = [base, own].map(({ prompt }) => prompt.slice(0, prompt.length - rest.length))
  const isToldAnew = now.prompt.startsWith(`${former}\n`)
  const prompt = isToldAnew ? present + now.prompt.slice(former.length) : value.prompt
  // Names and numbers of segments are not worth a word.
  const quiet = isToldAnew || hasPromptOf(earlier, next) ? ['title', 'prompt'] : ['title']
  const segment = next.segment && { ...next.segment, newer: card.segment?.newer }
  // The author's own words may go on calling somebody by a former name.
  const references = card.references.map((one) => {
    const isCalled = card.isUntouched || isCalledSo(prompt, one)
    return (!isCalled && earlier.references.find(({ url }) => url === one.url)) || one
  })
  return {
    card: {
      ...{ ...card, ...value, duration: value.duration, prompt, references, segment },
      ...(isMade && !card.ratio && { ratio: '' }),
    },
    isContested: contested.some(({ path: [field] }) => !quiet.includes(field ?? '')),
  }
}

/** The card that takes the place of another one. The text is the storyboard's, and what the author has chosen stays. */
function succeed(earlier: CanvasCard, next: CanvasCard, assets: readonly CanvasAssetReference[]): CanvasCard {
  const { card } = follow(earlier, next, false, assets)
  const { model, mode, params, resolution, duration, ratio, references, frames, segment } = card
  return { ...next, model, mode, params, resolution, duration, ratio, references, frames, segment }
}

/** The author has chosen a model, perhaps: that goes with another text as well. */
export const isUnwritten = ({ segment, prompt, isUntouched }: CanvasCard) =>
  isUntouched || segment?.brought?.prompt === prompt

const numberOf = ({ segment }: CanvasCard) => segment?.video ?? 0

/** The cards of segments follow each other as in the film. The author's own keep their places. */
export function inFilmOrder(kept: readonly CanvasCard[], fresh: readonly CanvasCard[]): CanvasCard[] {
  const end = kept.findLastIndex(({ segment }) => segment) + 1
  const cards = kept.toSpliced(end || kept.length, 0, ...fresh)
  const ordered = cards.filter(({ segment }) => segment).toSorted((a, b) => numberOf(a) - numberOf(b))
  let at = 0
  return cards.map((card) => (card.segment && ordered[at++]) ?? card)
}

/**
 * Gives every video segment its card. One that the author has worked on, or that has made something, goes with its
 * segment wherever that has moved, and stays when the segment is another one now. What the author has not set follows
 * the project, and what he has removed stays away.
 */
export function importStoryboard(
  content: BoardContent,
  outputs: BoardOutputs,
  { source: { documentId }, episodeAssets, ...storyboard }: Omit<CanvasStoryboardImport, 'requestId'>,
): { content: BoardContent; result: CanvasImportResult } {
  const { segments: shown = [] } = storyboard
  const segments = segmentsOf(documentId, storyboard)
  const isUnmade = ({ id }: CanvasCard) => !hasMade(outputs[id])
  const isReplaceable = (card: CanvasCard) => card.isUntouched === true && isUnmade(card)
  const earlier = content.cards.filter(({ segment }) => segment)
  const worked = earlier.filter((card) => !isReplaceable(card))
  const others = earlier.filter(isReplaceable)
  const unwritten = worked.filter((card) => isUnmade(card) && isUnwritten(card))
  const isSame = (card: CanvasCard, next: StoryboardSegment) => hasNumberOf(card, next) && hasTextOf(card, next)
  const { found, open } = findSegments(segments, [
    // By a new name, an earlier clip can tell the same as the one that was made in its place.
    [worked.filter((card) => !isUnmade(card) && !card.segment?.isReplaced), isSame],
    [worked, isSame],
    [worked, hasTextOf],
    [unwritten, hasNumberOf],
    // By its number alone, one would take the place of a removed neighbour once the segments have moved.
    [others, isSame],
    [others, hasTextOf],
    [others, hasNumberOf],
  ])
  const isCleared = found.size === 0
  const unwanted = isCleared ? [] : open.filter((next) => content.removed.some((card) => hasTextOf(card, next)))
  // Whoever has cleared the board wants the storyboard back, with what he has paid for.
  const paid = isCleared ? content.removed.filter((card) => !isUnmade(card)) : []
  const back = findSegments(open, [[paid, hasTextOf]])
  const isBack = ({ id }: CanvasCard) => back.found.has(id)
  const returned = content.removed.filter(isBack).map(({ removedAt: _, ...card }) => card)
  const isLeft = ({ id, segment }: CanvasCard) => !found.has(id) && !segment?.isReplaced
  const lost = content.removed.filter((card) => card.segment && !segments.some((next) => hasTextOf(card, next)))
  /** The card in whose place a segment stands: next to the same one, or else under the same number. */
  function findPredecessor(next: CanvasCard): CanvasCard | undefined {
    const beside = [-1, 1].flatMap((step) => {
      const neighbour = earlier.find(({ id }) => found.get(id)?.segment?.video === numberOf(next) + step)
      return neighbour ? numberOf(neighbour) - step : []
    })
    const gone = [...earlier, ...lost].filter(isLeft)
    return [...beside, numberOf(next)].flatMap((place) => gone.filter((card) => numberOf(card) === place))[0]
  }
  const fresh = back.open
    .filter((segment) => !unwanted.includes(segment))
    .map(({ card }) => succeed(findPredecessor(card) ?? card, card, episodeAssets))
  const contested: (number | undefined)[] = []
  const kept = [...content.cards, ...returned].flatMap((card) => {
    const next = found.get(card.id) ?? back.found.get(card.id)
    if (!next && others.includes(card)) return []
    // It bears the number and often the title of the card that takes its place.
    if (!next) return card.segment ? { ...card, segment: { ...card.segment, isReplaced: true } } : card
    const successor = succeed(card, next, episodeAssets)
    // What failed with other settings says nothing of these, so that is another card.
    if (others.includes(card) && !isSameValue(settingsOf(card), settingsOf(successor)))
      return [outputs[card.id] ? successor : { ...successor, id: card.id }]
    const followed = follow(card, next, !isUnmade(card), episodeAssets)
    if (followed.isContested) contested.push(next.segment?.video)
    return [followed.card]
  })

  const left = worked.filter(isLeft).map(({ segment }) => segment?.video)
  const unclear = [...new Set(shown.flatMap((entry) => entry.unclear))]
  const usualLooks = [...new Set(shown.flatMap((entry) => entry.usualLooks ?? []))]
  const cut = shown.filter(({ isCut }) => isCut)
  const warnings = [
    ...(cut[0]
      ? [
          `视频 ${cut.map(({ video }) => video).join('、')} 的图片太多，只带入了前 ${cut[0].pictures.length} 张，可在卡片里更换`,
        ]
      : []),
    ...(unclear.length ? [`“${unclear.join('”“')}”有同名资产，没有带入图片，请在卡片里选择`] : []),
    ...(usualLooks.length ? [`“${usualLooks.join('”“')}”还没有图片，带入的是平时的形象`] : []),
    ...(left.length ? [`视频 ${left.join('、')} 的分镜已改动或删去，原卡片保留`] : []),
    ...(unwanted.length
      ? [`视频 ${unwanted.map(({ card }) => card.segment?.video).join('、')} 的卡片已被移除，没有再放上画布`]
      : []),
    ...(contested.length ? [`视频 ${contested.join('、')} 保留了画布上改过的设置`] : []),
  ]
  return {
    content: {
      ...content,
      cards: inFilmOrder(kept, fresh),
      removed: content.removed.filter((card) => !isBack(card)),
      episodeAssetIds: episodeAssets.map(({ assetId }) => assetId),
    },
    result: { count: segments.length - unwanted.length, assetCount: episodeAssets.length, warnings },
  }
}

/** The storyboard that a board shows. A card that was put back can be of an earlier one. */
export function storyboardOf({ cards }: BoardContent): string | undefined {
  const shown = cards.flatMap(({ segment }) => (segment && !segment.isReplaced ? segment.documentId : []))
  const byDocument = [...groupBy(shown, (id) => id)].toSorted(([, a], [, b]) => b.length - a.length)
  return byDocument[0]?.[0]
}

/** The card that shows the segment by now, where another text has taken its place in the storyboard. */
export function successorOf(card: CanvasCard | undefined, cards: readonly CanvasCard[]): CanvasCard | undefined {
  const present = cards.find(({ id }) => id === card?.id)
  if (!card?.segment || card.segment.isReplaced || (present && !present.segment?.isReplaced)) return present
  return cards.find(({ segment }) => !segment?.isReplaced && segment?.video === card.segment?.video) ?? present
}

/** An open board follows its storyboard as another import would leave it. The assets of the episode come with those only. */
export function followStoryboard(
  content: BoardContent,
  outputs: BoardOutputs,
  documentId: string,
  { videos = [], ...storyboard }: CanvasStoryboardContext,
  assets: readonly CanvasAssetReference[],
): BoardContent {
  // Another one has been brought in meanwhile.
  if (storyboardOf(content) !== documentId || videos.length === 0) return content
  const source = { projectId: '', chapterId: '', documentId }
  const imported = importStoryboard(content, outputs, { ...storyboard, videos, source, episodeAssets: [...assets] })
  const followed = { ...imported.content, episodeAssetIds: content.episodeAssetIds }
  return isSameValue(followed, content) ? content : followed
}
