// Which skills and models the dialog offers.
import type { WorkflowMode } from '@renderer/storyboard/workflow/stages'
import { supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelEntry } from '@shared/cloud/types'
import type { SkillScanEntry } from '@shared/skills/types'
import {
  FINE_STORYBOARD_SKILL_ID,
  isAutomaticStoryboardSkillId,
  SCRIPT_SPLIT_TASK,
} from '@shared/storyboard/split-profiles'
import { resolveScriptSplitProductionProfile } from '@shared/storyboard/units/compile'

export type SplitMode = 'automatic-storyboard' | 'skill-split' | WorkflowMode
export type ConfigMode = SplitMode | 'director'

/** It reviews one episode, and may write it, before it splits it. */
export const isScreenplayWorkflow = (mode: ConfigMode): mode is WorkflowMode =>
  mode === 'review-then-fine' || mode === 'full-screenplay'

const DIRECTOR_TASK = 'short-drama-director-script'

const isUsable = ({ scope, enabled, compatibility }: SkillScanEntry) =>
  scope === 'cloud' && enabled && compatibility !== 'external-only'

const isSplitSkill = ({ id, tasks }: SkillScanEntry) =>
  tasks.includes(SCRIPT_SPLIT_TASK) || resolveScriptSplitProductionProfile({ skillId: id }) !== 'skill-native-manual'

export function isSkillEligible(skill: SkillScanEntry, mode: ConfigMode): boolean {
  if (!isUsable(skill)) return false
  if (mode === 'director') return skill.tasks.includes(DIRECTOR_TASK)
  if (mode === 'automatic-storyboard') return isAutomaticStoryboardSkillId(skill.id)
  if (mode === 'skill-split') return isSplitSkill(skill) && !isAutomaticStoryboardSkillId(skill.id)
  return skill.id === FINE_STORYBOARD_SKILL_ID
}

export const eligibleModels = (models: readonly CloudModelEntry[]) =>
  supportedLines(models).filter(({ writing }) => writing?.supportsStreaming === true)
