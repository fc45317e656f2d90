// How much of each stage the plot cards of the main line tell, and which chapters no card has been made for.
import { groupBy } from '../values'
import { type ChapterRange, missingChapterRanges } from './chapter-ranges'
import { isRetainedPlotCard, isSideBranch } from './run'
import type { AdaptationPlotCard, AdaptationRun, AdaptationStage } from './run-types'

interface Coverage {
  mainlineCardCount: number
  coveredChapterCount: number
  totalChapterCount: number
  gaps: ChapterRange[]
}

interface AdaptationStageCoverage extends Coverage {
  stageId: string
  stageTitle: string
  chapterStart: number
  chapterEnd: number
}

export interface AdaptationCardCoverage extends Coverage {
  /** 0 to 100. */
  percent: number
  stages: AdaptationStageCoverage[]
}

export const countChapters = (ranges: readonly ChapterRange[]): number =>
  ranges.reduce((sum, { start, end }) => sum + end - start + 1, 0)

const sourceRange = ({ sourceChapterStart, sourceChapterEnd }: AdaptationPlotCard | AdaptationStage) => ({
  start: sourceChapterStart,
  end: sourceChapterEnd,
})

/** A chapter that two stages share is told when the card of either tells it. */
function coverageOf(
  stage: AdaptationStage,
  own: readonly AdaptationPlotCard[],
  cards: readonly AdaptationPlotCard[],
): AdaptationStageCoverage {
  const chapterStart = Math.max(1, Math.floor(stage.sourceChapterStart))
  const chapterEnd = Math.max(chapterStart, Math.floor(stage.sourceChapterEnd))
  const missingIn = (told: readonly AdaptationPlotCard[]) =>
    missingChapterRanges(chapterStart, chapterEnd, told.map(sourceRange))
  const used = cards.filter(isRetainedPlotCard)
  const totalChapterCount = chapterEnd - chapterStart + 1
  return {
    stageId: stage.id,
    stageTitle: stage.title,
    chapterStart,
    chapterEnd,
    mainlineCardCount: own.filter(isRetainedPlotCard).length,
    coveredChapterCount: totalChapterCount - countChapters(missingIn(used)),
    totalChapterCount,
    // What the author does not use need not be bought again.
    gaps: missingIn(cards),
  }
}

export function analyzeAdaptationCardCoverage({
  plotCards,
  stages: given,
  sourceChapterCount,
}: Pick<AdaptationRun, 'plotCards' | 'stages' | 'sourceChapterCount'>): AdaptationCardCoverage {
  const mainline = plotCards.filter((card) => !isSideBranch(card))
  const byStage = groupBy(mainline, ({ stageId }) => stageId)
  const stages = given.map((stage) => coverageOf(stage, byStage.get(stage.id) ?? [], mainline))
  const coveredChapterCount = stages.reduce((sum, stage) => sum + stage.coveredChapterCount, 0)
  const totalChapterCount =
    stages.reduce((sum, stage) => sum + stage.totalChapterCount, 0) || Math.max(0, sourceChapterCount)
  return {
    mainlineCardCount: mainline.filter(isRetainedPlotCard).length,
    coveredChapterCount,
    totalChapterCount,
    percent: totalChapterCount > 0 ? Math.round((coveredChapterCount / totalChapterCount) * 100) : 0,
    gaps: stages.flatMap(({ gaps }) => gaps),
    stages,
  }
}
