// The lead, the stages and the tone: each step from a run and what a model answered to the next run.
import type {
  AdaptationLeadSelection,
  AdaptationPlotCard,
  AdaptationRun,
  AdaptationStage,
} from '@shared/adaptation/run-types'
import { answeredStage } from '@shared/adaptation/stages'
import { answeredToneProfile, normalizeBookUnderstanding } from '@shared/adaptation/tone'
import { recordList, type UnknownRecord } from '@shared/values'
import { withEditsSince } from './edits'
import { isPartialAiResult, partialNotice } from './partial'
import { restingStatus, withStageStates } from './stage-states'

const RANGES = ['sourceChapterStart', 'sourceChapterEnd', 'targetEpisodeStart', 'targetEpisodeEnd'] as const

/** What they rest on has changed. A card that nobody has touched is a candidate again, or the next pass would keep it. */
export const staleCards = (
  cards: readonly AdaptationPlotCard[],
  isConcerned: (card: AdaptationPlotCard) => boolean,
  areKept = false,
): AdaptationPlotCard[] =>
  cards.map((card) => {
    if (card.status === 'candidate' || !isConcerned(card)) return card
    return { ...card, status: card.isAsMade && !areKept ? 'candidate' : 'stale' }
  })

/** The stages have changed, and so what was said of the whole. Cached plot cards are known by these versions. */
function withStaleTone(run: AdaptationRun): AdaptationRun {
  const { toneProfile: tone, bookUnderstanding: book } = run
  return {
    ...run,
    toneProfile: tone && { ...tone, status: 'stale', version: tone.version + 1 },
    bookUnderstanding: book && { ...book, status: 'stale', version: book.version + 1 },
  }
}

export function isOtherLead(run: AdaptationRun, { name, role }: AdaptationLeadSelection): boolean {
  return run.leadSelection?.name !== name || run.leadSelection.role !== role
}

export function withLead(run: AdaptationRun, selection: AdaptationLeadSelection): AdaptationRun {
  const { stages, plotCards, characters } = run
  const isStale = isOtherLead(run, selection) && stages.length + plotCards.length + characters.length > 0
  const led: AdaptationRun = { ...run, leadSelection: selection, activeStage: 'stages' }
  const states = { lead: 'confirmed', stages: 'running' } as const
  if (!isStale) return withStageStates(led, states)
  const staled: AdaptationRun = {
    ...led,
    stages: stages.map((stage) => ({ ...stage, status: 'stale' })),
    plotCards: staleCards(plotCards, () => true),
  }
  return withStageStates(staled, { ...states, 'plot-cards': 'stale', characters: 'stale' })
}

/** With `keepsEdited`, stages that the author has edited stay as they are. */
export function takeStages(run: AdaptationRun, result: UnknownRecord, keepsEdited = false): AdaptationRun {
  const answered = recordList(result.stages).map(answeredStage)
  if (answered.length === 0) throw new Error('AI 没有返回可用的阶段，原有阶段已保留')
  const edited = keepsEdited ? run.stages.filter(({ status }) => status === 'edited') : []
  const editedIds = new Set(edited.map(({ id }) => id))
  const stages = [...answered.filter(({ id }) => !editedIds.has(id)), ...edited].sort((a, b) => a.index - b.index)
  const error = isPartialAiResult(result) ? partialNotice('阶段弧光') : ''
  const taken: AdaptationRun = {
    ...run,
    stages,
    toneProfile: answeredToneProfile(result.toneProfile) ?? run.toneProfile,
    bookUnderstanding: normalizeBookUnderstanding(result.bookUnderstanding) ?? run.bookUnderstanding,
    error,
    status: 'waiting-user',
  }
  return withStageStates(taken, { stages: 'waiting-user' })
}

/** `asked` is the stage as it was when the new version was asked for. */
export function takeStage(
  run: AdaptationRun,
  stageId: string,
  result: UnknownRecord,
  asked?: UnknownRecord,
): AdaptationRun {
  const held = run.stages.find(({ id }) => id === stageId)
  const [answered] = recordList(result.stages)
  if (!held || !answered) throw new Error('AI 没有返回该阶段的可用结果')
  const candidate = answeredStage(answered, held.index - 1)
  const stage: AdaptationStage = {
    ...withEditsSince(candidate, held, asked),
    id: stageId,
    // Checkpoints and the order of the cards rest on it.
    index: held.index,
    status: 'edited',
  }
  const taken: AdaptationRun = {
    ...withStaleTone(run),
    stages: run.stages.map((each) => (each === held ? stage : each)),
    plotCards: staleCards(run.plotCards, (card) => card.stageId === stageId),
    status: restingStatus(run),
  }
  return withStageStates(taken, { stages: 'waiting-user', 'plot-cards': 'stale', characters: 'stale' })
}

/** The tone alone, from a stage map or from a task of its own. */
export function takeTone(run: AdaptationRun, result: UnknownRecord): AdaptationRun {
  const toneProfile = answeredToneProfile(result.profile ?? result.toneProfile)
  if (!toneProfile) throw new Error('AI 未返回可用的全书基调')
  return {
    ...run,
    toneProfile: { ...toneProfile, status: 'candidate' },
    bookUnderstanding: normalizeBookUnderstanding(result.bookUnderstanding) ?? run.bookUnderstanding,
    error: isPartialAiResult(result) ? partialNotice('全书基调') : '',
  }
}

export function withConfirmedStages(run: AdaptationRun, confirmed: readonly AdaptationStage[]): AdaptationRun {
  const before = new Map(run.stages.map((stage) => [stage.id, stage]))
  const changed = new Set(
    confirmed
      .filter((stage) => RANGES.some((range) => before.get(stage.id)?.[range] !== stage[range]))
      .map(({ id }) => id),
  )
  const next: AdaptationRun = {
    ...(changed.size > 0 ? withStaleTone(run) : run),
    stages: confirmed.map((stage) => ({ ...stage, status: stage.status === 'edited' ? 'edited' : 'confirmed' })),
    plotCards: changed.size > 0 ? staleCards(run.plotCards, ({ stageId }) => changed.has(stageId)) : run.plotCards,
    activeStage: 'plot-cards',
  }
  return withStageStates(next, { stages: 'confirmed', 'plot-cards': 'running' })
}
