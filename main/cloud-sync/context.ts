// What every part of the team cloud's synchronization works with.
import type { Backups } from '@main/backups/service'
import type { HostChannels } from '@main/channels/types'
import type { CloudClient } from '@main/cloud/client'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceStore } from '@main/workspace/store'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { type AssetCatalogNotice, createAssetCatalogNotice } from './asset-catalog'
import { createWorkspaceSyncClient, type WorkspaceSyncClient } from './client'
import { createTeamCloudGuards, type TeamCloudGuards } from './guards'
import { createTeamProductionClient, type TeamProductionClient } from './production/client'
import type { SyncRequest, WorkspaceCloudSyncCoordinator } from './run/coordinator'

export interface CloudSyncDeps {
  channels: HostChannels
  workspace: WorkspaceStore
  cloud: CloudClient
  backups: Pick<Backups, 'createUserDataBackup' | 'createWorkspaceDatabaseSafetyBackup'>
  env?: NodeJS.ProcessEnv
}

export interface CloudSyncContext extends CloudSyncDeps, AssetCatalogNotice {
  client: WorkspaceSyncClient
  production: TeamProductionClient
  guards: TeamCloudGuards
  /**
   * Keeps the cloud operations of one project apart, in the order in which they arrive. An operation that holds the lock
   * must neither ask for it again nor wait for a flush of the coordinator, whose runs take it.
   */
  withWorkspaceCloudProjectOperationLock<T>(localProjectId: string, operation: () => T | Promise<T>): Promise<T>
  /** By project, what looks after each run of the automatic sync that was through. */
  afterRuns: Map<string, (db: SqliteDatabase) => unknown>
  /** Asks for a run of the automatic sync, of one project or of all. */
  schedule(request: SyncRequest): void
  /** Waits for a fresh run of a project, or of all. False when it takes longer than `timeoutMs`. */
  flush(projectId?: string, timeoutMs?: number): Promise<boolean>
}

export function createCloudSyncContext(
  deps: CloudSyncDeps,
  coordinator: Pick<WorkspaceCloudSyncCoordinator, 'schedule' | 'flush'>,
): CloudSyncContext {
  const { duskmereCloudFetch } = deps.cloud
  const client = createWorkspaceSyncClient(duskmereCloudFetch)
  const production = createTeamProductionClient({ ...client, cloudFetch: duskmereCloudFetch, env: deps.env })
  return {
    ...deps,
    ...createAssetCatalogNotice(),
    client,
    production,
    guards: createTeamCloudGuards({ ...client, ...production, cloud: deps.cloud }),
    withWorkspaceCloudProjectOperationLock: createKeyedSerialQueue().run,
    afterRuns: new Map(),
    schedule: coordinator.schedule,
    flush: coordinator.flush,
  }
}
