// Which skills and models the dialog offers, and what the chosen skill can render.
import type { ScriptSplitRun } from '@renderer/storyboard/split-runs'
import type { CloudModelEntry } from '@shared/cloud/types'
import { supportedLines } from '@shared/cloud/supported-lines'
import type { SkillScanEntry } from '@shared/skills/types'
import { STORYBOARD_MODULES, type StoryboardModuleId } from '@shared/storyboard/catalog'
import {
  filterGenreRecipeModulesForSkill,
  minimumSkillVersionForStoryboardModules,
  storyboardModuleAvailable,
} from '@shared/storyboard/module-versions'
import { isStoryboardSkillContentVersionAtLeast } from '@shared/storyboard/skill-version'
import {
  FINE_STORYBOARD_SKILL_ID,
  isAutomaticStoryboardSkillId,
  SCRIPT_SPLIT_TASK,
} from '@shared/storyboard/split-profiles'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { resolveScriptSplitProductionProfile } from '@shared/storyboard/units/compile'

export const SPLIT_MODES = ['automatic-storyboard', 'skill-split', 'review-then-fine', 'full-screenplay'] as const
export type SplitMode = (typeof SPLIT_MODES)[number]
export type ConfigMode = SplitMode | 'director'

const DIRECTOR_TASK = 'short-drama-director-script'
const MANIC_STYLE_MIN_SKILL_VERSION = '1.5.0'

const isUsable = ({ scope, enabled, compatibility }: SkillScanEntry) =>
  scope === 'cloud' && enabled && compatibility !== 'external-only'

const isSplitSkill = ({ id, tasks }: SkillScanEntry) =>
  tasks.includes(SCRIPT_SPLIT_TASK) || resolveScriptSplitProductionProfile({ skillId: id }) !== 'skill-native-manual'

/** The screenplay workflows end in a fine storyboard. */
export function isSkillEligible(skill: SkillScanEntry, mode: ConfigMode): boolean {
  if (!isUsable(skill)) return false
  if (mode === 'director') return skill.tasks.includes(DIRECTOR_TASK)
  if (mode === 'automatic-storyboard') return isAutomaticStoryboardSkillId(skill.id)
  if (mode === 'skill-split') return isSplitSkill(skill) && !isAutomaticStoryboardSkillId(skill.id)
  return skill.id === FINE_STORYBOARD_SKILL_ID
}

export const isModelEligible = ({ writing }: CloudModelEntry) => writing?.supportsStreaming === true

export const eligibleModels = (models: readonly CloudModelEntry[]) => supportedLines(models).filter(isModelEligible)
