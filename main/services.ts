import type { Host } from './app/host'
import { registerShellChannels } from './app/shell-channels'

/**
 * The one place where the host's subjects are made and joined, each after those that it uses.
 * Nothing here waits: what takes time goes into `lifecycle.add(name, { prepare, start, finish, abort, save, stop })`.
 * Bytes for pages go through `pageRoutes.add(prefix, route)`.
 */
export function wireServices(host: Host): void {
  registerShellChannels(host)
}
