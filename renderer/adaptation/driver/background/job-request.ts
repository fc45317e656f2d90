// What a background job is told of the run that it works for.
import { analyzeAdaptationCardCoverage } from '@shared/adaptation/card-coverage'
import { isRetainedPlotCard } from '@shared/adaptation/run'
import type { AdaptationPlotCard, AdaptationRun } from '@shared/adaptation/run-types'
import type { LongTextStartInput } from '@shared/long-text-decomposition/commands'
import { pickFields } from '@shared/values'
import { chapterPositions } from './chapter-positions'

type BackgroundTask = NonNullable<AdaptationRun['longTextTask']>

const TASK_LABELS: Record<BackgroundTask, string> = {
  stages: '阶段弧光',
  cards: '剧情卡',
  characters: '人物关系',
  tone: '作品基调',
}

export const jobTitle = (task: BackgroundTask, sourceTitle: string) => `${TASK_LABELS[task]} · ${sourceTitle}`

export interface BackgroundStep {
  task: BackgroundTask
  /** The one stage or card that is wanted. */
  targetId?: string
  onlyGaps?: boolean
  /** It follows from another step, and the author has not asked for it. */
  isAutomatic?: boolean
}

/** All that the analysis of the cast reads of a card. The configuration travels with every report of the job. */
export const castFields = (cards: readonly AdaptationPlotCard[]) =>
  pickFields(
    cards,
    ...(['id', 'stageId', 'title', 'synopsis', 'participatingCharacterIds'] as const),
    ...(['sourceChapterStart', 'sourceChapterEnd'] as const),
  )

export function jobRequestOf(run: AdaptationRun, projectId: string, step: BackgroundStep): LongTextStartInput {
  const { task, targetId, onlyGaps } = step
  const { referenceWorkId, sourceTitle, targetEpisodeCount, leadSelection, toneProfile, bookUnderstanding } = run
  const { sourceChapters, sourceContentHash } = run
  const { withPositions, positionsOf } = chapterPositions(sourceChapters)
  const stages = run.stages.map(withPositions)
  return {
    projectId,
    referenceWorkId,
    title: jobTitle(task, sourceTitle),
    goals: ['adaptation'],
    configuration: {
      sourceKind: 'reference',
      referenceWorkId,
      sourceTitle,
      adaptationTask: task === 'tone' ? 'stages' : task,
      expectedSourceHash: run.longTextSourceHash,
      legacySource: sourceChapters.length > 0 ? { hash: sourceContentHash, chapters: sourceChapters } : undefined,
      targetEpisodeCount,
      leadSelection,
      stages,
      cards:
        task === 'characters' ? castFields(run.plotCards.filter(isRetainedPlotCard)).map(withPositions) : undefined,
      toneProfile,
      bookUnderstanding,
      focusStage: task === 'stages' ? stages.find(({ id }) => id === targetId) : undefined,
      focusCard: task === 'cards' ? run.plotCards.filter(({ id }) => id === targetId).map(withPositions)[0] : undefined,
      coverageGaps: onlyGaps ? analyzeAdaptationCardCoverage(run).gaps.map(positionsOf) : undefined,
    },
  }
}
