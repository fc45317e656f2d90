import { join } from 'node:path'
import { createWorkerClient, startWorker, type WorkerClient } from '@main/support/workers'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { CLEAN_UP_ADVICE } from '@shared/channels/backups'
import { sanitizeLog } from '@shared/logging/redact'
import { errorMessage } from '@shared/values'
import type { BackupOperations } from './backup-worker'
import { type BackupReason, getBackupRootPath, WORKSPACE_DATABASE_KEY } from './layout'
import type { UserDataBackupResult } from './user-data-backup'

const QUITTING = '应用正在退出，备份已取消'
const UNFINISHED = '自动备份没有完成：'
const TOO_LARGE = `数据已超过 20 GB。从现在起只备份文字、画布、任务记录和技能，图片和视频不再进入自动备份，请自行保存副本。${CLEAN_UP_ADVICE}`

export interface Backups {
  createUserDataBackup(reason: BackupReason): Promise<UserDataBackupResult>
  /** Answers the path of the snapshot. */
  createWorkspaceDatabaseSafetyBackup(reason: BackupReason): Promise<string>
  /** For whatever must run beside no backup of either kind. */
  withUserDataBackupLock<T>(operation: () => Promise<T>): Promise<T>
  /** Never fails; answers what the author has to know when the backup does not hold everything. Skipped soon after another. */
  createStartupBackup(): Promise<string | undefined>
  /** Cancels the running backup, which removes what it has written, and refuses further ones. */
  stop(): Promise<void>
}

type BackupWorker = WorkerClient<BackupOperations>

export function createBackups({ userDataDir, appVersion }: { userDataDir: string; appVersion: string }): Backups {
  const backupRoot = getBackupRootPath(userDataDir)
  const queue = createKeyedSerialQueue()
  const running = new Set<BackupWorker>()
  let isStopped = false
  /** It comes once. The backup of the next day must not take it back unread. */
  let partialNotice: string | undefined

  /** An import waits for a copy of the database, and must not wait for the pictures of a whole backup. */
  type Kind = 'whole' | 'database'

  function inWorker<T>(kind: Kind, work: (worker: BackupWorker) => Promise<T>): Promise<T> {
    return queue.run(kind, async () => {
      if (isStopped) throw new Error(QUITTING)
      const worker = createWorkerClient<BackupOperations>(() => startWorker('backups/backup-worker'))
      running.add(worker)
      try {
        return await work(worker)
      } finally {
        running.delete(worker)
        await worker.stop()
      }
    })
  }

  const createUserDataBackup = (reason: BackupReason) =>
    inWorker('whole', (worker) =>
      worker.call('backUpUserData', { userDataPath: userDataDir, backupRoot, reason, appVersion }),
    )

  return {
    // In this order: who waits for a whole backup holds up no copy of the database.
    withUserDataBackupLock: (operation) => queue.run('whole', () => queue.run('database', operation)),
    createUserDataBackup,
    async createWorkspaceDatabaseSafetyBackup(reason) {
      const sourcePath = join(userDataDir, WORKSPACE_DATABASE_KEY)
      return (await inWorker('database', (worker) => worker.call('backUpDatabase', { sourcePath, backupRoot, reason })))
        .path
    },
    async createStartupBackup() {
      try {
        const { failedEntries, isNowPartial } = await createUserDataBackup('startup')
        if (isNowPartial) partialNotice = TOO_LARGE
        return failedEntries.length > 0
          ? `${UNFINISHED}磁盘可用空间不足。文字已单独备份，图片和其他文件没有。${CLEAN_UP_ADVICE}`
          : partialNotice
      } catch (error) {
        if (isStopped) return undefined
        const reason = sanitizeLog(errorMessage(error))
        console.warn('[backup] startup user data backup failed:', reason)
        return UNFINISHED + reason
      }
    },
    async stop() {
      isStopped = true
      await Promise.all([...running].map((worker) => worker.call('abort', QUITTING).catch(() => {})))
      await queue.settled()
    },
  }
}
