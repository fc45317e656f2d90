import { createWorkerClient, startWorker } from '@main/support/workers'
import { registerExportChannels } from './export-channels'
import { registerImportChannels } from './import-channels'
import type { TransferOperations } from './transfer-worker'
import type { TransferDeps, TransferWorker } from './types'

export const newTransferWorker = (): TransferWorker =>
  createWorkerClient<TransferOperations>(() => startWorker('transfer/transfer-worker'))

/** Text in and out: the imports of manuscripts and outlines, the exports of a book and of a chapter. */
export function startTransfer(deps: TransferDeps): { stop(): Promise<void> } {
  // Apart, so that no file that is being read can hold up an export.
  const [reader, writer] = [newTransferWorker(), newTransferWorker()]
  registerImportChannels(deps, reader)
  registerExportChannels(deps, writer)
  return { stop: async () => void (await Promise.all([reader.stop(), writer.stop()])) }
}
