// The last checks before a run starts: the account and the running splits may have changed while the dialog was open.
import type { SkillScanEntry } from '@shared/skills/types'
import { assertStoryboardRuntimeCompatible } from '@shared/storyboard/catalog'
import { assertSkillSupportsActingLongTake, WUXI_INTEGRATION_VERSION } from '@shared/storyboard/skill-version'
import type { StoryboardOptions } from '@shared/storyboard/types'
import type { StoryboardSetup } from './setup'
import { type ConfigMode, eligibleModels, isSkillEligible } from './skills'
import { fetchSkillsAndModels } from './use-engine'

export interface SplitConfigConfirmPayload {
  mode: ConfigMode
  skill: SkillScanEntry
  modelKey: string
  chapterIds: string[]
  concurrency: number
  targetMode: 'current' | 'batch'
  /** Of a batch. */
  skipsMade: boolean
  userPrompt: string
  /** Only of an automatic storyboard. */
  storyboardOptions?: StoryboardOptions
  storyboardAutoSoftCheckEnabled?: boolean
}

interface EngineChoice {
  mode: ConfigMode
  skillId: string
  modelKey: string
  /** Of an automatic storyboard. */
  setup?: StoryboardSetup
}

/** Answers the skill as the account has it now. Throws a message for the user. */
export async function checkEngine(projectId: string, choice: EngineChoice): Promise<SkillScanEntry> {
  const { mode, skillId, modelKey, setup } = choice
  const { scan, lines } = await fetchSkillsAndModels(projectId)
  const skill = scan.success ? scan.skills.find(({ id }) => id === skillId) : undefined
  if (!scan.success || !skill || !isSkillEligible(skill, mode))
    throw new Error('所选 Skill 已不可用，请重新同步后再试。')
  if (setup?.wuxiEnabled && skill.wuxiIntegrationVersion !== WUXI_INTEGRATION_VERSION) {
    throw new Error('当前自动分镜技能尚不支持完整武戏增强，请上传新版技能并同步后重试。')
  }
  if (setup) assertStoryboardRuntimeCompatible(scan.storyboardOptionsContract)
  if (setup?.shotPacing === 'acting-long-take') assertSkillSupportsActingLongTake(skill.version)
  if (!lines.success || !eligibleModels(lines.result.models).some(({ value }) => value === modelKey)) {
    throw new Error('所选模型已下架或不再支持流式输出。')
  }
  return skill
}
