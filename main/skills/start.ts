import { join } from 'node:path'
import type { Host } from '@main/app/host'
import type { AccountFollower } from '@main/cloud/channels'
import { APP_VERSION, resourcePath } from '@main/support/installation'
import { registerSkillChannels } from './channels'
import { syncWithinLimit } from './cloud/limited-sync'
import { type CloudSkillServiceOptions, createCloudSkillService } from './cloud/service'
import { createCloudSkillWorker } from './cloud/worker-client'
import { createSkillRegistry } from './registry'
import { createSkills } from './skills'
import type { OpenWorkspaceDatabase } from './usage-log'

export function startSkills(
  { userDataDir, channels, lifecycle }: Pick<Host, 'userDataDir' | 'channels' | 'lifecycle'>,
  database: OpenWorkspaceDatabase,
  cloud: CloudSkillServiceOptions['cloud'],
) {
  const worker = createCloudSkillWorker()
  const cloudSkills = createCloudSkillService({ cloud, userDataDir, appVersion: APP_VERSION, worker })
  const registry = createSkillRegistry({
    builtinDir: resourcePath('skills'),
    projectSkillsDir: join(userDataDir, 'project-skills'),
    getActiveCloudSkillRoots: cloudSkills.getActiveCloudSkillRoots,
  })
  registerSkillChannels(channels, registry, cloudSkills)
  lifecycle.add('skills', { stop: worker.stop })

  const accountFollower: AccountFollower = {
    afterScopeChange: () => syncWithinLimit(cloudSkills),
    afterSignOut: cloudSkills.deactivateCloudSkills,
  }
  return {
    ...createSkills(registry, database, cloudSkills.syncCloudSkills),
    registry,
    cloudSkills,
    accountFollower,
  }
}
