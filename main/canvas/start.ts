import { readFile } from 'node:fs/promises'
import type { Host } from '@main/app/host'
import type { LifecycleSteps } from '@main/app/lifecycle'
import { builtPath } from '@main/support/installation'
import { readAppSettingsRow } from '@main/workspace/snapshot/write'
import type { WorkspaceStore } from '@main/workspace/store'
import { registerVqCanvasChannels } from './channels'
import type { CanvasRequestOptions } from './requests'
import type { CanvasAssets } from './session/assets'
import type { CanvasSessionOptions } from './session/session'
import type { CanvasAccount } from './window/canvas-window'
import type { VqCanvasWindowHost } from './window/host'

export interface CanvasOptions
  extends Pick<Host, 'desktop' | 'windows' | 'channels' | 'recordAppCrashEvent'>,
    Omit<CanvasSessionOptions, 'onEvent' | 'assets'> {
  workspace: CanvasRequestOptions['workspace'] & Pick<WorkspaceStore, 'steps' | 'getWorkspaceDbIfInitialized'>
  account: CanvasAccount
  loadAssets(): Promise<CanvasAssets>
}

/** The canvas's own code is loaded when the first canvas opens. */
export function startCanvas(options: CanvasOptions): LifecycleSteps {
  const { channels, desktop, workspace } = options
  let canvas: VqCanvasWindowHost | undefined

  async function load() {
    const [{ VqCanvasWindowHost }, { createCanvasRequests }, assets] = await Promise.all([
      import('./window/host'),
      import('./requests'),
      options.loadAssets(),
    ])
    canvas = new VqCanvasWindowHost({
      ...options,
      assets,
      readTheme() {
        const db = workspace.getWorkspaceDbIfInitialized()
        return db ? readAppSettingsRow(db).theme : ''
      },
      loadBridgeScript: () => readFile(builtPath('page', 'tidewren-canvas.js'), 'utf8'),
      onEvent: (event) => channels.broadcast('onVqCanvasEvent', event),
    })
    return createCanvasRequests(canvas, { workspace, assets })
  }
  let loading: ReturnType<typeof load> | undefined

  registerVqCanvasChannels({
    ...options,
    shell: desktop.shell,
    loadRequests: () => (loading ??= load()),
    getCanvas: () => canvas,
  })
  workspace.steps.add('canvas', { closeForDeletion: ({ projectId }) => canvas?.closeForProject(projectId) })
  return { finish: () => canvas?.closeForQuit(), abort: () => canvas?.forceClose() }
}
