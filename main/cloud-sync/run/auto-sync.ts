import { failureText } from '@main/channels/envelope'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import type { PublicSession } from '@shared/cloud/types'
import { SYNC_PAUSED, type WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { WorkspaceCloudAutoSyncSummary } from '@shared/cloud-sync/outcomes'
import { errorMessage, isOneOf, trimmedText } from '@shared/values'
import { isCloudWorkspaceProjectArchivedError, isWorkspaceCloudAuthRecoveryError } from '../answers'
import type { CloudSyncContext } from '../context'
import { hasUnfinishedAssetImport } from '../files/import-marks'
import { markWaitingImagePublicationsFailed } from '../images/publications'
import { pullCloudChangesForBoundProject } from '../pull/pull'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  cloudRetryDelay,
  isPermanentCloudWorkspaceOutboxError,
  readActiveCloudWorkspaceOutboxOperation,
} from '../state/outbox'
import { readWorkspaceCloudSyncOverview } from '../state/overview'
import { markProjectCloudArchived, markProjectSyncError, markProjectSyncRecovering } from '../state/project-marks'
import type { ProjectPush } from './push'
import type { RetryTimers } from './retry-timers'
import { emitProjectSyncStatus } from './status'

export interface AutoSyncRequest {
  reason: string
  /** Absent for all projects. */
  projectId?: string
}

const emptySummary = (): WorkspaceCloudAutoSyncSummary => ({
  pulled: 0,
  pushed: 0,
  conflicts: 0,
  skipped: 0,
  errors: [],
  warnings: [],
})

interface AutoSyncParts {
  push: ProjectPush
  retries: RetryTimers
  /** Nothing more comes from a cloud project that is in the recycle bin. */
  stopRealtime(projectId: string): void
}

/** The reason of the one further run that a conflict leads to. */
const AFTER_CONFLICT = 'after-conflict'

/** Keeps bound projects in step with the cloud: reads its changes, then sends those made here. */
export function createAutoSync(context: CloudSyncContext, { push, retries, stopRealtime }: AutoSyncParts) {
  const { channels, cloud, guards, workspace, schedule } = context
  /** Runs in a row that failed, by project. */
  const failures = new Map<string, number>()
  let isStopped = false

  /** Why the project is left out of this run, in a sentence for the user. */
  async function reasonToSkip(
    db: SqliteDatabase,
    binding: WorkspaceCloudProjectBinding | null,
    session: PublicSession | null,
  ): Promise<string | undefined> {
    if (!binding) return '该作品尚未绑定云端，请先上传到云端'
    if (binding.syncMode === 'local-only') return SYNC_PAUSED
    if (!session) return '请先登录砚舟写作账号。'
    // Asked with another account, the cloud would say that there is no such project.
    const isOthers = binding.ownerType === 'personal' && binding.ownerId && binding.ownerId !== session.user.id
    if (isOthers) return '该作品属于另一个账号，请切换账号后再同步。'
    return guards
      .assertCanUseBoundWorkspaceCloudProject(db, binding.localProjectId, '同步')
      .then(() => undefined, errorMessage)
  }

  /** Sends what an earlier run left unanswered. False while its next attempt is not due. */
  async function sendWaitingOperation(db: SqliteDatabase, projectId: string, reason: string): Promise<boolean> {
    const waiting = readActiveCloudWorkspaceOutboxOperation(db, projectId)
    if (!waiting) return true
    if (reason !== 'user-retry' && !readActiveCloudWorkspaceOutboxOperation(db, projectId, { readyOnly: true })) {
      retries.scheduleWorkspaceCloudOutboxRetry(projectId, waiting.nextAttemptAt)
      return false
    }
    await push.resendOperation(waiting)
    return true
  }

  /** Sees to it that the project is tried again, where that can help. Answers the message for the user. */
  function noteFailure(db: SqliteDatabase, projectId: string, error: unknown): string {
    const message = failureText(error, '云端同步失败')
    if (isCloudWorkspaceProjectArchivedError(error)) {
      markProjectCloudArchived(db, projectId, error)
      stopRealtime(projectId)
      return message
    }
    markWaitingImagePublicationsFailed(db, projectId, message)
    // A patch that failed has its own error and its own timer.
    const isNoted = readActiveCloudWorkspaceOutboxOperation(db, projectId)?.status === 'retry'
    if (isWorkspaceCloudAuthRecoveryError(error)) markProjectSyncRecovering(db, projectId)
    else if (!isNoted) markProjectSyncError(db, projectId, message)
    if (isNoted || isPermanentCloudWorkspaceOutboxError(error)) return message
    const attempts = (failures.get(projectId) ?? 0) + 1
    failures.set(projectId, attempts)
    const nextAttempt = new Date(Date.now() + cloudRetryDelay(attempts))
    retries.scheduleWorkspaceCloudOutboxRetry(projectId, nextAttempt.toISOString())
    return message
  }

  async function syncProject(
    db: SqliteDatabase,
    { localProjectId: projectId, cloudProjectId }: WorkspaceCloudProjectBinding,
    reason: string,
    summary: WorkspaceCloudAutoSyncSummary,
  ): Promise<void> {
    const canSend = await sendWaitingOperation(db, projectId, reason)
    const pulled = await pullCloudChangesForBoundProject(context, cloudProjectId)
    summary.pulled += pulled.applied
    summary.conflicts += pulled.conflicts.length
    if (!canSend || isStopped) return
    const pushed = await push.pushDirtyEntities(projectId, { forgetsRefusals: reason === 'user-retry' })
    summary.pushed += pushed.pushed
    summary.conflicts += pushed.conflicts.length
    for (const warning of pushed.heldBack ?? []) summary.warnings.push({ projectId, warning })
    if (pushed.failure) throw pushed.failure
    // The pull of the next run has the cloud's side, and settles them.
    if (pushed.conflicts.length > 0 && reason !== AFTER_CONFLICT) {
      schedule({ reason: AFTER_CONFLICT, projectId, immediate: true })
    }
    failures.delete(projectId)
  }

  /** One project, under its lock. */
  async function runProject(projectId: string, request: AutoSyncRequest, summary: WorkspaceCloudAutoSyncSummary) {
    const db = await workspace.ensureWorkspaceDb()
    if (readProjectTitle(db, projectId) === undefined) return
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    const session = binding?.syncMode === 'active' ? await cloud.getDuskmerePublicSession().catch(() => null) : null
    const skipped = await reasonToSkip(db, binding, session)
    if (skipped || !binding) {
      summary.skipped++
      if (request.projectId && skipped) summary.warnings.push({ projectId, warning: skipped })
      return
    }
    emitProjectSyncStatus(channels, db, { projectId, phase: 'started' })
    try {
      await syncProject(db, binding, request.reason, summary)
      emitProjectSyncStatus(channels, db, { projectId, phase: 'finished' })
      context.afterRuns.get(projectId)?.(db)
    } catch (failure) {
      const error = noteFailure(db, projectId, failure)
      summary.errors.push({ projectId, error })
      emitProjectSyncStatus(channels, db, { projectId, phase: 'failed', error })
    }
  }

  /** After a start or a time without a connection, only what waits here is of interest. */
  async function selectProjects({ reason, projectId }: AutoSyncRequest): Promise<string[]> {
    const named = trimmedText(projectId)
    if (named) return [named]
    const db = await workspace.ensureWorkspaceDb()
    return readWorkspaceCloudSyncOverview(db)
      .projects.filter(({ cloudProjectId }) => cloudProjectId)
      .filter(
        ({ localProjectId, pendingAutomaticEntities, status }) =>
          reason !== 'startup-pending' ||
          pendingAutomaticEntities > 0 ||
          // Its last run was cut short, or failed without a connection.
          isOneOf(status, ['syncing', 'error']) ||
          hasUnfinishedAssetImport(db, localProjectId) ||
          readActiveCloudWorkspaceOutboxOperation(db, localProjectId) !== null,
      )
      .map(({ localProjectId }) => localProjectId)
  }

  return {
    /** Waits for each project's turn. A project that fails is reported and stops no other. */
    async runWorkspaceCloudAutoSyncSerialized(request: AutoSyncRequest): Promise<WorkspaceCloudAutoSyncSummary> {
      const summary = emptySummary()
      for (const projectId of await selectProjects(request)) {
        if (isStopped) break
        await context.withWorkspaceCloudProjectOperationLock(projectId, () => runProject(projectId, request, summary))
      }
      return summary
    },
    /** What is under way ends at its next step. */
    stop() {
      isStopped = true
    },
  }
}
