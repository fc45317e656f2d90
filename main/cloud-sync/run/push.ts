import { failureText } from '@main/channels/envelope'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { assertSyncActive } from '@shared/cloud-sync/binding'
import { supportsChapterAssetAssociations, WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import type { CloudPushOutcome } from '@shared/cloud-sync/outcomes'
import type { PatchAnswer, PatchRequest } from '@shared/cloud-sync/wire'
import { asText, finiteNumber, nowIso } from '@shared/values'
import { CloudWorkspaceHttpError } from '../answers'
import type { CloudSyncContext } from '../context'
import { noteListOrderOfCloud } from '../entities/list-order'
import { dataFileExists } from '../files/candidates'
import { pullCloudChangesForBoundProject } from '../pull/pull'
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
  readActiveCloudWorkspaceOutboxOperation,
  retireBlockedCloudWorkspaceOutboxOperations,
} from '../state/outbox'
import { markStyleRefused } from '../state/project-marks'
import { markProjectPushed } from '../state/settled'
import { acceptedEntities, reportedConflicts } from './answers'
import { readOutgoingPatches } from './outgoing'
import { createRefusedChanges, isTeamStyle, isTypeRefusal, partsOf } from './refused'
import type { RetryTimers } from './retry-timers'

interface ProjectPushResult extends Omit<CloudPushOutcome, 'error'> {
  /** The first one. What was not sent stays marked. */
  failure?: unknown
  /** Why single records wait for their author. */
  heldBack?: string[]
}

const PUSH_FAILED = '推送云端作品增量失败'
/** After as many refusals in a row, the cloud refuses everything, and no patch is parted any more. */
const MAX_REFUSALS_IN_A_ROW = 8

/** The cloud objects to what this patch holds; another may pass. */
const isAboutThisPatch = (error: unknown) =>
  error instanceof CloudWorkspaceHttpError && [400, 413, 415, 422].includes(error.status)

export type ProjectPush = ReturnType<typeof createProjectPush>

interface PushSteps {
  /** Brings the files of a project to the cloud. Fails when one of them failed, after all were tried. */
  uploadFilesOfProject(projectId: string): Promise<void>
}

/** Sends the changes of one project. All operations belong under the project's lock. */
export function createProjectPush(context: CloudSyncContext, retries: RetryTimers, steps: PushSteps) {
  const { client, workspace } = context
  const refused = createRefusedChanges()
  /** The projects whose cloud has refused their team's style. It is asked again after a start, or when the user asks. */
  const keepingStyle = new Set<string>()

  function noteAnswer(db: SqliteDatabase, operation: CloudWorkspaceOutboxOperation, answer: Partial<PatchAnswer>) {
    const { operationId, projectId, changes, listOrder } = operation
    const accepted = acceptedEntities(answer, cloudWorkspaceOutboxChangesToEntities(projectId, changes))
    const conflicts = reportedConflicts(answer, projectId)
    const revision = finiteNumber(answer.revision) ?? 0
    const cloudProjectId = asText(answer.cloudProjectId) || operation.cloudProjectId
    inTransaction(db, () => {
      const push = { localProjectId: projectId, cloudProjectId, revision, cursor: asText(answer.cursor) }
      markProjectPushed(db, { ...push, syncedEntities: accepted })
      if (listOrder) noteListOrderOfCloud(db, projectId, listOrder)
      recordCloudWorkspaceConflicts(db, conflicts)
      markCloudWorkspaceOutboxSucceeded(db, operationId, conflicts.length > 0 ? 'conflict' : 'done')
      if (isTeamStyle(operation)) markStyleRefused(db, projectId, false)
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
      if (isTeamStyle(operation) && isTypeRefusal(error)) {
        keepingStyle.add(projectId)
        markStyleRefused(db, projectId, true)
        markCloudWorkspaceOutboxSucceeded(db, operationId)
        return { pushed: 0, conflicts: [] }
      }
      const message = failureText(error, PUSH_FAILED)
      if (isPermanentCloudWorkspaceOutboxError(error)) markCloudWorkspaceOutboxBlocked(db, operationId, message)
      else {
        const { nextAttemptAt } = markCloudWorkspaceOutboxRetry(db, operationId, message)
        retries.scheduleWorkspaceCloudOutboxRetry(projectId, nextAttemptAt)
      }
      throw error
    }
  }

  /** Sends what an earlier run left unanswered. What the cloud objects to is still marked, and goes out anew. */
  async function resendOperation(operation: CloudWorkspaceOutboxOperation): Promise<void> {
    await sendOperation(operation).catch((error) => {
      if (!isAboutThisPatch(error)) throw error
    })
  }

  /** Stops at the first failure that would meet the other patches too. */
  async function sendPatches(patches: readonly OutboxInput[], result: ProjectPushResult): Promise<void> {
    const db = await workspace.ensureWorkspaceDb()
    const waiting = [...patches]
    let refusals = 0
    for (let patch = waiting.shift(); patch; patch = waiting.shift()) {
      const operation = createCloudWorkspaceOutboxOperation(db, patch)
      try {
        const sent = await sendOperation(operation)
        refusals = 0
        refused.noteAccepted(patch)
        result.pushed += sent.pushed
        result.conflicts.push(...sent.conflicts)
        if (sent.push) result.push = sent.push
      } catch (error) {
        const isRefusal = isAboutThisPatch(error)
        const mayPart = isRefusal && ++refusals < MAX_REFUSALS_IN_A_ROW && !patch.changes.every(refused.has)
        const parts = mayPart ? partsOf(patch) : []
        if (parts.length > 0) {
          markCloudWorkspaceOutboxSucceeded(db, operation.operationId)
          waiting.unshift(...parts)
          continue
        }
        result.failure ??= error
        if (!isRefusal) return
        refused.noteRefused(patch)
      }
    }
  }

  /** All that the automatic sync may send. No other operation of the project may be waiting. */
  async function pushDirtyEntities(
    projectId: string,
    { dropsMissingFiles = false, forgetsRefusals = false } = {},
  ): Promise<ProjectPushResult> {
    if (forgetsRefusals) {
      refused.forget(projectId)
      keepingStyle.delete(projectId)
    }
    // A file that does not get there only holds back the records that show it.
    const missingFile = await steps.uploadFilesOfProject(projectId).then(
      () => undefined,
      (failure: unknown) => ({ failure }),
    )
    const canSendAssociations = supportsChapterAssetAssociations(await client.fetchCloudWorkspaceSyncContract())
    const localFileExists = dataFileExists(workspace.dataDirectory)
    const { patches, deferred, heldBack } = await workspace.inTurn((db) => {
      const binding = readWorkspaceCloudProjectBinding(db, projectId)
      if (!binding) throw new Error('该作品尚未绑定云端，请先上传到云端')
      assertSyncActive(binding)
      // What they hold is still marked, and goes out anew.
      retireBlockedCloudWorkspaceOutboxOperations(db, projectId)
      return readOutgoingPatches(db, binding, {
        canSendAssociations,
        canSendStyle: !keepingStyle.has(projectId),
        localFileExists,
        dropsMissingFiles,
        isRefused: refused.has,
      })
    })
    const result: ProjectPushResult = { pushed: 0, conflicts: [], heldBack: heldBack.map(({ message }) => message) }
    await sendPatches(patches, result)
    if (!result.failure && result.conflicts.length === 0) await sendPatches(deferred, result)
    return { ...missingFile, ...result }
  }

  /** For the user, who sees the outcome: also what waits for its next attempt goes out now. */
  async function tryPush(projectId: string): Promise<CloudPushOutcome> {
    try {
      const db = await workspace.ensureWorkspaceDb()
      assertSyncActive(readWorkspaceCloudProjectBinding(db, projectId))
      const waiting = readActiveCloudWorkspaceOutboxOperation(db, projectId)
      if (waiting) await resendOperation(waiting)
      // After a conflict the project is read from the beginning; on top of nothing, every edit would be another one.
      const binding = readWorkspaceCloudProjectBinding(db, projectId)
      if (binding?.cloudRevision === 0) await pullCloudChangesForBoundProject(context, binding.cloudProjectId)
      const {
        failure,
        heldBack: _,
        ...result
      } = await pushDirtyEntities(projectId, {
        dropsMissingFiles: true,
        forgetsRefusals: true,
      })
      return failure ? { ...result, error: failureText(failure, PUSH_FAILED) } : result
    } catch (error) {
      return { pushed: 0, conflicts: [], error: failureText(error, PUSH_FAILED) }
    }
  }

  return { resendOperation, pushDirtyEntities, tryPush }
}
