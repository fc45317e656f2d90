import { createWorkerClient, startWorker, type WorkerClient } from '@main/support/workers'
import type { ProjectLocalAssetOperations } from './operations'

/** One thread per request. A worker that ends without a reply is a failure. */
export const runProjectLocalAssetsWorker: WorkerClient<ProjectLocalAssetOperations>['call'] = (name, ...args) => {
  const client = createWorkerClient<ProjectLocalAssetOperations>(() =>
    startWorker('projects/project-local-assets-worker'),
  )
  return client.call(name, ...args).finally(client.stop)
}
