import { join } from 'node:path'
import { createWorkerClient, startWorker, type WorkerClient } from '@main/support/workers'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage } from '@shared/values'
import type { BackupOperations } from './backup-worker'
import { type BackupReason, getBackupRootPath, WORKSPACE_DATABASE_KEY } from './layout'
import type { UserDataBackupResult } from './user-data-backup'

const QUITTING = '应用正在退出，备份已取消'

export interface Backups {
  createUserDataBackup(reason: BackupReason): Promise<UserDataBackupResult>
  /** Answers the path of the snapshot. */
  createWorkspaceDatabaseSafetyBackup(reason: BackupReason): Promise<string>
  /** Backups, and whatever must not run beside one, take their turns here. */
  withUserDataBackupLock<T>(operation: () => Promise<T>): Promise<T>
  /** Never fails; answers why no backup was made, if one was due. */
  createStartupBackup(): Promise<string | undefined>
  /** Cancels the running backup, which removes what it has written, and refuses further ones. */
  stop(): Promise<void>
}

type BackupWorker = WorkerClient<BackupOperations>

export function createBackups({ userDataDir, appVersion }: { userDataDir: string; appVersion: string }): Backups {
  const backupRoot = getBackupRootPath(userDataDir)
  const queue = createKeyedSerialQueue()
  let running: BackupWorker | undefined
  let isStopped = false

  const withUserDataBackupLock = <T>(operation: () => Promise<T>) => queue.run('backups', operation)

  function inWorker<T>(work: (worker: BackupWorker) => Promise<T>): Promise<T> {
    return withUserDataBackupLock(async () => {
      if (isStopped) throw new Error(QUITTING)
      const worker = createWorkerClient<BackupOperations>(() => startWorker('backups/backup-worker'))
      running = worker
      try {
        return await work(worker)
      } finally {
        running = undefined
        await worker.stop()
      }
    })
  }

  const createUserDataBackup = (reason: BackupReason) =>
    inWorker((worker) => worker.call('backUpUserData', { userDataPath: userDataDir, backupRoot, reason, appVersion }))

  return {
    withUserDataBackupLock,
    createUserDataBackup,
    async createWorkspaceDatabaseSafetyBackup(reason) {
      const sourcePath = join(userDataDir, WORKSPACE_DATABASE_KEY)
      return (await inWorker((worker) => worker.call('backUpDatabase', { sourcePath, backupRoot, reason }))).path
    },
    async createStartupBackup() {
      try {
        const { failedEntries } = await createUserDataBackup('startup')
        return failedEntries.length > 0
          ? '磁盘可用空间不足。文字已单独备份，图片和其他文件没有。“存储空间”里可以清理。'
          : undefined
      } catch (error) {
        if (isStopped) return undefined
        const reason = sanitizeLog(errorMessage(error))
        console.warn('[backup] startup user data backup failed:', reason)
        return reason
      }
    },
    async stop() {
      isStopped = true
      await running?.call('abort', QUITTING).catch(() => {})
      await queue.settled()
    },
  }
}
