// Which content version of the storyboard skill can render which module.
import {
  currentStoryboardModuleId,
  isLegacyStoryboardModuleId,
  type StoryboardModuleId,
  type StoryboardRouteId,
} from './catalog'
import { isStoryboardSkillContentVersionAtLeast } from './skill-version'

/** The newest first. A module that is not named here is in every version. */
const MODULES_BY_FIRST_VERSION: readonly { version: string; modules: readonly StoryboardRouteId[] }[] = [
  { version: '1.15.0', modules: ['dialogue-subtext-acting', 'spatial-blocking-protocol'] },
  { version: '1.14.0', modules: ['micro-expression-acting', 'toon-slapstick-pack'] },
  {
    version: '1.13.0',
    modules: [
      'xianxia-cultivation',
      'dramatic-irony-suspense',
      'parallel-crosscut',
      'chase-stealth-tension',
      'sound-bridge-counterpoint',
      'creative-pov-transition',
      'high-density-montage',
    ],
  },
]

/** The version from which all of them are there; nothing when every version has them. */
export function minimumSkillVersionForStoryboardModules(ids: readonly StoryboardRouteId[]): string | undefined {
  return MODULES_BY_FIRST_VERSION.find(({ modules }) => modules.some((id) => ids.includes(id)))?.version
}

export function storyboardModuleAvailable(id: StoryboardRouteId, skillVersion: unknown): boolean {
  const minimum = minimumSkillVersionForStoryboardModules([id])
  return minimum === undefined || isStoryboardSkillContentVersionAtLeast(skillVersion, minimum)
}

/** A module that came under an old id stays: an older skill knows it by that id. */
export function filterGenreRecipeModulesForSkill(
  modules: readonly StoryboardModuleId[],
  skillVersion: unknown,
  legacyModuleAliases: readonly string[] = [],
): { modules: StoryboardModuleId[]; skippedModules: StoryboardModuleId[] } {
  const preserved = legacyModuleAliases.filter(isLegacyStoryboardModuleId).map(currentStoryboardModuleId)
  const isKept = (id: StoryboardModuleId) => preserved.includes(id) || storyboardModuleAvailable(id, skillVersion)
  return { modules: modules.filter(isKept), skippedModules: modules.filter((id) => !isKept(id)) }
}
