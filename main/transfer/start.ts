import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { createWorkerClient, startWorker, type WorkerClient } from '@main/support/workers'
import type { WorkspaceStore } from '@main/workspace/store'
import { registerExportChannels } from './export-channels'
import { registerImportChannels } from './import-channels'
import type { TransferOperations } from './transfer-worker'

export interface TransferDeps {
  channels: HostChannels
  dialogs: Pick<Dialogs, 'openFiles' | 'saveFile'>
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'flushMutations'>
}

export type TransferWorker = WorkerClient<TransferOperations>

/** Text in and out: the imports of manuscripts and outlines, the exports of a book and of a chapter. */
export function startTransfer(deps: TransferDeps): { stop(): Promise<void> } {
  const worker = createWorkerClient<TransferOperations>(() => startWorker('transfer/transfer-worker'))
  registerImportChannels(deps, worker)
  registerExportChannels(deps, worker)
  return { stop: worker.stop }
}
