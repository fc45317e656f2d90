// What the chosen skill can render. Nothing is ruled out before a skill is chosen.
import { STORYBOARD_MODULES, type StoryboardModuleId } from '@shared/storyboard/catalog'
import {
  filterGenreRecipeModulesForSkill,
  minimumSkillVersionForStoryboardModules,
  storyboardModuleAvailable,
} from '@shared/storyboard/module-versions'
import { isStoryboardSkillContentVersionAtLeast } from '@shared/storyboard/skill-version'
import type { StoryboardOptions } from '@shared/storyboard/types'

export type StoryboardSkill = { version: string } | undefined

const MANIC_PERFORMANCE_MIN_SKILL_VERSION = '1.5.0'

export const moduleLabel = (id: StoryboardModuleId) =>
  STORYBOARD_MODULES.find((module) => module.id === id)?.label ?? id

export const supportsModule = (skill: StoryboardSkill, id: StoryboardModuleId) =>
  !skill || storyboardModuleAvailable(id, skill.version)

export const supportsStyle = (skill: StoryboardSkill, style: StoryboardOptions['style']) =>
  !skill ||
  style !== 'manic-performance' ||
  isStoryboardSkillContentVersionAtLeast(skill.version, MANIC_PERFORMANCE_MIN_SKILL_VERSION)

export function storyboardModuleUpdateHint(modules: readonly StoryboardModuleId[]): string {
  return `同步自动分镜 Skill v${minimumSkillVersionForStoryboardModules(modules)} 或更高版本后可用。`
}

interface RenderableModules {
  modules: StoryboardModuleId[]
  /** Tells which modules were left out; empty when none were. */
  skipped: string
}

export function renderableModules(
  skill: StoryboardSkill,
  modules: readonly StoryboardModuleId[],
  legacyModuleAliases?: readonly string[],
): RenderableModules {
  if (!skill) return { modules: [...modules], skipped: '' }
  const kept = filterGenreRecipeModulesForSkill(modules, skill.version, legacyModuleAliases)
  const { skippedModules: skipped } = kept
  const labels = skipped.map(moduleLabel).join('、')
  return {
    modules: kept.modules,
    skipped: skipped.length ? `跳过 ${labels}。${storyboardModuleUpdateHint(skipped)}` : '',
  }
}
