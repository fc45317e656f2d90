// Who leads an adaptation, and the arcs of that lead: what a model or an older studio wrote, in the form of the record.
import {
  asRecord,
  choice,
  clampedNumber,
  finiteNumber,
  idTextList,
  pickFields,
  recordList,
  scalarText,
  scalarTextList,
  textFields,
  type UnknownRecord,
} from '../values'
import { evidenceRefs } from './draft-values'
import { ADAPTATION_ITEM_STATUSES, type AdaptationLeadCandidate, type AdaptationStage } from './run-types'

const MAX_ANSWERED_EVENTS = 8

/** A count from 1. */
export const ordinal = (value: unknown, fallback = 1): number => Math.max(1, finiteNumber(value) ?? fallback)

/** The episodes of a stage or card. What it does not say is taken from `fallback`. */
export function targetRangeOf(item: UnknownRecord, fallback?: AdaptationStage) {
  const targetEpisodeStart = ordinal(item.targetEpisodeStart, fallback?.targetEpisodeStart)
  const end = ordinal(item.targetEpisodeEnd, fallback?.targetEpisodeEnd ?? targetEpisodeStart)
  return { targetEpisodeStart, targetEpisodeEnd: Math.max(targetEpisodeStart, end) }
}

export function normalizeCandidate(value: unknown, position: number): AdaptationLeadCandidate {
  const candidate = asRecord(value)
  return {
    id: scalarText(candidate.id) || `lead-${position + 1}`,
    name: scalarText(candidate.name),
    role: choice(candidate.role, ['male-lead', 'female-lead', 'dual-lead', 'other', 'custom'], 'other'),
    evidenceRefs: evidenceRefs(candidate.evidenceRefs),
    confidence: clampedNumber(candidate.confidence, 0, 1, 0),
    reason: scalarText(candidate.reason),
  }
}

export function normalizeStageCandidate(value: unknown, position: number): AdaptationStage {
  const stage = asRecord(value)
  const goal = scalarText(stage.goal)
  const turningPoint = scalarText(stage.turningPoint)
  const sourceChapterStart = ordinal(stage.sourceChapterStart)
  return {
    id: scalarText(stage.id) || `stage-${position + 1}`,
    index: finiteNumber(stage.index) ?? position + 1,
    title: scalarText(stage.title) || `故事阶段 ${position + 1}`,
    sourceChapterStart,
    sourceChapterEnd: ordinal(stage.sourceChapterEnd, sourceChapterStart),
    ...targetRangeOf(stage),
    ...textFields(stage, 'startState', 'endState'),
    goal,
    ...textFields(stage, 'obstacle', 'personality', 'emotionalNeed'),
    turningPoint,
    ...textFields(stage, 'stagePayoff', 'transitionHook'),
    protagonistEvents: Array.isArray(stage.protagonistEvents)
      ? scalarTextList(stage.protagonistEvents)
      : [goal || turningPoint].filter(Boolean),
    evidenceRefs: idTextList(stage.evidenceRefs),
    status: choice(stage.status, ADAPTATION_ITEM_STATUSES, 'candidate'),
    userNote: scalarText(stage.userNote),
  }
}

/** As a model has answered it. What the author adds is not counted. */
export function answeredStage(value: unknown, position: number): AdaptationStage {
  const stage = normalizeStageCandidate(value, position)
  return { ...stage, protagonistEvents: stage.protagonistEvents.slice(0, MAX_ANSWERED_EVENTS) }
}

const TOLD_OF_NEIGHBOURS = [
  ...(['title', 'sourceChapterStart', 'sourceChapterEnd'] as const),
  ...(['startState', 'endState', 'goal', 'transitionHook'] as const),
]

/** Where a stage that is told anew comes from and leads to. */
export function neighboursOf(focusStage: unknown, stages: unknown) {
  const all = recordList(stages)
  const at = all.findIndex(({ id }) => id === asRecord(focusStage).id)
  const [previousStage] = pickFields(all.slice(at > 0 ? at - 1 : 0, Math.max(at, 0)), ...TOLD_OF_NEIGHBOURS)
  const [nextStage] = pickFields(at < 0 ? [] : all.slice(at + 1, at + 2), ...TOLD_OF_NEIGHBOURS)
  return { previousStage, nextStage }
}
