import { workerData } from 'node:worker_threads'
import { serveWorker } from '@main/support/workers'
import { createDecompositionCore } from './core/core'
import { createDecompositionStore } from './store/job-store'
import { openJobDatabase } from './store/schema'
import { createAssetWriter } from './writer/asset-writer'

const { dbPath, workspaceDbPath }: { dbPath: string; workspaceDbPath: string } = workerData
serveWorker(
  createDecompositionCore(createDecompositionStore(openJobDatabase(dbPath)), createAssetWriter(workspaceDbPath)),
)
