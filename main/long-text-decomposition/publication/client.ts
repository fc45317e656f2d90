import { createWorkerClient, startWorker, WorkerExitError } from '@main/support/workers'
import { withTimeLimit } from '@shared/async/waits'
import type { LongTextPublicationResult } from '@shared/long-text-decomposition/commands'
import { errorMessage } from '@shared/values'
import type { PublicationRequest } from './publish'

const TIME_LIMIT_MS = 60_000

export interface PublicationWorkerApi {
  publish(request: PublicationRequest): Promise<LongTextPublicationResult>
}

/** `dbPath` is the workspace database, which the host has opened and brought up to date. */
export async function publishReference(dbPath: string, request: PublicationRequest) {
  const worker = createWorkerClient<PublicationWorkerApi>(() =>
    startWorker('long-text-decomposition/publication/long-text-publication-worker', { workerData: { dbPath } }),
  )
  try {
    const late = () => new Error('知识发布Worker超时；原结果保留，可使用同一publicationId重试')
    return await withTimeLimit(worker.call('publish', request), TIME_LIMIT_MS, late)
  } catch (error) {
    if (error instanceof WorkerExitError) throw new Error('知识发布Worker中断；可使用同一publicationId重试')
    throw new Error(errorMessage(error, '知识发布失败'))
  } finally {
    void worker.stop()
  }
}
