import { join } from 'node:path'
import type { Host } from './app/host'
import { APP_VERSION } from './app/installation'
import { registerShellChannels } from './app/shell-channels'
import { registerAccountChannels } from './cloud/channels'
import { createCloudClient } from './cloud/client'
import { fetchCanvasImageModels } from './not-yet'

/**
 * The one place where the host's subjects are made and joined, each after those that it uses.
 * Nothing here waits: what takes time goes into `lifecycle.add(name, { prepare, start, finish, abort, save, stop })`.
 * Bytes for pages go through `pageRoutes.add(prefix, route)`.
 */
export function wireServices(host: Host): void {
  registerShellChannels(host)

  const cloud = createCloudClient({
    directory: join(host.userDataDir, 'auth'),
    credentials: host.desktop.credentials,
    defaultBaseUrl: host.env.PLOTVANE_CLOUD_URL ?? '',
    appVersion: APP_VERSION,
  })
  host.lifecycle.add('cloud', { stop: cloud.stop })
  registerAccountChannels(host.channels, { cloud, fetchCanvasImageModels })
}
