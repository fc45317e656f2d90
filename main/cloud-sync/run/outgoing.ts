// What the automatic sync sends of a project, in the order in which the cloud can take it.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { requiresExplicitCanonicalChapterSync, type WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import { payloadRecord, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import {
  entityKey,
  isAutomaticWorkspacePatchBlockedByTeamChapterDependency,
  isTeamExplicitFormalTextEntityType,
  TYPES_BESIDE_TEAM_GRAPH,
} from '@shared/cloud-sync/entity-types'
import type { WorkspaceCloudAssetIntegrityIssue } from '@shared/cloud-sync/outcomes'
import { workspaceEntityImagePaths } from '@shared/images/payload-images'
import { nowIso, trimmedText } from '@shared/values'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { readChapterBelongings } from '../entities/chapter-belongings'
import { readListOrderToSend } from '../entities/list-order'
import { cloudEntityToPatch, patchToCloudEntity } from '../entities/model'
import { partitionWorkspacePatchesForReferenceSafePush } from '../entities/push-order'
import {
  collectWorkspaceCloudAssetIntegrityIssues,
  filterAutomaticWorkspacePatchesByAssetIntegrity,
} from '../files/candidates'
import { readDurableWorkspaceImageOperations } from '../images/operations'
import { markMissingPictures } from '../images/publications'
import { readPublishedWorkspaceCloudChapterIds } from '../state/binding'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { settleDirtyEntities, writeHashes } from '../state/dirty'
import type { OutboxInput } from '../state/outbox'
import { inWorkspacePatchBatches } from './batches'
import { type HeldBackRecord, readHeldBackRecords } from './held-back'
import { clearMissingLocalWorkspaceAssetReferences } from './missing-files'

/** Deletions of files that are in use again, or whose path another file has taken. Answers how many are off. */
export function retireSupersededAssetTombstones(db: SqliteDatabase, projectId: string): number {
  const deletions = statement(
    db,
    `SELECT DISTINCT entity.entity_id, version.local_path FROM cloud_sync_entities AS entity
      JOIN cloud_sync_asset_versions AS version
        ON version.project_id = entity.project_id AND version.asset_entity_id = entity.entity_id
      WHERE entity.project_id = ? AND entity_type = 'asset' AND deleted = 1 AND dirty = 1`,
  ).all(projectId)
  if (deletions.length === 0) return 0
  const assets = buildWorkspaceCloudEntities(db, projectId, { types: ['asset'] })
  const active = new Set(assets.map((asset) => trimmedText(payloadRecord(asset)?.localPath)))
  const superseded = deletions.filter(({ local_path }) => active.has(cellText(local_path).trim()))
  const retire = statement(
    db,
    `UPDATE cloud_sync_entities SET dirty = 0, deletion_intent = '', updated_at = ?
      WHERE project_id = ? AND entity_type = 'asset' AND entity_id = ? AND deleted = 1 AND dirty = 1`,
  )
  return superseded.reduce((count, { entity_id }) => count + retire.run(nowIso(), projectId, entity_id).changes, 0)
}

/** What a team writes and publishes by hand stays, and so does what waits for the user's decision. */
function automaticChanges(
  db: SqliteDatabase,
  binding: WorkspaceCloudProjectBinding,
  { canSendAssociations, canSendStyle = true }: OutgoingOptions,
): WorkspaceEntityChange[] {
  const projectId = binding.localProjectId
  const isTeamText = requiresExplicitCanonicalChapterSync(binding)
  const options = {
    excludeChapters: isTeamText,
    publishedChapterIds: readPublishedWorkspaceCloudChapterIds(db, projectId),
  }
  const undecided = new Set(
    readOpenCloudWorkspaceConflicts(db, projectId)
      // Other machines have no such chapter, and would drop its versions and documents.
      .flatMap((conflict) => [
        conflict,
        ...(conflict.remoteDeleted ? readChapterBelongings(db, projectId, conflict.entityId) : []),
      ])
      .map(entityKey),
  )
  const entities = settleDirtyEntities(db, projectId, (row) => {
    if (undecided.has(entityKey(row))) return false
    if (row.entityType === 'chapter_asset_association' && !canSendAssociations) return false
    if (row.entityType === 'visual_style_profile' && !canSendStyle) return false
    if (isTeamText && isTeamExplicitFormalTextEntityType(row.entityType)) return false
    return !isAutomaticWorkspacePatchBlockedByTeamChapterDependency(row, options)
  })
  const imageOperations = readDurableWorkspaceImageOperations(db, projectId)
  return entities.map((entity) => {
    const operation = imageOperations.get(entityKey(entity))
    if (!operation) return cloudEntityToPatch(entity)
    // A teammate may have deleted some since.
    const listed = workspaceEntityImagePaths(entity.entityType, entity.payload)
    const images = operation.images.filter((image) => listed.includes(image))
    return cloudEntityToPatch({ ...entity, imageOperation: { ...operation, images } })
  })
}

interface OutgoingOptions {
  /** An older cloud cannot store the pictures of chapters; these changes stay here then. */
  canSendAssociations: boolean
  /** False where the cloud has refused a team's visual style, which stays here then. */
  canSendStyle?: boolean
  localFileExists(localPath: string): boolean
  /** Sends records without the files that are neither here nor in the cloud, instead of holding them back. */
  dropsMissingFiles?: boolean
  /** Whether the cloud has refused just this, which must hold up nothing else. */
  isRefused?(change: WorkspaceEntityChange): boolean
}

interface OutgoingPatches {
  /** Each is good without the others. */
  patches: OutboxInput[]
  /** Deletions of files. They wait until the cloud has taken all of the above, which may still refer to them. */
  deferred: OutboxInput[]
  heldBack: HeldBackRecord[]
}

function withoutMissingFiles(
  db: SqliteDatabase,
  marked: WorkspaceEntityChange[],
  lost: readonly WorkspaceCloudAssetIntegrityIssue[],
): WorkspaceEntityChange[] {
  if (lost.length === 0) return marked
  const changes = clearMissingLocalWorkspaceAssetReferences(marked, new Set(lost.map(({ localPath }) => localPath)))
  for (const change of changes) if (!marked.includes(change)) writeHashes(db, patchToCloudEntity(change))
  return changes
}

/**
 * The patches of a project, on top of the revision up to which its changes were read. Call it in a turn of the workspace
 * store: an edit that arrives later belongs to the next run.
 */
export function readOutgoingPatches(
  db: SqliteDatabase,
  binding: WorkspaceCloudProjectBinding,
  options: OutgoingOptions,
): OutgoingPatches {
  const { localFileExists, dropsMissingFiles, isRefused = () => false } = options
  const { localProjectId: projectId, cloudProjectId, cloudRevision, ownerType } = binding
  const isTeam = ownerType === 'team'
  const patchOf = (changes: WorkspaceEntityChange[]): OutboxInput => ({
    projectId,
    cloudProjectId,
    baseRevision: cloudRevision,
    changes,
    ...(isTeam && { writeScope: 'graph-assets' }),
  })

  retireSupersededAssetTombstones(db, projectId)
  const marked = automaticChanges(db, binding, options)
  const all = marked.length > 0 ? collectWorkspaceCloudAssetIntegrityIssues(db, projectId, { localFileExists }) : []
  const lost = dropsMissingFiles ? all.filter(({ reason }) => reason === 'source-missing') : []
  const issues = all.filter((issue) => !lost.includes(issue))
  const changes = withoutMissingFiles(db, marked, lost)
  const complete = filterAutomaticWorkspacePatchesByAssetIntegrity(changes, issues)
  const heldBack = readHeldBackRecords(changes, issues)
  markMissingPictures(db, projectId, heldBack)
  const besideGraph = isTeam ? TYPES_BESIDE_TEAM_GRAPH : []
  const { primary, deferredAssetDeletes } = partitionWorkspacePatchesForReferenceSafePush(
    complete.filter(({ entityType }) => !besideGraph.includes(entityType)),
  )
  const inPatches = (...groups: WorkspaceEntityChange[][]) => groups.flatMap(inWorkspacePatchBatches).map(patchOf)
  const sendable = [primary, ...besideGraph.map((type) => complete.filter(({ entityType }) => entityType === type))]
  const patches = inPatches(...sendable.map((changes) => changes.filter((change) => !isRefused(change))))
  const listOrder = isTeam ? undefined : readListOrderToSend(db, projectId)
  // Last, when the cloud has every record that it names.
  if (listOrder) patches.push({ ...(patches.pop() ?? patchOf([])), listOrder })
  patches.push(...inPatches(...sendable.map((changes) => changes.filter(isRefused))))
  return { patches, deferred: inPatches(deferredAssetDeletes), heldBack }
}
