// The files with which a storyboard skill directs a fight.

export const WUXI_INTEGRATION_FILE = 'references/wuxi-integration.md'
/** What a package without a routing file keeps beside the integration file. */
export const WUXI_RESOURCE_FILES: readonly string[] = ['modules/wuxi-action-director/choreography.md']

/** `route` names the files that belong to it; a package that lacks one of them cannot direct a fight. */
export function hasWuxiSkillResources(
  files: readonly string[],
  route: readonly string[] = [WUXI_INTEGRATION_FILE, ...WUXI_RESOURCE_FILES],
): boolean {
  return route.length > 0 && route.every((file) => files.includes(file))
}
