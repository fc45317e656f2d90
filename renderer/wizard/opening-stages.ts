// The stages of a collaborative opening, and how drafting, confirming and reopening change them.
import { OPENING_FLOWS, type OpeningFlowType } from '@shared/opening/flows'
import { DEFAULT_CONFIRMATION_QUESTION, type OpeningStageDraft } from '@shared/opening/stage-draft'
import { nowIso } from '@shared/values'
import { reviseSettled } from './revise-settled'

export const PLAN_STAGE = 'drama-plan'
export const CAST_STAGE = 'drama-characters'
export const EPISODE_OUTLINE_STAGE = 'drama-outline'
const STAGES_BEFORE_EPISODES = ['drama-start', PLAN_STAGE, CAST_STAGE]

/** A stale stage was locked before an earlier one changed. It keeps its draft, but no longer counts. */
export type OpeningStageStatus = 'drafting' | 'reviewing' | 'locked' | 'stale'

export interface OpeningFeedback {
  role: 'user' | 'assistant'
  content: string
  createdAt: string
}

export interface OpeningStageState extends Required<Omit<OpeningStageDraft, 'stageId'>> {
  id: string
  desc: string
  status: OpeningStageStatus
  /** The last answer broke off. */
  isCut: boolean
  feedbackHistory: OpeningFeedback[]
}

type Stages = readonly OpeningStageState[]

export const isLocked = (stage?: OpeningStageState): boolean => stage?.status === 'locked'

export function createOpeningStages(flowType: OpeningFlowType): OpeningStageState[] {
  return OPENING_FLOWS[flowType].stages.map(({ id, title, desc }) => ({
    id,
    title,
    desc,
    status: 'drafting',
    isCut: false,
    draftMarkdown: '',
    structuredPatch: {},
    confirmationQuestion: '',
    revisionFocus: [],
    nextRequiredActions: [],
    feedbackHistory: [],
  }))
}

export function serializeOpeningStage({ status, isCut, ...content }: OpeningStageState) {
  return content
}

export function noteFeedback(stage: OpeningStageState, role: OpeningFeedback['role'], content: string): void {
  const last = stage.feedbackHistory.at(-1)
  // After a stop or a failure it is sent again.
  const isRepeated = last?.role === role && last.content === content
  if (content && !isRepeated) stage.feedbackHistory.push({ role, content, createdAt: nowIso() })
}

interface StageAnswer {
  /** It was asked to change the draft that was there. */
  isRevision: boolean
  isCut: boolean
}

export function applyStageResult(
  stage: OpeningStageState,
  draft: OpeningStageDraft,
  { isRevision, isCut }: StageAnswer,
): void {
  const patch = draft.structuredPatch ?? stage.structuredPatch
  stage.draftMarkdown = draft.draftMarkdown || stage.draftMarkdown
  stage.structuredPatch = isRevision ? reviseSettled(stage.structuredPatch, patch, stage.draftMarkdown) : patch
  stage.isCut = isCut
  stage.confirmationQuestion = draft.confirmationQuestion || DEFAULT_CONFIRMATION_QUESTION
  stage.revisionFocus = draft.revisionFocus
  stage.nextRequiredActions = draft.nextRequiredActions
  noteFeedback(stage, 'assistant', draft.confirmationQuestion)
}

export function awaitAuthor(stage: OpeningStageState): void {
  stage.status = stage.draftMarkdown ? 'reviewing' : 'drafting'
}

export function markLaterStagesStale(stages: Stages, stage: OpeningStageState): void {
  for (const later of stages.slice(stages.indexOf(stage) + 1).filter(isLocked)) later.status = 'stale'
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
