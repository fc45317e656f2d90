// Keeps the runs: a run holds the whole book, and writing it at every step would stall the host.
import { workerData } from 'node:worker_threads'
import { withDatabase } from '@main/support/kept-database'
import { serveWorker } from '@main/support/workers'
import { createAssetExtractionStore } from './store'

serveWorker(
  createAssetExtractionStore((work) =>
    withDatabase(
      workerData.dbPath,
      (db) => {
        db.pragma('synchronous = FULL')
        return work(db)
      },
      { busyTimeoutMs: 0 },
    ),
  ),
)
