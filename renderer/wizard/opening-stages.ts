// The stages of a collaborative opening, and how drafting, confirming and reopening change them.
import { OPENING_FLOWS, type OpeningFlowType } from '@shared/opening/flows'
import { DEFAULT_CONFIRMATION_QUESTION, type OpeningStageDraft } from '@shared/opening/stage-draft'
import { nowIso } from '@shared/values'
import { reviseSettled } from './revise-settled'

export const PLAN_STAGE = 'drama-plan'
export const CAST_STAGE = 'drama-characters'
export const EPISODE_OUTLINE_STAGE = 'drama-outline'
const STAGES_BEFORE_EPISODES = ['drama-start', PLAN_STAGE, CAST_STAGE]

/** A stale stage was drafted or confirmed before an earlier one changed. It keeps its draft, but doesn't count. */
type OpeningStageStatus = 'drafting' | 'reviewing' | 'locked' | 'stale'

interface OpeningFeedback {
  role: 'user' | 'assistant'
  content: string
  createdAt: string
}

/** One draft of a stage. */
export interface StageDraft extends Required<Omit<OpeningStageDraft, 'stageId' | 'title'>> {
  /** Counted from 1. */
  number: number
  /** The earlier drafts that counted when this one was made or confirmed. One of an earlier studio doesn't say. */
  basis?: string
  /** The answer broke off. */
  isCut: boolean
  /** What was said on the way to it. */
  feedbackHistory: OpeningFeedback[]
}

/** With the draft on show. */
export interface OpeningStageState extends StageDraft {
  id: string
  title: string
  desc: string
  status: OpeningStageStatus
  isConfirmed: boolean
  /** Each was paid for, so one that gave way to another can be put back. */
  otherDrafts: StageDraft[]
  /** Typed, and not sent yet. */
  feedback: string
}

type Stages = readonly OpeningStageState[]

export const isLocked = (stage?: OpeningStageState): boolean => stage?.status === 'locked'

export function createOpeningStages(flowType: OpeningFlowType): OpeningStageState[] {
  return OPENING_FLOWS[flowType].stages.map(({ id, title, desc }) => ({
    id,
    title,
    desc,
    status: 'drafting',
    isConfirmed: false,
    otherDrafts: [],
    feedback: '',
    feedbackHistory: [],
    number: 1,
    isCut: false,
    draftMarkdown: '',
    structuredPatch: {},
    confirmationQuestion: '',
    revisionFocus: [],
    nextRequiredActions: [],
  }))
}

/** What was asked for after its question stands in no draft, or in the next one. */
function draftOf(stage: OpeningStageState): StageDraft {
  const { id, title, desc, status, isConfirmed, otherDrafts, feedback, ...draft } = stage
  const answered = draft.feedbackHistory.findLastIndex(({ role }) => role === 'assistant') + 1
  return { ...draft, feedbackHistory: draft.feedbackHistory.slice(0, answered) }
}

/** What a model is told of it. */
export function serializeOpeningStage(stage: OpeningStageState) {
  const { isCut, number, basis, ...content } = draftOf(stage)
  const { id, title, desc } = stage
  return { id, title, desc, ...content }
}

export function noteFeedback(stage: OpeningStageState, role: OpeningFeedback['role'], content: string): void {
  const last = stage.feedbackHistory.at(-1)
  // After a stop or a failure it is sent again.
  const isRepeated = last?.role === role && last.content === content
  if (content && !isRepeated) stage.feedbackHistory.push({ role, content, createdAt: nowIso() })
}

/** A new line below the headings may note of somebody that he is deleted, or called otherwise now. */
function withoutNewNotes(draft: string, former: string): string {
  const textOf = (line: string) => line.replace(/^[\s\d.、]+/, '')
  const held = new Set(former.split('\n').map(textOf))
  return draft
    .split('\n')
    .filter((line) => line.startsWith('#') || held.has(textOf(line)))
    .join('\n')
}

interface StageAnswer {
  /** It was asked to change the draft that was there. */
  isRevision: boolean
  isCut: boolean
  /** Of what it was told. */
  basis: string
}

export function applyStageResult(
  stage: OpeningStageState,
  { stageId, title, ...answer }: OpeningStageDraft,
  { isRevision, ...made }: StageAnswer,
): void {
  const former = draftOf(stage)
  const draftMarkdown = answer.draftMarkdown || former.draftMarkdown
  const patch = answer.structuredPatch ?? former.structuredPatch
  const told = stage.id === CAST_STAGE ? withoutNewNotes(draftMarkdown, former.draftMarkdown) : draftMarkdown
  if (former.draftMarkdown) stage.otherDrafts.push(former)
  Object.assign(stage, answer, made, {
    number: stage.otherDrafts.length + 1,
    isConfirmed: false,
    draftMarkdown,
    structuredPatch: isRevision ? reviseSettled(former.structuredPatch, patch, told) : patch,
    confirmationQuestion: answer.confirmationQuestion || DEFAULT_CONFIRMATION_QUESTION,
  })
  noteFeedback(stage, 'assistant', answer.confirmationQuestion)
}

/** Puts another of its drafts on show. */
export function showDraft(stage: OpeningStageState, number: number): void {
  const wanted = stage.otherDrafts.find((draft) => draft.number === number)
  if (!wanted) return
  stage.otherDrafts = [...stage.otherDrafts.filter((draft) => draft !== wanted), draftOf(stage)]
  Object.assign(stage, wanted, { isConfirmed: false })
}

/** The drafts that count before a stage. */
export const basisOf = (stages: Stages, stage: OpeningStageState): string =>
  stages
    .slice(0, stages.indexOf(stage))
    .filter(isLocked)
    .map(({ id, number }) => `${id}:${number}`)
    .join(' ')

/** Says of each stage whether it counts. What rests on a draft that was only looked at, or has been put back, does so again. */
export function settleStages(stages: Stages): void {
  for (const stage of stages) {
    const basis = basisOf(stages, stage)
    if (!stage.draftMarkdown) stage.status = 'drafting'
    else if ((stage.basis ??= basis) !== basis) stage.status = 'stale'
    else stage.status = stage.isConfirmed ? 'locked' : 'reviewing'
  }
}

/** A short drama may be created before it has episode outlines. */
export function allowsManualEpisodeOutlineImport(stages: Stages): boolean {
  return STAGES_BEFORE_EPISODES.every((id) => isLocked(stages.find((stage) => stage.id === id)))
}

export function canFinalizeOpening(stages: Stages): boolean {
  return stages.every(isLocked) || allowsManualEpisodeOutlineImport(stages)
}

export function openingHint(stages: Stages): string {
  const outline = stages.find(({ id }) => id === EPISODE_OUTLINE_STAGE)
  if (isLocked(outline) && !stages.every(isLocked))
    return '分集结构已确认，最终创建会把已确认的集纲写入大纲和分集草稿。'
  if (outline?.draftMarkdown && !isLocked(outline)) {
    return '分集结构已有草案但尚未确认；直接创建会跳过集纲，确认本阶段后才会写入项目。'
  }
  return allowsManualEpisodeOutlineImport(stages)
    ? '已确认短剧定位、策略和角色阻力系统，可先创建项目；分集集纲可稍后在大纲模块导入。'
    : '协同阶段只保存草案，最终确认后才创建正式项目。'
}
