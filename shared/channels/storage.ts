import type { StorageCleanupRequest, StorageCleanupResult, StorageFolder, StorageOverview } from '../storage/types'
import { hostEvent, request } from './define'

export const storageRequests = {
  getStorageOverview: request<void, { result: StorageOverview }>('plotvane:storage-overview', '存储扫描失败'),
  cleanupStorage: request<StorageCleanupRequest, { result: StorageCleanupResult }>(
    'plotvane:storage-cleanup',
    '存储清理失败',
  ),
  openStorageFolder: request<StorageFolder>('plotvane:storage-open-folder', '打开文件夹失败'),
}

export const storageEvents = {
  /** The number of files found so far, for the window that asked for the overview. */
  onStorageProgress: hostEvent<number>('plotvane:storage-progress'),
}
