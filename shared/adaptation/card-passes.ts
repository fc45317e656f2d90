// Taking the plot cards of a pass into the run, beside those that the author has worked on.
import { asRecord, groupBy } from '../values'
import { analyzeAdaptationCardCoverage } from './card-coverage'
import type { ChapterRange } from './chapter-ranges'
import {
  type CardIds,
  linkProtagonistCardChain,
  normalizeStageCardSet,
  numberStageCards,
  plotCardNaturalKey,
  renameCards,
} from './plot-cards'
import { isRetainedPlotCard } from './run'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from './run-types'
import { resolveStage } from './stage-reference'

export interface CardScan {
  stage: AdaptationStage
  ranges: ChapterRange[]
}

/** `ids` are the new ones of the cards that the run had, for whatever else holds some. */
export interface TakenCards {
  run: AdaptationRun
  ids: CardIds
}

/** The chapters to read for each stage: all of them, or those that no card of the main line tells. */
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

export const selectedCardIdsOf = (cards: readonly AdaptationPlotCard[]): string[] =>
  cards.filter(isRetainedPlotCard).map(({ id }) => id)

/** The author has confirmed, edited or annotated it. */
const isProtected = ({ status, version, userNote }: AdaptationPlotCard) =>
  status !== 'candidate' || version > 1 || userNote.trim() !== ''

/** The run with other cards, and with new ids wherever it names one. */
function withCards(run: AdaptationRun, cards: readonly AdaptationPlotCard[], ids: CardIds): AdaptationRun {
  const plotCards = linkProtagonistCardChain(cards, run.stages).map((card) => ({
    ...card,
    mergeCandidates: renameCards(card.mergeCandidates, ids),
  }))
  return {
    ...run,
    plotCards,
    selectedCardIds: selectedCardIdsOf(plotCards),
    characters: run.characters.map((character) => ({
      ...character,
      keyPlotCardIds: renameCards(character.keyPlotCardIds, ids),
      mergeSuggestions: character.mergeSuggestions.map((suggestion) => ({
        ...suggestion,
        affectedCardIds: renameCards(suggestion.affectedCardIds, ids),
      })),
    })),
    characterMergeLedger: run.characterMergeLedger.map((merge) => ({
      ...merge,
      affectedCardIds: renameCards(merge.affectedCardIds, ids),
    })),
  }
}

/**
 * A pass over a whole stage replaces the cards that nobody has touched. With `gaps` all of them stay,
 * and only new ones that touch a gap are added. A pass that found nothing changes nothing.
 */
export function takeStageCards(
  run: AdaptationRun,
  stage: AdaptationStage,
  answered: readonly unknown[],
  gaps?: readonly ChapterRange[],
): TakenCards {
  const found = normalizeStageCardSet(answered, stage, run.stages)
  if (found.length === 0) return { run, ids: new Map() }
  const last = run.plotCards.filter(({ stageId }) => stageId === stage.id)
  const kept = gaps ? last : last.filter(isProtected)
  const keys = new Set(kept.map(plotCardNaturalKey))
  const touchesGap = ({ sourceChapterStart, sourceChapterEnd }: AdaptationPlotCard) =>
    !gaps || gaps.some(({ start, end }) => sourceChapterStart <= end && sourceChapterEnd >= start)
  // Cards that stay have the same numbers, so until all are numbered the new ones have ids of their own.
  const newIds = new Map(found.map(({ id }) => [id, `new-${id}`]))
  const added = found
    .filter((card) => !keys.has(plotCardNaturalKey(card)) && touchesGap(card))
    .map((card) => ({
      ...card,
      id: `new-${card.id}`,
      mergeCandidates: renameCards(card.mergeCandidates, newIds),
    }))

  const numbered = numberStageCards([...kept, ...added], stage)
  // Those of a stage that is no more would come back in no pass, and still enter the project.
  const isLeftOver = (card: AdaptationPlotCard) =>
    !gaps && !isProtected(card) && !run.stages.some(({ id }) => id === card.stageId)
  const others = run.plotCards.filter((card) => card.stageId !== stage.id)
  const replaced = [...last, ...others.filter(isLeftOver)].map(({ id }) => id)
  const ids = new Map([...replaced, ...newIds.values()].map((id) => [id, numbered.ids.get(id)]))
  return { run: withCards(run, [...others.filter((card) => !isLeftOver(card)), ...numbered.cards], ids), ids }
}

/** What one pass has brought for all stages. */
export function takePlotCards(run: AdaptationRun, answered: readonly unknown[], onlyGaps: boolean): TakenCards {
  const byStage = groupBy(answered, (card) => resolveStage(asRecord(card).stageId, run.stages))
  const untouched: TakenCards = { run, ids: new Map() }
  return cardScansOf(run, onlyGaps).reduce((taken, { stage, ranges }) => {
    const next = takeStageCards(taken.run, stage, byStage.get(stage) ?? [], onlyGaps ? ranges : undefined)
    return { run: next.run, ids: new Map([...taken.ids, ...next.ids]) }
  }, untouched)
}
