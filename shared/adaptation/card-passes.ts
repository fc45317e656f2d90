// Taking the plot cards of a pass into the run, beside those that the author has worked on.
import { asRecord, groupBy } from '../values'
import { analyzeAdaptationCardCoverage } from './card-coverage'
import { type ChapterRange, missingChapterRanges } from './chapter-ranges'
import { inStoryOrder, linkProtagonistCardChain, normalizeStageCardSet, plotCardNaturalKey } from './plot-cards'
import { isRetainedPlotCard, isSideBranch } from './run'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from './run-types'
import { resolveStage } from './stage-reference'

export interface CardScan {
  stage: AdaptationStage
  ranges: ChapterRange[]
}

/** The chapters to read for each stage: all of them, or those that no card of the main line was made for. */
export function cardScansOf(run: AdaptationRun, onlyGaps: boolean): CardScan[] {
  const coverage = analyzeAdaptationCardCoverage(run).stages
  return run.stages
    .map((stage, at) => ({
      stage,
      ranges: onlyGaps
        ? (coverage[at]?.gaps ?? [])
        : [{ start: stage.sourceChapterStart, end: stage.sourceChapterEnd }],
    }))
    .filter(({ ranges }) => ranges.length > 0)
    .sort((a, b) => a.stage.index - b.stage.index)
}

/** Where each scan is paid for by itself, a border chapter that two stages lack is read for the first. */
export function withoutSharedChapters(scans: readonly CardScan[]): CardScan[] {
  const read: ChapterRange[] = []
  return scans.flatMap((scan) => {
    const ranges = scan.ranges.flatMap(({ start, end }) => missingChapterRanges(start, end, read))
    read.push(...ranges)
    return ranges.length > 0 ? { ...scan, ranges } : []
  })
}

export const selectedCardIdsOf = (cards: readonly AdaptationPlotCard[]): string[] =>
  cards.filter(isRetainedPlotCard).map(({ id }) => id)

/** The author has confirmed, edited or annotated it. */
const isProtected = ({ status, version, userNote }: AdaptationPlotCard) =>
  status !== 'candidate' || version > 1 || userNote.trim() !== ''

/** The run with other cards. What refers to one that is gone lets go of it. */
function withCards(run: AdaptationRun, cards: readonly AdaptationPlotCard[]): AdaptationRun {
  const staying = new Set(cards.map(({ id }) => id))
  const gone = new Set(run.plotCards.map(({ id }) => id).filter((id) => !staying.has(id)))
  const standing = (references: readonly string[]) => references.filter((id) => !gone.has(id))
  const withStanding = <Merge extends { affectedCardIds: string[] }>(merge: Merge): Merge => ({
    ...merge,
    affectedCardIds: standing(merge.affectedCardIds),
  })
  const plotCards = linkProtagonistCardChain(inStoryOrder(cards, run.stages), run.stages).map((card) => ({
    ...card,
    mergeCandidates: standing(card.mergeCandidates),
  }))
  return {
    ...run,
    plotCards,
    selectedCardIds: selectedCardIdsOf(plotCards),
    characters: run.characters.map((character) => ({
      ...character,
      keyPlotCardIds: standing(character.keyPlotCardIds),
      mergeSuggestions: character.mergeSuggestions.map(withStanding),
    })),
    characterMergeLedger: run.characterMergeLedger.map(withStanding),
  }
}

const isSamePiece = (card: AdaptationPlotCard, other: AdaptationPlotCard) =>
  plotCardNaturalKey(card) === plotCardNaturalKey(other)

/** Whether the card mostly tells chapters that the other has told. One chapter can hold several pieces of story. */
function repeats(card: AdaptationPlotCard, other: AdaptationPlotCard): boolean {
  if (isSamePiece(card, other)) return true
  const { sourceChapterStart: start, sourceChapterEnd: end } = card
  if (isSideBranch(card) !== isSideBranch(other) || other.sourceChapterStart === other.sourceChapterEnd) return false
  const shared = Math.min(end, other.sourceChapterEnd) - Math.max(start, other.sourceChapterStart) + 1
  return shared * 2 > end - start + 1
}

/**
 * A pass over a whole stage replaces the cards that nobody has touched. With `gaps` all of them stay,
 * and only new ones that touch a gap are added. What repeats a card that stays is there to be chosen instead of it.
 * A pass that found nothing changes nothing.
 */
export function takeStageCards(
  run: AdaptationRun,
  stage: AdaptationStage,
  answered: readonly unknown[],
  gaps?: readonly ChapterRange[],
): AdaptationRun {
  const found = normalizeStageCardSet(answered, stage, run.stages)
  if (found.length === 0) return run
  const last = run.plotCards.filter(({ stageId }) => stageId === stage.id)
  const kept = gaps ? last : last.filter(isProtected)
  // Those of a stage that is no more would come back in no pass, and still enter the project.
  const isLeftOver = (card: AdaptationPlotCard) =>
    !gaps && !isProtected(card) && !run.stages.some(({ id }) => id === card.stageId)
  const others = run.plotCards.filter((card) => card.stageId !== stage.id && !isLeftOver(card))

  const ids = new Set([...others, ...kept].map(({ id }) => id))
  const touchesGap = ({ sourceChapterStart, sourceChapterEnd }: AdaptationPlotCard) =>
    !gaps || gaps.some(({ start, end }) => sourceChapterStart <= end && sourceChapterEnd >= start)
  // After a new analysis of the stages, a confirmed card of another may tell more of this one than their border.
  const reachesIn = ({ status, sourceChapterStart: start, sourceChapterEnd: end }: AdaptationPlotCard) =>
    status === 'confirmed' && start < stage.sourceChapterEnd && end > stage.sourceChapterStart
  const staying = gaps ? kept : [...kept, ...others.filter(reachesIn)]
  const isTold = (card: AdaptationPlotCard) => staying.some((other) => (gaps ? isSamePiece : repeats)(card, other))
  const added = found
    .filter((card) => !ids.has(card.id) && touchesGap(card))
    .map((card): AdaptationPlotCard => (isTold(card) ? { ...card, reuseMode: 'omit' } : card))
  return withCards(run, [...others, ...kept, ...added])
}

/** What one pass has brought for all stages. */
export function takePlotCards(run: AdaptationRun, answered: readonly unknown[], onlyGaps: boolean): AdaptationRun {
  const byStage = groupBy(answered, (card) => resolveStage(asRecord(card).stageId, run.stages))
  return cardScansOf(run, onlyGaps).reduce(
    (taken, { stage, ranges }) => takeStageCards(taken, stage, byStage.get(stage) ?? [], onlyGaps ? ranges : undefined),
    run,
  )
}
