import { secureServiceUrl } from '@shared/cloud/service-url'
import type { IpSeedFile } from '@shared/ip-monitor/feed'
import type { IpMonitorSources } from './messages'

function originOf(value: string | undefined, name: string): string | undefined {
  return value?.trim() ? new URL(secureServiceUrl(value.trim(), name)).origin : undefined
}

/** The length and the digest of the shared baseline's file, as `<bytes>:<sha256>`. */
function seedOf(value = ''): IpSeedFile | undefined {
  if (!value.trim()) return undefined
  const found = /^(\d+):([0-9a-f]{64})$/.exec(value.trim())
  if (!found) throw new Error('PLOTVANE_IP_SEED 无效：应为 <字节数>:<SHA-256>')
  return { bytes: Number(found[1]), sha256: found[2]! }
}

/** Throws when a setting is not valid. Without an address of its own the feed is that of the studio's own cloud. */
export function ipMonitorSources(env: NodeJS.ProcessEnv, ownCloudUrl?: string): IpMonitorSources {
  return {
    feedOrigin: originOf(env.PLOTVANE_IP_FEED_ORIGIN || ownCloudUrl, '云端 IP 日报'),
    seed: seedOf(env.PLOTVANE_IP_SEED),
    siteOrigin: originOf(env.PLOTVANE_IP_SITE, '红果站点'),
  }
}
