import { Worker } from 'node:worker_threads'
import { startWorker } from '@main/support/workers'
import type { LibraryMigration } from './migrate'

export type MigrationReply = { success: true; result: LibraryMigration } | { success: false; error: string }

interface MigrationStart {
  /** The canvas data folder, in the spelling from which the users' ids are made. */
  dataRoot: string
  projectId: string
  workerPath?: string
}

/** Files are copied and databases merged, so it runs in a thread of its own. */
export function migrateLegacyProjectLibrariesInWorker(start: MigrationStart): Promise<LibraryMigration> {
  const { workerPath, ...workerData } = start
  return new Promise((resolve, reject) => {
    const worker = workerPath
      ? new Worker(workerPath, { workerData })
      : startWorker('canvas/migration/project-library-migration-worker', { workerData })
    worker.once('message', (reply: MigrationReply) => {
      if (reply.success) resolve(reply.result)
      else reject(new Error(reply.error || '砚舟画布 旧画布迁移失败'))
    })
    worker.once('error', reject)
    worker.once('exit', (code) => reject(new Error(`砚舟画布 旧画布迁移 Worker 退出（${code}）`)))
  })
}
