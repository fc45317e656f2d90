import { withTimeLimit } from '@shared/async/waits'
import type { CloudSkillService } from './service'

const SYNC_LIMIT_MS = 12_000

/** For whoever keeps the author waiting. The sync itself goes on past the limit. */
export function syncWithinLimit({ syncCloudSkills }: Pick<CloudSkillService, 'syncCloudSkills'>) {
  return withTimeLimit(syncCloudSkills(), SYNC_LIMIT_MS, () => new Error('云 Skill 同步超时，已使用本机缓存。'))
}
