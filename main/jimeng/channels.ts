import type { HostChannels } from '@main/channels/types'
import { asRecord, trimmedText } from '@shared/values'
import type { JimengLocalSidecarManager } from './types'

export interface JimengChannelOptions {
  channels: HostChannels
  getSidecarManager(): Pick<JimengLocalSidecarManager, 'getStatus' | 'saveAndValidate' | 'validate' | 'clear'>
}

export function registerJimengLocalChannels({ channels, getSidecarManager }: JimengChannelOptions): void {
  channels.handle('getJimengLocalStatus', async () => ({
    success: true,
    result: await getSidecarManager().getStatus(),
  }))
  channels.handle('saveAndValidateJimengLocal', async (request) => {
    const sessionId = trimmedText(asRecord(request).sessionId)
    if (!sessionId) throw new Error('SessionID 不能为空')
    return { success: true, result: await getSidecarManager().saveAndValidate(sessionId) }
  })
  channels.handle('validateJimengLocal', async () => ({ success: true, result: await getSidecarManager().validate() }))
  channels.handle('clearJimengLocal', async () => ({ success: true, result: await getSidecarManager().clear() }))
}
