import type { UpdateCheckResult, UpdateEventPayload } from '../updates/types'
import { hostEvent, request } from './define'

export const backupsRequests = {
  checkUpdate: request<void, { result: UpdateCheckResult }>('plotvane:check-update', '检查更新失败，请稍后重试'),
  getUpdateStatus: request<void, { result: UpdateEventPayload }>('plotvane:get-update-status', '读取更新状态失败'),
  /** Saves, backs up, then quits and installs. */
  installUpdate: request<void>('plotvane:install-update', '安装更新失败'),
}

export const backupsEvents = {
  onUpdateEvent: hostEvent<UpdateEventPayload>('plotvane:update-event'),
}
