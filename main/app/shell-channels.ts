import { asRecord, asText, choice, clampedNumber } from '@shared/values'
import type { Host } from './host'

export function registerShellChannels(host: Pick<Host, 'channels' | 'desktop' | 'recordAppCrashEvent'>): void {
  const { channels, desktop, recordAppCrashEvent } = host

  channels.handle('setZoomFactor', async (request) => {
    const window = desktop.activeWindow()
    if (!window) return { success: false, error: 'No active window' }
    const factor = clampedNumber(request, 0.75, 1.75, 1)
    await window.setZoom(factor)
    return { success: true, factor }
  })

  channels.handle('openExternalUrl', async (address) => {
    await desktop.shell.openExternal(asText(address))
    return { success: true }
  })

  channels.handle('reportRendererError', (report) => {
    const { kind, name, code } = asRecord(report)
    const event = choice(kind, ['renderer-unhandled-rejection'], 'renderer-error')
    recordAppCrashEvent({ event, windowKind: 'main', errorName: name, errorCode: code })
    return { success: true }
  })
}
