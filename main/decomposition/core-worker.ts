import { workerData } from 'node:worker_threads'
import { keepOpen } from '@main/support/kept-database'
import { serveWorker } from '@main/support/workers'
import { methodsThrough } from '@shared/workspace/keep-open'
import { createDecompositionCore, type DecompositionCore } from './core/core'
import { createDecompositionStore } from './store/job-store'
import { openJobDatabase } from './store/schema'
import { createAssetWriter } from './writer/asset-writer'

const { dbPath, workspaceDbPath }: { dbPath: string; workspaceDbPath: string } = workerData
const writer = createAssetWriter(workspaceDbPath)
const jobs = keepOpen(dbPath, () => openJobDatabase(dbPath))

serveWorker(
  methodsThrough<DecompositionCore>((work) =>
    jobs.use((db) => work(createDecompositionCore(createDecompositionStore(db), writer))),
  ),
)
