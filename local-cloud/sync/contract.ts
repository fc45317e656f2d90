import { WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION } from '@shared/cloud/headers'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION, type WorkspaceCloudSyncContract } from '@shared/cloud-sync/contract'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'

/** What this cloud can do. */
export const SYNC_CONTRACT: Required<WorkspaceCloudSyncContract> = {
  schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
  capabilities: {
    protocolVersion: WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION,
    supportedEntityTypes: [...WORKSPACE_CLOUD_SYNC_ENTITY_TYPES],
    chapterAssetAssociations: true,
    canonicalImageReferences: true,
    distributedImageTombstones: true,
    canonicalImageCollections: true,
    teamProduction: {
      protocolVersion: 1,
      workItems: true,
      leases: true,
      revisions: true,
      comments: true,
      members: true,
      leaseHeartbeatBatch: true,
      assignmentProtectedResources: false,
    },
  },
}
