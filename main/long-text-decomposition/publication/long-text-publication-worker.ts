// Lives for one publication, on a connection of its own: the write may be tens of megabytes.
import { parentPort, workerData } from 'node:worker_threads'
import { withDatabase } from '@main/support/kept-database'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { serveWorker } from '@main/support/workers'
import { asRecord, asText } from '@shared/values'
import type { PublicationWorkerApi } from './client'
import { publishReferenceDocuments } from './publish'

if (!parentPort) throw new Error('知识发布必须在持久化Worker中执行')

serveWorker<PublicationWorkerApi>({
  async publish(request) {
    const dbPath = asText(asRecord(workerData).dbPath)
    if (!dbPath) throw new Error('缺少工作区数据库路径')
    const publish = (db: SqliteDatabase) => {
      db.pragma('synchronous = FULL')
      return publishReferenceDocuments(db, request)
    }
    return runWithSqliteBusyRetry(() => withDatabase(dbPath, publish, { busyTimeoutMs: 0 }))
  },
})
