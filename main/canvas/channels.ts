import type { SystemShell } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { createJimengAccountRequests, type JimengAccount } from '@main/jimeng/account-requests'
import { emptyCanvasBalance } from '@shared/canvas/balance'
import type { VqCanvasPaths } from './component/layout'
import type { createCanvasRequests } from './requests'
import { normalizeDownloadItemPath } from './session/download-dialog'
import type { VqCanvasWindowHost } from './window/host'

interface CanvasChannelOptions {
  channels: HostChannels
  paths: Pick<VqCanvasPaths, 'data'>
  shell: Pick<SystemShell, 'revealFile'>
  getJimengLocalSidecarManager(): JimengAccount
  loadRequests(): Promise<ReturnType<typeof createCanvasRequests>>
  /** Nothing before the first canvas has opened. */
  getCanvas(): VqCanvasWindowHost | undefined
}

export function registerVqCanvasChannels(options: CanvasChannelOptions): void {
  const { channels, shell, loadRequests, getCanvas } = options

  channels.handle('openVqCanvas', async (opening) => {
    const requests = await loadRequests()
    return { success: true, result: await requests.open(opening) }
  })
  channels.handle('closeVqCanvas', async () => {
    await getCanvas()?.close()
    return { success: true }
  })
  channels.handle('injectVqCanvasStoryboard', async (request) => {
    const requests = await loadRequests()
    return { success: true, result: await requests.injectStoryboard(request) }
  })
  channels.handle('listVqCanvasOrders', async ({ projectId, chapterIds }) => {
    const { readCanvasOrders } = await import('./orders')
    const orders = await readCanvasOrders(options.paths.data, projectId)
    return {
      success: true,
      result: orders.flatMap(({ chapterId, name }) => (chapterIds.includes(chapterId) ? name : [])),
    }
  })
  channels.handle('getVqCanvasStatus', () => {
    const canvas = getCanvas()
    const state = canvas?.getBackendHost().getState() ?? 'stopped'
    return { success: true, result: { state, session: canvas?.getSession() ?? null } }
  })
  channels.handle('bootstrapVqCanvas', async (request) => {
    const requests = await loadRequests()
    return { success: true, result: await requests.bootstrap(request) }
  })
  channels.handle('submitVqCanvasTask', async (request) => {
    const requests = await loadRequests()
    return { success: true, result: await requests.submitTask(request) }
  })
  channels.handle('getVqCanvasBalance', () => ({
    success: true,
    result: getCanvas()?.refreshBalance() ?? emptyCanvasBalance(),
  }))

  const jimeng = createJimengAccountRequests(options.getJimengLocalSidecarManager)
  channels.handle('getVqCanvasJimengStatus', jimeng.getStatus)
  channels.handle('saveAndValidateVqCanvasJimeng', jimeng.saveAndValidate)
  channels.handle('validateVqCanvasJimeng', jimeng.validate)
  channels.handle('clearVqCanvasJimeng', jimeng.clear)

  channels.handle('showVqCanvasItemInFolder', async (request) => {
    const path = normalizeDownloadItemPath(request)
    await shell.revealFile(path)
    return { success: true, opened: true, path }
  })
}
