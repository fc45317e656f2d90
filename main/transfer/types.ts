import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import type { WorkerClient } from '@main/support/workers'
import type { WorkspaceStore } from '@main/workspace/store'
import type { TransferOperations } from './transfer-worker'

export interface TransferDeps {
  channels: HostChannels
  dialogs: Pick<Dialogs, 'openFiles' | 'saveFile'>
  workspace: Pick<WorkspaceStore, 'readEvenIfDamaged'>
}

export type TransferWorker = WorkerClient<TransferOperations>
