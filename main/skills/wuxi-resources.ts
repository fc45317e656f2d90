import type { SkillDefinition } from '@shared/skills/types'
import { hasWuxiSkillResources, WUXI_INTEGRATION_FILE, WUXI_RESOURCE_FILES } from '@shared/storyboard/routing/wuxi'
import { WUXI_INTEGRATION_VERSION } from '@shared/storyboard/skill-version'
import { loadSkillReferenceFile } from './package-files'
import { hasStoryboardSelectedReferences, STORYBOARD_ROUTING_FILE, safeFiles } from './resources'

/** The files that direct a fight: those of the routing file, or of an older package the usual ones. */
async function wuxiRouteOf(rootDir: string, referenceFiles: readonly string[]): Promise<readonly string[]> {
  if (!hasStoryboardSelectedReferences({ referenceFiles: [...referenceFiles] })) {
    return referenceFiles.includes(WUXI_INTEGRATION_FILE) ? [WUXI_INTEGRATION_FILE, ...WUXI_RESOURCE_FILES] : []
  }
  const { parseStoryboardRouting } = await import('@shared/storyboard/routing/table')
  const text = await loadSkillReferenceFile({ rootDir }, STORYBOARD_ROUTING_FILE)
  return parseStoryboardRouting(text).optional.wuxi
}

/** Adds them to the skill's references. A faulty routing file adds nothing here; it is refused when a task needs it. */
export async function addWuxiResources(
  rootDir: string,
  referenceFiles: string[],
): Promise<Pick<SkillDefinition, 'wuxiIntegrationVersion' | 'referenceFiles'>> {
  const route = await wuxiRouteOf(rootDir, referenceFiles).catch(() => [])
  const found = await safeFiles(rootDir, [...route])
  return {
    referenceFiles: [...new Set([...referenceFiles, ...found])],
    ...(hasWuxiSkillResources(found, route) && { wuxiIntegrationVersion: WUXI_INTEGRATION_VERSION }),
  }
}
