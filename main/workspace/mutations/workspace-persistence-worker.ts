import { parentPort, workerData } from 'node:worker_threads'
import { openDatabase, runWithSqliteBusyRetry } from '@main/support/sqlite'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import { asRecord, asText, errorCode, errorMessage } from '@shared/values'
import { ensureWorkspaceMutationSchema } from '../schema/17-mutation-log'
import { applyWorkspaceMutationBatch } from './apply-batch'
import type { BatchRequest, WorkerMessage } from './protocol'

const port = parentPort
if (!port) throw new Error('workspace persistence worker requires a parent port')
const dbPath = asText(asRecord(workerData).dbPath)
if (!dbPath) throw new Error('workspace persistence worker requires dbPath')

const db = openDatabase(dbPath, { fileMustExist: true, busyTimeoutMs: 0 })
const tell = (message: WorkerMessage) => port.postMessage(message)

async function answer({ id, mutations }: BatchRequest): Promise<void> {
  try {
    const batch = parseWorkspaceMutationBatch(mutations)
    tell({ id, success: true, receipt: await runWithSqliteBusyRetry(() => applyWorkspaceMutationBatch(db, batch)) })
  } catch (error) {
    tell({ id, success: false, error: errorMessage(error, '增量保存失败'), code: errorCode(error) })
  }
}

try {
  await runWithSqliteBusyRetry(() => {
    db.pragma('journal_mode = WAL')
    db.pragma('synchronous = NORMAL')
    ensureWorkspaceMutationSchema(db)
  })
  port.on('message', answer)
  tell({ type: 'ready' })
} catch (error) {
  tell({ type: 'startup-error', error: errorMessage(error, '增量保存 Worker 初始化失败') })
  db.close()
  port.close()
}
