// The plot cards of an adaptation: one form for what models and older studios wrote, one set for each stage,
// and the chain of the protagonist's main line.
import { fnv1aHex } from '../text/fingerprint'
import {
  asRecord,
  choice,
  groupBy,
  idTextList,
  scalarText,
  scalarTextList,
  textFields,
  type UnknownRecord,
  uniqueBy,
} from '../values'
import { evidenceRefs, withoutListMarks } from './draft-values'
import { protagonistRelationOf } from './result-compilers'
import { isMainlineProtagonistCard, isSideBranch } from './run'
import { ADAPTATION_CARD_FUNCTIONS, type AdaptationPlotCard, type AdaptationStage } from './run-types'
import { resolveStage } from './stage-reference'
import { ordinal, targetRangeOf } from './stages'

export const MAX_STORY_BEATS = 8

export function normalizeStoryBeats(value: unknown, synopsis: unknown): string[] {
  const beats = scalarTextList(value, MAX_STORY_BEATS)
  if (beats.length > 0) return beats
  return scalarTextList(
    scalarText(synopsis)
      .split(/[\r\n]+/)
      .map(withoutListMarks),
    MAX_STORY_BEATS,
  )
}

function sourceRangeOf(card: UnknownRecord, stage?: AdaptationStage) {
  const sourceChapterStart = ordinal(card.sourceChapterStart, stage?.sourceChapterStart)
  const end = ordinal(card.sourceChapterEnd, stage?.sourceChapterEnd ?? sourceChapterStart)
  return { sourceChapterStart, sourceChapterEnd: Math.max(sourceChapterStart, end) }
}

export function normalizePlotCardCandidate(
  value: unknown,
  position: number,
  stages: readonly AdaptationStage[] = [],
  /** The stage that was asked for. */
  focusStage?: AdaptationStage,
): AdaptationPlotCard {
  const card = asRecord(value)
  const stage = resolveStage(card.stageId, stages, focusStage)
  const range = sourceRangeOf(card, stage)
  const synopsis = scalarText(card.synopsis)
  const conflict = scalarText(card.conflict)
  const result = scalarText(card.result)
  return {
    id: scalarText(card.id) || `${stage?.id ?? 'stage'}-card-${position + 1}`,
    stageId: stage?.id ?? scalarText(card.stageId),
    title: scalarText(card.title) || `第${range.sourceChapterStart}章至第${range.sourceChapterEnd}章`,
    synopsis,
    storyBeats: normalizeStoryBeats(card.storyBeats, synopsis),
    function: choice(card.function, ADAPTATION_CARD_FUNCTIONS, 'transition'),
    ...range,
    sourceRefs: evidenceRefs(card.sourceRefs),
    participatingCharacterIds: idTextList(card.participatingCharacterIds),
    protagonistRelation: protagonistRelationOf(card.protagonistRelation, card.protagonistAction),
    ...textFields(card, 'protagonistGoal', 'protagonistAction'),
    // One that the author has emptied stays empty.
    protagonistObstacle: scalarText(card.protagonistObstacle ?? conflict),
    protagonistChoice: scalarText(card.protagonistChoice),
    protagonistResult: scalarText(card.protagonistResult ?? result),
    ...textFields(card, 'protagonistStateChange', 'nextHook'),
    conflict,
    result,
    emotionalEffect: scalarText(card.emotionalEffect),
    ...targetRangeOf(card, stage),
    dependencies: idTextList(card.dependencies),
    dependentCards: idTextList(card.dependentCards),
    mergeCandidates: idTextList(card.mergeCandidates),
    reuseMode: choice(card.reuseMode, ['keep', 'optional', 'omit', 'merge', 'transform'], 'optional'),
    selectedPlacement: choice(card.selectedPlacement, ['none', 'staging', 'group', 'episode'], 'none'),
    userNote: scalarText(card.userNote),
    version: ordinal(card.version),
    status: choice(card.status, ['candidate', 'confirmed', 'rejected', 'stale'], 'candidate'),
    ...(card.isAsMade === true && { isAsMade: true }),
  }
}

/** One that the studio has set aside, and nobody has chosen, makes way for the next pass. */
export function confirmedCard(card: AdaptationPlotCard): AdaptationPlotCard {
  const isOmitted = card.reuseMode === 'omit'
  if (card.status !== 'candidate') return { ...card, status: isOmitted ? 'rejected' : 'confirmed' }
  return isOmitted ? card : { ...card, status: 'confirmed', isAsMade: true }
}

const plainTitle = ({ title }: AdaptationPlotCard) => title.replace(/[\s\p{P}]/gu, '')

/**
 * The same for the same piece of story in every pass. Titles change with each, so the chapters count, of the main line
 * or of a side branch; but one chapter can hold several pieces, and a text without headings is one chapter.
 */
export function plotCardNaturalKey(card: AdaptationPlotCard): string {
  const { sourceChapterStart, sourceChapterEnd } = card
  const range = `${isSideBranch(card) ? 'side-' : ''}${sourceChapterStart}-${sourceChapterEnd}`
  return sourceChapterStart === sourceChapterEnd ? `${range}-${plainTitle(card)}` : range
}

/** Stage by stage, and within each by chapters. These also tell where a card stands whose stage is no more. */
export function inStoryOrder(cards: readonly AdaptationPlotCard[], stages: readonly AdaptationStage[]) {
  const indexes = new Map(stages.map(({ id, index }) => [id, index]))
  const stageIndexOf = ({ stageId, sourceChapterStart: start }: AdaptationPlotCard) =>
    indexes.get(stageId) ?? stages.findLast((stage) => stage.sourceChapterStart <= start)?.index ?? 0
  return cards.toSorted(
    (a, b) =>
      stageIndexOf(a) - stageIndexOf(b) ||
      a.sourceChapterStart - b.sourceChapterStart ||
      a.sourceChapterEnd - b.sourceChapterEnd,
  )
}

/** Never given to another card, and the same in every window that takes the same answer. */
function lastingId(card: AdaptationPlotCard): string {
  const { stageId, title, synopsis, storyBeats, sourceChapterStart, sourceChapterEnd } = card
  const told = JSON.stringify([title, synopsis, storyBeats, sourceChapterStart, sourceChapterEnd])
  return `${stageId}-card-${fnv1aHex(told)}`
}

/** The fullest stays. One under another title may be a piece of its own, which the author can still choose. */
function withOthersUnused(cards: readonly AdaptationPlotCard[]): AdaptationPlotCard[] {
  const fullestFirst = cards.toSorted((a, b) => b.storyBeats.length - a.storyBeats.length)
  return uniqueBy(fullestFirst, plainTitle).map((card, at) => (at === 0 ? card : { ...card, reuseMode: 'omit' }))
}

/** What all requests for one stage have brought. */
export function normalizeStageCardSet(
  cards: readonly unknown[],
  stage: AdaptationStage,
  stages: readonly AdaptationStage[],
): AdaptationPlotCard[] {
  const answered = cards.map((value, at) => normalizePlotCardCandidate(value, at, stages, stage))
  const found = inStoryOrder([...groupBy(answered, plotCardNaturalKey).values()].flatMap(withOthersUnused), stages)
  // An answer refers to its cards by the ids that it gave them itself.
  const ids = new Map(found.map((card) => [card.id, lastingId(card)]))
  return found.map((card) => ({
    ...card,
    id: lastingId(card),
    mergeCandidates: [...new Set(card.mergeCandidates.map((id) => ids.get(id) ?? id))],
  }))
}

/** Each card of the main line depends on the one before it. Links that a model wrote do not survive. */
export function linkProtagonistCardChain(
  cards: readonly AdaptationPlotCard[],
  stages: readonly AdaptationStage[],
): AdaptationPlotCard[] {
  const mainline = inStoryOrder(cards, stages).filter(isMainlineProtagonistCard)
  const places = new Map(mainline.map((card, at) => [card, at]))
  const idAt = (at: number) => mainline.slice(Math.max(0, at), Math.max(0, at + 1)).map(({ id }) => id)
  return cards.map((card) => {
    const place = places.get(card)
    if (place === undefined) return { ...card, dependencies: [], dependentCards: [] }
    return { ...card, dependencies: idAt(place - 1), dependentCards: idAt(place + 1) }
  })
}
