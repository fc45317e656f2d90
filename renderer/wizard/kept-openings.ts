// The drafts of a collaborative opening were paid for, so they are kept until a project is made of them.
import { createKeptList } from '@renderer/store/kept-list'
import { openingFlowTypeOf } from '@shared/opening/flows'
import { readOpeningStageDraft } from '@shared/opening/stage-draft'
import { asRecord, asText, choice, finiteNumber, recordList, type UnknownRecord } from '@shared/values'
import { createWizardForm, type WizardForm } from './form'
import { createOpeningStages, type OpeningStageState, type StageDraft, settleStages } from './opening-stages'

export interface OpeningProgress {
  /** The id that the project will have. */
  id: string
  stages: OpeningStageState[]
  activeStageId: string
}

export interface KeptOpening extends OpeningProgress {
  form: WizardForm
}

function restoreDraft(stored: UnknownRecord): StageDraft {
  const { stageId, title, structuredPatch = {}, ...draft } = readOpeningStageDraft(stored)
  const feedbackHistory = recordList(stored.feedbackHistory).map(({ role, content, createdAt }) => ({
    role: choice(role, ['user', 'assistant'] as const, 'user'),
    content: asText(content),
    createdAt: asText(createdAt),
  }))
  return {
    ...draft,
    structuredPatch,
    number: finiteNumber(stored.number) ?? 1,
    // An earlier studio has only noted that a stage was outdated.
    basis: 'basis' in stored || stored.status === 'stale' ? asText(stored.basis) : undefined,
    isCut: stored.isCut === true,
    feedbackHistory,
  }
}

function restoreStage(blank: OpeningStageState, stored: UnknownRecord = {}): OpeningStageState {
  return {
    ...blank,
    ...restoreDraft(stored),
    isConfirmed: stored.isConfirmed === true || stored.status === 'locked',
    otherDrafts: recordList(stored.otherDrafts).map(restoreDraft),
    feedback: asText(stored.feedback),
  }
}

/** A stage that was being drafted again goes back to its last draft. */
export const keptOpenings = createKeptList('plotvane:unfinished-openings', (stored): KeptOpening => {
  const form = { ...createWizardForm(), ...asRecord(stored.form) }
  const storedStage = (stageId: string) => recordList(stored.stages).find(({ id }) => id === stageId)
  const stages = createOpeningStages(openingFlowTypeOf(form)).map((blank) => restoreStage(blank, storedStage(blank.id)))
  settleStages(stages)
  const activeStageId = asText(stored.activeStageId)
  // An earlier studio had one box for all stages.
  for (const stage of stages) if (stage.id === activeStageId) stage.feedback ||= asText(stored.feedback)
  return { id: asText(stored.id), form, stages, activeStageId }
})
