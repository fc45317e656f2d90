import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { supportsChapterAssetAssociations, WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { CloudPushOutcome } from '@shared/cloud-sync/outcomes'
import type { CloudReportedConflict, PatchAnswer, PatchRequest } from '@shared/cloud-sync/wire'
import { asList, asText, errorMessage, finiteNumber, nowIso, recordList } from '@shared/values'
import { CloudWorkspaceHttpError } from '../answers'
import type { CloudSyncContext } from '../context'
import { noteListOrderOfCloud } from '../entities/list-order'
import { dataFileExists } from '../files/candidates'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { recordCloudWorkspaceConflicts } from '../state/conflicts'
import {
  type CloudWorkspaceOutboxOperation,
  cloudWorkspaceOutboxChangesToEntities,
  createCloudWorkspaceOutboxOperation,
  isPermanentCloudWorkspaceOutboxError,
  markCloudWorkspaceOutboxAttempt,
  markCloudWorkspaceOutboxBlocked,
  markCloudWorkspaceOutboxRetry,
  markCloudWorkspaceOutboxSucceeded,
  type OutboxInput,
} from '../state/outbox'
import { markProjectPushed } from '../state/settled'
import { readOutgoingPatches } from './outgoing'
import type { RetryTimers } from './retry-timers'

/** Without a list, an answer that reports no conflict has taken everything. */
export function acceptedEntities(
  answer: Partial<PatchAnswer>,
  sent: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  if (!Array.isArray(answer.accepted)) return asList(answer.conflicts).length > 0 ? [] : [...sent]
  const keyOf = ({ entityType, entityId, payloadHash }: Partial<Record<string, unknown>>) =>
    JSON.stringify([entityType, entityId, payloadHash])
  const accepted = new Set(recordList(answer.accepted).map(keyOf))
  return sent.filter((entity) => accepted.has(keyOf({ ...entity })))
}

export interface ProjectPushResult extends Omit<CloudPushOutcome, 'error'> {
  /** The first one. What was not sent stays marked. */
  failure?: unknown
}

/** The cloud objects to what this patch holds; another may pass. */
const isAboutThisPatch = (error: unknown) =>
  error instanceof CloudWorkspaceHttpError && [400, 413, 415, 422].includes(error.status)

export type ProjectPush = ReturnType<typeof createProjectPush>

/** Sends the changes of one project. Both operations belong under the project's lock. */
export function createProjectPush({ client, workspace }: CloudSyncContext, retries: RetryTimers) {
  function noteAnswer(db: SqliteDatabase, operation: CloudWorkspaceOutboxOperation, answer: Partial<PatchAnswer>) {
    const { operationId, projectId, changes, listOrder } = operation
    const accepted = acceptedEntities(answer, cloudWorkspaceOutboxChangesToEntities(projectId, changes))
    const conflicts = recordList(answer.conflicts) as unknown as CloudReportedConflict[]
    const revision = finiteNumber(answer.revision) ?? 0
    const cloudProjectId = asText(answer.cloudProjectId) || operation.cloudProjectId
    inTransaction(db, () => {
      const push = { localProjectId: projectId, cloudProjectId, revision, cursor: asText(answer.cursor) }
      markProjectPushed(db, { ...push, syncedEntities: accepted })
      if (listOrder) noteListOrderOfCloud(db, projectId, listOrder)
      recordCloudWorkspaceConflicts(
        db,
        conflicts.map((conflict) => ({ ...conflict, projectId })),
      )
      markCloudWorkspaceOutboxSucceeded(db, operationId, conflicts.length > 0 ? 'conflict' : 'done')
    })
    return { pushed: accepted.length, conflicts, push: { cloudProjectId, revision } }
  }

  /** The same operation goes out until the cloud has answered it, which applies it once. */
  async function sendOperation(operation: CloudWorkspaceOutboxOperation): Promise<ProjectPushResult> {
    const { operationId, projectId, cloudProjectId, baseRevision, changes, listOrder, writeScope } = operation
    const db = await workspace.ensureWorkspaceDb()
    markCloudWorkspaceOutboxAttempt(db, operationId)
    const request: PatchRequest = {
      schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
      baseRevision,
      operationId,
      changes,
      ...(listOrder && { listOrder }),
      clientTime: nowIso(),
      ownerType: writeScope ? 'team' : 'personal',
      ...(writeScope && { writeScope }),
    }
    try {
      return noteAnswer(db, operation, await client.pushCloudWorkspaceProjectPatch(cloudProjectId, request))
    } catch (error) {
      const message = errorMessage(error, '推送云端作品增量失败')
      if (isPermanentCloudWorkspaceOutboxError(error)) markCloudWorkspaceOutboxBlocked(db, operationId, message)
      else {
        const { nextAttemptAt } = markCloudWorkspaceOutboxRetry(db, operationId, message)
        retries.scheduleWorkspaceCloudOutboxRetry(projectId, nextAttemptAt)
      }
      throw error
    }
  }

  /** Stops at the first failure that would meet the other patches too. */
  async function sendPatches(patches: readonly OutboxInput[], result: ProjectPushResult): Promise<void> {
    const db = await workspace.ensureWorkspaceDb()
    for (const patch of patches) {
      try {
        const sent = await sendOperation(createCloudWorkspaceOutboxOperation(db, patch))
        result.pushed += sent.pushed
        result.conflicts.push(...sent.conflicts)
        result.push = sent.push
      } catch (error) {
        result.failure ??= error
        if (!isAboutThisPatch(error)) return
      }
    }
  }

  /** All that the automatic sync may send. No other operation of the project may be waiting. */
  async function pushDirtyEntities(projectId: string): Promise<ProjectPushResult> {
    const canSendAssociations = supportsChapterAssetAssociations(await client.fetchCloudWorkspaceSyncContract())
    const localFileExists = dataFileExists(workspace.dataDirectory)
    const { patches, deferred } = await workspace.inTurn((db) => {
      const binding = readWorkspaceCloudProjectBinding(db, projectId)
      if (!binding) throw new Error('该作品尚未绑定云端，请先上传到云端')
      return readOutgoingPatches(db, binding, { canSendAssociations, localFileExists })
    })
    const result: ProjectPushResult = { pushed: 0, conflicts: [] }
    await sendPatches(patches, result)
    if (!result.failure && result.conflicts.length === 0) await sendPatches(deferred, result)
    return result
  }

  return { sendOperation, pushDirtyEntities }
}
