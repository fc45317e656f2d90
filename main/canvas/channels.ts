import type { SystemShell } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { emptyCanvasBalance } from '@shared/canvas/balance'
import type { JimengCredentialStatus, JimengLocalStatus } from '@shared/jimeng/status'
import { asRecord, trimmedText } from '@shared/values'
import type { createCanvasRequests } from './requests'
import { normalizeDownloadItemPath } from './session/download-dialog'
import type { VqCanvasWindowHost } from './window/host'

type MaybePromise<T> = T | Promise<T>

/** Holds the SessionID of the author's own Jimeng account. */
export interface JimengLocalManager {
  getStatus(): MaybePromise<JimengLocalStatus>
  saveAndValidate(sessionId: string): MaybePromise<JimengCredentialStatus>
  validate(): MaybePromise<JimengCredentialStatus>
  clear(): MaybePromise<JimengCredentialStatus>
}

export interface CanvasChannelOptions {
  channels: HostChannels
  shell: Pick<SystemShell, 'revealFile'>
  getJimengLocalSidecarManager(): JimengLocalManager | undefined
  loadRequests(): Promise<ReturnType<typeof createCanvasRequests>>
  /** Nothing before the first canvas has opened. */
  getCanvas(): VqCanvasWindowHost | undefined
}

export function registerVqCanvasChannels(options: CanvasChannelOptions): void {
  const { channels, shell, loadRequests, getCanvas } = options

  function jimeng(): JimengLocalManager {
    const manager = options.getJimengLocalSidecarManager()
    if (!manager) throw new Error('即梦本地服务未初始化')
    return manager
  }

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

  channels.handle('getVqCanvasJimengStatus', async () => ({ success: true, result: await jimeng().getStatus() }))
  channels.handle('saveAndValidateVqCanvasJimeng', async (request) => {
    const sessionId = trimmedText(asRecord(request).sessionId)
    if (!sessionId) throw new Error('SessionID 不能为空')
    return { success: true, result: await jimeng().saveAndValidate(sessionId) }
  })
  channels.handle('validateVqCanvasJimeng', async () => ({ success: true, result: await jimeng().validate() }))
  channels.handle('clearVqCanvasJimeng', async () => ({ success: true, result: await jimeng().clear() }))

  channels.handle('showVqCanvasItemInFolder', async (request) => {
    const path = normalizeDownloadItemPath(request)
    await shell.revealFile(path)
    return { success: true, opened: true, path }
  })
}
