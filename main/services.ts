import { join } from 'node:path'
import type { Host } from './app/host'
import { APP_VERSION } from './app/installation'
import { registerShellChannels } from './app/shell-channels'
import { registerAccountChannels } from './cloud/channels'
import { createCloudClient } from './cloud/client'
import { deleteLocalProject, fetchCanvasImageModels, getWorkspaceCloudProjectPreviews, NO_SAVE_HOOKS } from './not-yet'
import { startSkills } from './skills/start'
import { readProjectTitle } from './workspace/project-title'
import { createWorkspaceStore } from './workspace/store'

/**
 * The one place where the host's subjects are made and joined, each after those that it uses.
 * Nothing here waits: what takes time goes into `lifecycle.add(name, { prepare, start, finish, abort, save, stop })`.
 * Bytes for pages go through `pageRoutes.add(prefix, route)`.
 */
export function wireServices(host: Host): void {
  registerShellChannels(host)

  const workspace = createWorkspaceStore({
    dataDirectory: host.dataDir,
    channels: host.channels,
    env: host.env,
    hooks: NO_SAVE_HOOKS,
    setDarkMode: (dark) => host.desktop.setTheme(dark ? 'dark' : 'light'),
  })
  host.lifecycle.add('workspace', { save: workspace.flushWorkspaceOnQuit, stop: workspace.close })
  host.channels.handle('deleteLocalProject', deleteLocalProject)

  const cloud = createCloudClient({
    directory: join(host.userDataDir, 'auth'),
    credentials: host.desktop.credentials,
    defaultBaseUrl: host.env.PLOTVANE_CLOUD_URL ?? '',
    appVersion: APP_VERSION,
    projectTitle: (projectId) => readProjectTitle(workspace.getWorkspaceDbIfInitialized(), projectId),
  })
  host.lifecycle.add('cloud', { stop: cloud.stop })
  registerAccountChannels(host.channels, { cloud, fetchCanvasImageModels })
  host.channels.handle('getWorkspaceCloudProjectPreviews', getWorkspaceCloudProjectPreviews)

  startSkills(host, workspace.ensureWorkspaceDb)
}
