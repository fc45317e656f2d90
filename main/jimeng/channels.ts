import type { HostChannels } from '@main/channels/types'
import { createJimengAccountRequests, type JimengAccount } from './account-requests'

interface JimengChannelOptions {
  channels: HostChannels
  getSidecarManager(): JimengAccount
}

export function registerJimengLocalChannels({ channels, getSidecarManager }: JimengChannelOptions): void {
  const account = createJimengAccountRequests(getSidecarManager)
  channels.handle('getJimengLocalStatus', account.getStatus)
  channels.handle('saveAndValidateJimengLocal', account.saveAndValidate)
  channels.handle('validateJimengLocal', account.validate)
  channels.handle('clearJimengLocal', account.clear)
}
