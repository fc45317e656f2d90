import { createWorkerClient, startWorker } from '@main/support/workers'
import { registerExportChannels } from './export-channels'
import { registerImportChannels } from './import-channels'
import type { TransferOperations } from './transfer-worker'
import type { TransferDeps } from './types'

/** Text in and out: the imports of manuscripts and outlines, the exports of a book and of a chapter. */
export function startTransfer(deps: TransferDeps): { stop(): Promise<void> } {
  const worker = createWorkerClient<TransferOperations>(() => startWorker('transfer/transfer-worker'))
  registerImportChannels(deps, worker)
  registerExportChannels(deps, worker)
  return { stop: worker.stop }
}
