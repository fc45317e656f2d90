// Decides for each record of the cloud what becomes of it and of the local one. The local side is read from the database,
// so what pages have published must be written first.
import { randomUUID } from 'node:crypto'
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import {
  entityKey,
  isAutomaticTeamGraphParentEntityType,
  isTeamExplicitFormalTextEntityType,
  leavesSyncMark,
} from '@shared/cloud-sync/entity-types'
import type { CloudReportedConflict } from '@shared/cloud-sync/wire'
import type { WorkspaceImageOperation } from '@shared/images/list-operations'
import { withWaitingImageOperation } from '@shared/images/payload-images'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { readChapterBelongings } from '../entities/chapter-belongings'
import { entitiesSemanticallyMatch, semanticHashOf } from '../entities/model'
import { readDurableWorkspaceImageOperations } from '../images/operations'
import { readOpenCloudWorkspaceConflicts } from '../state/conflicts'
import { isUnchangedSinceSync, readSyncRow, type SyncRow } from '../state/dirty'
import { readActiveCloudWorkspaceOutboxOperation } from '../state/outbox'
import type { ReplacedRecord } from './replaced-record'
import { withUnsentVoices } from './unsent-voices'

/** See `keepReplacedTexts`. */
const KEPT_AS_TEXTS = ['chapter', 'chapter_parallel_document']

export interface MergeConflict extends CloudReportedConflict {
  projectId: string
  remotePayloadHash: string
  /** The user decides; until then the local side stays. Otherwise the cloud's side is being written. */
  isOpen: boolean
}

export interface BoundCloudPullMerge {
  /** The records to write. */
  incoming: WorkspaceCloudEntity[]
  /** For the marks alone, since the local records stay as they are. Each has the cloud's hash as `remotePayloadHash`. */
  standing: WorkspaceCloudEntity[]
  /** Those of them that are the cloud's side of a draft. */
  preserveLocalDirtyEntityKeys: Set<string>
  /** The cloud's records with a local change on top. */
  keepLocalDirtyEntityKeys: Set<string>
  conflicts: MergeConflict[]
  /** Local changes that the cloud's records overwrite, unless their texts are kept. */
  replaced: ReplacedRecord[]
}

export interface MergeSources {
  binding: WorkspaceCloudProjectBinding
  /** Localized, each with the cloud's own hash as `remotePayloadHash`. */
  remote: readonly WorkspaceCloudEntity[]
  /** Up to here the answer tells of the cloud. */
  revision: number
}

function withImageOperation(entity: WorkspaceCloudEntity, imageOperation: WorkspaceImageOperation) {
  const payload = withWaitingImageOperation(entity.entityType, entity.payload, imageOperation)
  return { ...entity, payload, payloadHash: hashPayload(payload), imageOperation }
}

const gone = (entity: WorkspaceCloudEntity | undefined) => !entity || entity.deleted

export function mergeBoundCloudWorkspaceProject(db: SqliteDatabase, sources: MergeSources): BoundCloudPullMerge {
  const { binding, remote, revision } = sources
  const { localProjectId: projectId, ownerType } = binding
  const built = buildWorkspaceCloudEntities(db, projectId, { records: remote })
  const localRecords = new Map(built.map((entity) => [entityKey(entity), entity]))
  const imageOperations = readDurableWorkspaceImageOperations(db, projectId)
  const outbox = readActiveCloudWorkspaceOutboxOperation(db, projectId)
  const sent = new Map(outbox?.changes.map((change) => [entityKey(change), change.payloadHash]))

  /** The versions and documents of chapters that wait for the user's decision. */
  const staying = new Set(
    readOpenCloudWorkspaceConflicts(db, projectId)
      .filter(({ entityType, remoteDeleted }) => entityType === 'chapter' && remoteDeleted)
      .flatMap(({ entityId }) => readChapterBelongings(db, projectId, entityId).map(entityKey)),
  )

  const merge: BoundCloudPullMerge = {
    incoming: [],
    standing: [],
    preserveLocalDirtyEntityKeys: new Set(),
    keepLocalDirtyEntityKeys: new Set(),
    conflicts: [],
    replaced: [],
  }

  const isUnchanged = (entity: WorkspaceCloudEntity, row = readSyncRow(db, projectId, entity)) =>
    isUnchangedSinceSync(row, semanticHashOf(entity))

  /** A deleted chapter takes its documents with it. */
  function hasUnsentText(chapter: WorkspaceCloudEntity): boolean {
    if (!isUnchanged(chapter)) return true
    const belongings = readChapterBelongings(db, projectId, chapter.entityId)
    const records = belongings.filter(({ entityType }) => entityType === 'chapter_parallel_document')
    return buildWorkspaceCloudEntities(db, projectId, { records }).some((document) => !isUnchanged(document))
  }

  function noteConflict(entity: WorkspaceCloudEntity, local: WorkspaceCloudEntity | undefined, isOpen: boolean): void {
    const { entityType, entityId, payload, deleted, payloadHash, remotePayloadHash = payloadHash } = entity
    merge.conflicts.push({
      conflictId: `local-${randomUUID()}`,
      projectId,
      entityType,
      entityId,
      baseRevision: binding.cloudRevision,
      localPayload: local?.payload ?? null,
      remotePayload: payload,
      localDeleted: gone(local),
      remoteDeleted: deleted,
      remotePayloadHash,
      isOpen,
    })
  }

  function keepDraft(entity: WorkspaceCloudEntity): void {
    merge.preserveLocalDirtyEntityKeys.add(entityKey(entity))
    merge.standing.push(entity)
  }

  function decide(entity: WorkspaceCloudEntity, row: SyncRow | undefined): void {
    const key = entityKey(entity)
    const { entityType, deleted, remotePayloadHash = '' } = entity
    const local = localRecords.get(key)
    const wasDeletedHere = !local && row?.deleted === true

    // Nothing new: what the cloud has came from here, or was taken before.
    if (remotePayloadHash === row?.lastRemoteHash || remotePayloadHash === sent.get(key)) {
      const isLost = !local && !deleted && !wasDeletedHere && leavesSyncMark(ownerType, entityType)
      if (isLost) merge.incoming.push(entity)
      return
    }
    if (deleted ? !local : entitiesSemanticallyMatch(local, entity)) {
      merge.standing.push({ ...(local ?? entity), remotePayloadHash })
      return
    }
    if (deleted && local && entityType === 'chapter' && hasUnsentText(local)) {
      keepDraft(entity)
      noteConflict(entity, local, true)
      for (const belonging of readChapterBelongings(db, projectId, local.entityId)) staying.add(entityKey(belonging))
      return
    }
    if (deleted && staying.has(key)) {
      keepDraft(entity)
      return
    }
    if (local ? isUnchanged(local, row) : !(wasDeletedHere && row?.dirty)) return void merge.incoming.push(entity)

    // Both sides have changed it.
    const noteReplaced = () => {
      if (!local || KEPT_AS_TEXTS.includes(entityType)) return
      merge.replaced.push({ local: local.payload, remote: (withVoices ?? entity).payload })
    }
    const withVoices = withUnsentVoices(entity, local?.payload, row?.lastSyncedAt)
    const operation = isAutomaticTeamGraphParentEntityType(entityType) ? imageOperations.get(key) : undefined
    if (operation && (local || !deleted)) {
      merge.keepLocalDirtyEntityKeys.add(key)
      if (deleted) merge.standing.push({ ...local!, remotePayloadHash })
      else {
        merge.incoming.push(withImageOperation(withVoices ?? entity, operation))
        noteReplaced()
      }
      return
    }
    if (ownerType === 'team' && isTeamExplicitFormalTextEntityType(entityType)) {
      keepDraft(entity)
      if (entityType === 'chapter') noteConflict(entity, local, true)
      return
    }
    if (withVoices) merge.keepLocalDirtyEntityKeys.add(key)
    merge.incoming.push(withVoices ?? entity)
    noteReplaced()
    noteConflict(entity, local, false)
  }

  const isChapter = ({ entityType }: WorkspaceCloudEntity) => entityType === 'chapter'
  for (const entity of [...remote.filter(isChapter), ...remote.filter((each) => !isChapter(each))]) {
    const row = readSyncRow(db, projectId, entity)
    // A later answer was here first.
    if ((row?.lastSeenRevision ?? 0) <= revision) decide(entity, row)
  }
  return merge
}
