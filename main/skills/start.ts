import { join } from 'node:path'
import type { Host } from '@main/app/host'
import type { SkillsPort } from '@main/ports/skills'
import { resourcePath } from '@main/support/installation'
import { registerSkillChannels } from './channels'
import { createSkillRegistry } from './registry'
import { createSkills } from './skills'
import type { OpenWorkspaceDatabase } from './usage-log'

export function startSkills(
  { userDataDir, channels, lifecycle }: Pick<Host, 'userDataDir' | 'channels' | 'lifecycle'>,
  database: OpenWorkspaceDatabase,
): SkillsPort {
  const registry = createSkillRegistry({
    builtinDir: resourcePath('skills'),
    projectSkillsDir: join(userDataDir, 'project-skills'),
  })
  registerSkillChannels(channels, registry)
  lifecycle.add('skills', { prepare: () => registry.refreshRegistry() })
  return createSkills(registry, database)
}
