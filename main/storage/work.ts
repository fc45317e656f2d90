// The host's side of the storage worker.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import type { Backups } from '@main/backups/service'
import { pendingSessionFolder } from '@main/projects/pending-sessions'
import { startWorker } from '@main/support/workers'
import { withTimeLimit } from '@shared/async/waits'
import type { StorageCleanupResult, StorageOverview, WholeStorageCleanup } from '@shared/storage/types'
import type { StorageWorkerData, StorageWorkerMessage } from './storage-worker'

const STARTUP_LIMIT_MS = 30_000
const LIMIT_MS = 10 * 60_000

type OnProgress = (files: number) => void

export interface StorageWork {
  readonly root: string
  scan(onProgress?: OnProgress): Promise<StorageOverview>
  /** `openSessions` are the canvas sessions that a window uses. */
  clean(kind: WholeStorageCleanup, openSessions?: readonly string[]): Promise<StorageCleanupResult>
  /** Removes the backups that hold nothing but deleted projects. */
  cleanDeletedProjectBackups(): Promise<StorageCleanupResult>
  /** Removes the session folders that deletions left for the next start. Before any window opens. */
  cleanStartupSessions(): Promise<void>
  stop(): Promise<void>
}

function answerOf<Result>(worker: Worker, onProgress?: OnProgress): Promise<Result> {
  return new Promise((resolve, reject) => {
    worker.on('message', (message: StorageWorkerMessage<Result>) => {
      if ('progress' in message) onProgress?.(message.progress)
      else if (message.success) resolve(message.result)
      else reject(new Error(message.error || '存储后台操作失败'))
    })
    worker.on('error', reject)
    worker.on('exit', (code) => reject(new Error(`存储后台已退出（${code}）`)))
  })
}

export function createStorageWork(root: string, backups: Pick<Backups, 'withUserDataBackupLock'>): StorageWork {
  const running = new Set<Worker>()

  async function runStorageWorker<Result>(request: Omit<StorageWorkerData, 'root'>, onProgress?: OnProgress) {
    const worker = startWorker('storage/storage-worker', { workerData: { root, ...request } })
    const limitMs = request.startupSessions ? STARTUP_LIMIT_MS : LIMIT_MS
    const timedOut = () => new Error('存储扫描或清理超时，请重试')
    running.add(worker)
    try {
      return await withTimeLimit(answerOf<Result>(worker, onProgress), limitMs, timedOut)
    } finally {
      running.delete(worker)
      await worker.terminate()
    }
  }

  function clean(kind: WholeStorageCleanup, openSessions?: readonly string[]): Promise<StorageCleanupResult> {
    const run = () => runStorageWorker<StorageCleanupResult>({ cleanup: { kind, openSessions } })
    // No backup holds caches; all else is what a running backup reads or links to.
    return kind === 'safe-cache' ? run() : backups.withUserDataBackupLock(run)
  }

  return {
    root,
    scan: (onProgress) => runStorageWorker({}, onProgress),
    clean,
    cleanDeletedProjectBackups: () => clean('deleted-projects'),
    async cleanStartupSessions() {
      // The window waits for this, and nearly every start has nothing to clean.
      if (existsSync(pendingSessionFolder(join(root, 'data')))) await runStorageWorker({ startupSessions: true })
    },
    async stop() {
      await Promise.all([...running].map((worker) => worker.terminate()))
    },
  }
}
