// The drafts of a collaborative opening were paid for, so they are kept until a project is made of them.
import { createKeptList } from '@renderer/store/kept-list'
import { openingFlowTypeOf } from '@shared/opening/flows'
import { readOpeningStageDraft } from '@shared/opening/stage-draft'
import { asRecord, asText, choice, recordList, type UnknownRecord } from '@shared/values'
import { createWizardForm, type WizardForm } from './form'
import { awaitAuthor, createOpeningStages, type OpeningStageState } from './opening-stages'

export interface OpeningProgress {
  /** The id that the project will have. */
  id: string
  stages: OpeningStageState[]
  activeStageId: string
  feedback: string
}

export interface KeptOpening extends OpeningProgress {
  form: WizardForm
}

/** A stage that was being drafted again goes back to its last draft. */
function restoreStage(blank: OpeningStageState, stored: UnknownRecord = {}): OpeningStageState {
  const { stageId, title, structuredPatch = {}, ...draft } = readOpeningStageDraft(stored)
  const feedbackHistory = recordList(stored.feedbackHistory).map(({ role, content, createdAt }) => ({
    role: choice(role, ['user', 'assistant'] as const, 'user'),
    content: asText(content),
    createdAt: asText(createdAt),
  }))
  const stage = { ...blank, ...draft, structuredPatch, isCut: stored.isCut === true, feedbackHistory }
  if (stored.status === 'locked' || stored.status === 'stale') stage.status = stored.status
  else awaitAuthor(stage)
  return stage
}

export const keptOpenings = createKeptList('plotvane:unfinished-openings', (stored): KeptOpening => {
  const form = { ...createWizardForm(), ...asRecord(stored.form) }
  const storedStage = (stageId: string) => recordList(stored.stages).find(({ id }) => id === stageId)
  return {
    id: asText(stored.id),
    form,
    stages: createOpeningStages(openingFlowTypeOf(form)).map((blank) => restoreStage(blank, storedStage(blank.id))),
    activeStageId: asText(stored.activeStageId),
    feedback: asText(stored.feedback),
  }
})
