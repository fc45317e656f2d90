import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Host } from '@main/app/host'
import type { LifecycleSteps } from '@main/app/lifecycle'
import { builtPath } from '@main/support/installation'
import { logError } from '@main/support/log-error'
import { readAppSettingsRow } from '@main/workspace/snapshot/write'
import type { WorkspaceStore } from '@main/workspace/store'
import { registerVqCanvasChannels } from './channels'
import type { CanvasRequestOptions } from './requests'
import type { CanvasAssets } from './session/assets'
import type { CanvasSessionOptions } from './session/session'
import type { CanvasAccount } from './window/canvas-window'
import type { VqCanvasWindowHost } from './window/host'

interface CanvasOptions
  extends Pick<Host, 'desktop' | 'windows' | 'channels' | 'recordAppCrashEvent'>,
    Omit<CanvasSessionOptions, 'onEvent' | 'assets'> {
  workspace: CanvasRequestOptions['workspace'] & Pick<WorkspaceStore, 'steps' | 'getWorkspaceDbIfInitialized'>
  account: CanvasAccount
  loadAssets(): Promise<CanvasAssets>
  endManagedSeedanceOutputs(folder: string): void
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
  /** Another canvas may be open by the time that this one would be told. */
  async function tellCanvas(): Promise<void> {
    if (!canvas?.getSession()) return
    const requests = await loading
    await requests?.refresh().catch((error) => logError('[canvas] not told of a change:', error))
  }

  workspace.steps.add('canvas', {
    afterSave: tellCanvas,
    afterMutations: tellCanvas,
    async afterRecords(projectIds) {
      const projectId = canvas?.getSession()?.scope.projectId
      // An import into another book writes many times.
      if (projectId && projectIds.includes(projectId)) await tellCanvas()
    },
    async readWorkedChapters(projectId) {
      const { readFilmedChapters } = await import('./orders')
      return readFilmedChapters(options.paths.data, projectId)
    },
    async refuseDeletion({ projectId, deletedOnly }) {
      if (deletedOnly) return
      const { readCanvasOrders } = await import('./orders')
      // Those on the author's own account refuse it themselves.
      const orders = (await readCanvasOrders(options.paths.data, projectId)).filter(({ isOnJimeng }) => !isOnJimeng)
      if (!orders.length) return
      const names = [...new Set(orders.map(({ name }) => name))].join('、')
      throw new Error(`画布正在生成${names}，费用不退。请等它完成，或在画布上取消后再删除项目`)
    },
    async closeForDeletion({ projectId }) {
      await canvas?.closeForProject(projectId)
      options.endManagedSeedanceOutputs(join(options.paths.data, 'outputs', projectId))
    },
  })
  return { finish: () => canvas?.closeForQuit(), abort: () => canvas?.forceClose() }
}
