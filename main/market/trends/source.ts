import { trimmedList } from '@shared/values'
import type { TrendsSource } from './mirrors'

/** The address patterns stand in one setting, separated by commas. */
const mirrorsOf = (patterns = '') =>
  trimmedList(patterns.split(',')).map((pattern) => ({
    name: URL.canParse(pattern) ? new URL(pattern).host : '',
    pattern,
  }))

/** The feed that the settings name, else the sample boards of the studio's own cloud, else none. */
export function trendsSourceFrom(env: NodeJS.ProcessEnv, ownCloudUrl?: string): TrendsSource {
  const { PLOTVANE_TRENDS_REPO: repo = '', PLOTVANE_TRENDS_BRANCH: branch = '', PLOTVANE_TRENDS_MIRRORS } = env
  const mirrors = mirrorsOf(PLOTVANE_TRENDS_MIRRORS)
  if (mirrors.length || !ownCloudUrl) return { repo, branch, mirrors }
  // A name of its own, so that the samples in the cache never pass for the data of a feed that is set up later.
  const sample = { name: '本地云（示例）', pattern: `${ownCloudUrl}/trends/{path}` }
  return { repo: 'local-cloud', branch: 'sample', mirrors: [sample] }
}
