// Plot cards: from a run and what a model answered, or the author confirmed, to the next run.
import { analyzeAdaptationCardCoverage, countChapters } from '@shared/adaptation/card-coverage'
import { selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { confirmedCard, linkProtagonistCardChain, normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import type { AdaptationPlotCard, AdaptationRun } from '@shared/adaptation/run-types'
import { recordList, type UnknownRecord } from '@shared/values'
import { withEditsSince } from './edits'
import { partialNotice } from './partial'
import { restingStatus, withStageStates } from './stage-states'

/** A pass over the stages has ended. `failures` name the stages that brought nothing. */
export function withEndedCardPass(run: AdaptationRun, isPartial: boolean, failures: readonly string[] = []) {
  const missing = countChapters(analyzeAdaptationCardCoverage(run).gaps)
  const error = [
    failures.length > 0 && `有 ${failures.length} 个阶段未完成，但已返回的卡片全部保留：${failures.join('；')}`,
    isPartial && partialNotice('剧情卡'),
    missing > 0 && `主角卡仍有约 ${missing} 章未覆盖；可能是可删支线，也可能是漏拆，可按需点击“仅补拆缺口”。`,
  ]
  const ended: AdaptationRun = { ...run, error: error.filter(Boolean).join('\n'), status: 'waiting-user' }
  return withStageStates(ended, { 'plot-cards': 'waiting-user' }, failures.join('；'))
}

/** `asked` is the card as it was when the new version was asked for. */
export function takeCard(
  run: AdaptationRun,
  cardId: string,
  result: UnknownRecord,
  asked?: UnknownRecord,
): AdaptationRun {
  const held = run.plotCards.find(({ id }) => id === cardId)
  const [answered] = recordList(result.cards)
  if (!held || !answered) throw new Error('AI 没有返回该剧情卡的可用结果')
  const stage = run.stages.find(({ id }) => id === held.stageId)
  const candidate = normalizePlotCardCandidate(answered, 0, run.stages, stage)
  if (held.storyBeats.length > 0 && candidate.storyBeats.length === 0)
    throw new Error('AI 没有写出这张卡的剧情，原来的卡片保持不变')
  const { id, version, reuseMode, selectedPlacement, userNote } = held
  const card: AdaptationPlotCard = {
    ...withEditsSince(candidate, held, asked),
    ...{ id, version: version + 1, reuseMode, selectedPlacement, userNote },
    status: 'stale',
  }
  const plotCards = run.plotCards.map((each) => (each === held ? card : each))
  return { ...run, plotCards: linkProtagonistCardChain(plotCards, run.stages) }
}

/** The state of a run whose one card was made again in the background. */
export const withEndedCard = (run: AdaptationRun): AdaptationRun =>
  withStageStates({ ...run, status: restingStatus(run) }, { 'plot-cards': 'waiting-user' })

export function withConfirmedCards(
  run: AdaptationRun,
  confirmed: readonly AdaptationPlotCard[],
  startsCharacters: boolean,
): AdaptationRun {
  const plotCards = confirmed.map(confirmedCard)
  const next: AdaptationRun = {
    ...run,
    plotCards,
    selectedCardIds: selectedCardIdsOf(plotCards),
    activeStage: 'ready',
    status: 'completed',
  }
  return withStageStates(next, { 'plot-cards': 'confirmed', characters: startsCharacters ? 'running' : 'stale' })
}
