// Lives for one publication, on a connection of its own: the write may be tens of megabytes.
import { parentPort, workerData } from 'node:worker_threads'
import { openDatabase, runWithSqliteBusyRetry } from '@main/support/sqlite'
import { serveWorker } from '@main/support/workers'
import { asRecord, asText } from '@shared/values'
import type { PublicationWorkerApi } from './client'
import { publishReferenceDocuments } from './publish'

if (!parentPort) throw new Error('知识发布必须在持久化Worker中执行')

serveWorker<PublicationWorkerApi>({
  async publish(request) {
    const dbPath = asText(asRecord(workerData).dbPath)
    if (!dbPath) throw new Error('缺少工作区数据库路径')
    const db = openDatabase(dbPath, { fileMustExist: true, busyTimeoutMs: 0 })
    try {
      return await runWithSqliteBusyRetry(() => {
        db.pragma('synchronous = FULL')
        return publishReferenceDocuments(db, request)
      })
    } finally {
      db.close()
    }
  },
})
