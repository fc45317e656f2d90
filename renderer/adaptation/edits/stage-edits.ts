// What the author changes in the stages, and what that makes out of date.
import type { AdaptationRun, AdaptationStage, AdaptationToneProfile } from '@shared/adaptation/run-types'
import { trimmedList } from '@shared/values'
import { withStageStates } from '../steps/stage-states'
import { staleCards } from '../steps/stages'

export const withToneVersion = (
  tone: AdaptationToneProfile | null,
  status: AdaptationToneProfile['status'],
): AdaptationToneProfile | null => tone && { ...tone, status, version: tone.version + 1 }

export const updateTone = (run: AdaptationRun, edit: Partial<AdaptationToneProfile>): AdaptationRun => ({
  ...run,
  toneProfile: run.toneProfile && withToneVersion({ ...run.toneProfile, ...edit }, 'edited'),
})

function editStage(run: AdaptationRun, stageId: string, edit: Partial<AdaptationStage>): AdaptationRun {
  if (!run.stages.some(({ id }) => id === stageId)) return run
  return {
    ...run,
    stages: run.stages.map((stage) => (stage.id === stageId ? { ...stage, ...edit, status: 'edited' } : stage)),
    // Under another title it is the same stage.
    plotCards: staleCards(run.plotCards, (card) => card.stageId === stageId, 'title' in edit),
  }
}

export function updateStage(run: AdaptationRun, stageId: string, edit: Partial<AdaptationStage>): AdaptationRun {
  const edited = editStage(run, stageId, edit)
  if (edited === run) return run
  return withStageStates(
    { ...edited, toneProfile: withToneVersion(run.toneProfile, 'stale') },
    { stages: 'stale', 'plot-cards': 'stale', characters: 'stale' },
  )
}

export function updateStageEvents(run: AdaptationRun, stageId: string, text: string): AdaptationRun {
  return editStage(run, stageId, { protagonistEvents: trimmedList(text.split('\n')) })
}
