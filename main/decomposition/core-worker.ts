import { workerData } from 'node:worker_threads'
import { keepOpen } from '@main/support/kept-database'
import { serveWorker } from '@main/support/workers'
import { createDecompositionCore, type DecompositionCore } from './core/core'
import { createDecompositionStore } from './store/job-store'
import { openJobDatabase } from './store/schema'
import { createAssetWriter } from './writer/asset-writer'

const { dbPath, workspaceDbPath }: { dbPath: string; workspaceDbPath: string } = workerData
const writer = createAssetWriter(workspaceDbPath)
const jobs = keepOpen(dbPath, () => openJobDatabase(dbPath))

serveWorker(
  new Proxy({} as DecompositionCore, {
    get:
      (_, method: keyof DecompositionCore) =>
      (...args: unknown[]) =>
        jobs.use((db) => {
          const core = createDecompositionCore(createDecompositionStore(db), writer)
          return Reflect.apply(core[method], core, args)
        }),
  }),
)
