import type { UpdateCheckResult, UpdateEventPayload } from '../updates/types'
import { hostEvent, request } from './define'

/** Ends a warning where it helps. A browser has no such page, and leaves it out. */
export const CLEAN_UP_ADVICE = '“存储空间”里可以清理。'

export interface DataWarning {
  kind: 'lost' | 'lost-orders' | 'damaged' | 'backup-failed' | 'unwritable'
  text: string
}

export const backupsRequests = {
  getDataWarnings: request<void, { result: DataWarning[] }>('plotvane:get-data-warnings', '读取数据状态失败'),
  /** The author has read it. */
  dismissDataWarning: request<Pick<DataWarning, 'text'>>('plotvane:dismiss-data-warning', '提示没有收起'),
  checkUpdate: request<void, { result: UpdateCheckResult }>('plotvane:check-update', '检查更新失败，请稍后重试'),
  getUpdateStatus: request<void, { result: UpdateEventPayload }>('plotvane:get-update-status', '读取更新状态失败'),
  /** Saves, backs up, then quits and installs. */
  installUpdate: request<void>('plotvane:install-update', '安装更新失败'),
}

export const backupsEvents = {
  onDataWarnings: hostEvent<DataWarning[]>('plotvane:data-warnings-event'),
  onUpdateEvent: hostEvent<UpdateEventPayload>('plotvane:update-event'),
}
