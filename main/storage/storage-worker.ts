// One request per thread: progress counts while it scans, then exactly one answer.
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { cleanupPendingProjectSessions } from '@main/projects/pending-sessions'
import type { WholeStorageCleanup } from '@shared/storage/types'
import { errorMessage } from '@shared/values'
import { cleanStorage } from './clean'
import { scanStorage } from './scan'

export interface StorageWorkerData {
  root: string
  cleanup?: { kind: WholeStorageCleanup; openSessions?: readonly string[] }
  startupSessions?: boolean
}

export type StorageWorkerMessage<Result = unknown> =
  { progress: number } | { success: true; result: Result } | { success: false; error: string }

const post = (message: StorageWorkerMessage) => parentPort?.postMessage(message)

async function run({ root, cleanup, startupSessions }: StorageWorkerData): Promise<unknown> {
  if (startupSessions) return cleanupPendingProjectSessions(join(root, 'data'))
  if (cleanup) return cleanStorage(root, cleanup.kind, cleanup.openSessions)
  return scanStorage(root, (progress) => post({ progress }))
}

run(workerData).then(
  (result) => post({ success: true, result }),
  (error) => post({ success: false, error: errorMessage(error) }),
)
