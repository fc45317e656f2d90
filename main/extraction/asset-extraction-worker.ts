// Keeps the runs: a run holds the whole book, and writing it at every step would stall the host.
import { workerData } from 'node:worker_threads'
import { openDatabase } from '@main/support/sqlite'
import { serveWorker } from '@main/support/workers'
import { createAssetExtractionStore } from './store'

const db = openDatabase(workerData.dbPath, { fileMustExist: true })
db.pragma('synchronous = FULL')
const store = createAssetExtractionStore(db)
// Only from here on does the store repeat what finds the database busy.
db.pragma('busy_timeout = 0')
serveWorker(store)
