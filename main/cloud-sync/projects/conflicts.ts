import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapter } from '@main/workspace/chapters'
import type { AnswerOf, RequestOf } from '@shared/channels'
import { isWritten } from '@shared/chapters/plan-text'
import { requiresExplicitCanonicalChapterSync } from '@shared/cloud-sync/binding'
import { type CloudWorkspaceConflict, isLocalConflictId } from '@shared/cloud-sync/conflicts'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudPushOutcome } from '@shared/cloud-sync/outcomes'
import { isOneOf, trimmedText } from '@shared/values'
import { backUpBeforeCloudSync } from '../backup'
import { sendCanonicalChapter } from '../chapters/send-chapter'
import type { CloudSyncContext } from '../context'
import { applyWorkspaceEntityPatches } from '../pull/apply'
import { isTeamDrama } from '../pull/episode-items'
import { keepDeletedChapters, keepReplacedTexts } from '../pull/replaced-text'
import { assertFitsNumbersOfTeam, pagePatchOfNumbers, readNumbering, settleNumbers } from '../pull/settled-numbers'
import { reportedConflicts } from '../run/answers'
import type { ProjectPush } from '../run/push'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  markCloudWorkspaceConflictsResolved,
  type ProjectConflict,
  readOpenCloudWorkspaceConflict,
  readOpenCloudWorkspaceConflicts,
  recordCloudWorkspaceConflicts,
  remoteSideOf,
} from '../state/conflicts'
import { readSyncRow } from '../state/dirty'
import { readWorkspaceCloudSyncOverview } from '../state/overview'
import { markBoundProjectPulled, markProjectPushed } from '../state/settled'

/** "copy" is "remote", with the local text kept under a name of its own. */
type Resolution = 'local' | 'remote' | 'copy'

type Settled = { resolved: number; localPush?: CloudPushOutcome } | { newer: ProjectConflict[] }

/** What the cloud has of the record by now, and since when. */
interface CloudSide {
  entity: WorkspaceCloudEntity
  revision: number
}

export function createConflictResolution(context: CloudSyncContext, push: ProjectPush) {
  const { client, guards, workspace } = context

  async function assertMayKeepLocal(
    db: SqliteDatabase,
    projectId: string,
    conflicts: readonly CloudWorkspaceConflict[],
  ) {
    await guards.assertCanUseLocalResolutionForCloudProject(db, projectId)
    if (!conflicts.some(({ entityType }) => entityType === 'chapter')) return
    await guards.assertCanWriteCanonicalChapter(db, projectId)
  }

  /** The cloud hears of the conflicts that it has reported itself. */
  async function tellCloud(
    db: SqliteDatabase,
    projectId: string,
    conflicts: readonly CloudWorkspaceConflict[],
    resolution: 'local' | 'remote',
  ): Promise<Map<string, CloudSide> | ProjectConflict[]> {
    const sides = new Map<string, CloudSide>()
    for (const { id } of conflicts.filter((conflict) => !isLocalConflictId(conflict.id))) {
      const answer = await client.resolveCloudWorkspaceConflict(id, { resolution })
      const newer = reportedConflicts(answer, projectId)
      if (newer.length > 0) {
        recordCloudWorkspaceConflicts(db, newer)
        return newer
      }
      const { entity, revision = 0, cloudProjectId = '' } = answer
      if (!entity) continue
      const localized = { ...entity, projectId }
      if (resolution === 'remote') sides.set(id, { entity: localized, revision })
      else if (cloudProjectId && revision) {
        const pushed = { localProjectId: projectId, cloudProjectId, revision, cursor: '', syncedEntities: [localized] }
        markProjectPushed(db, pushed)
      }
    }
    return sides
  }

  function takeCloudSide(
    projectId: string,
    conflicts: readonly CloudWorkspaceConflict[],
    sides: ReadonlyMap<string, CloudSide>,
    asCopy: boolean,
  ) {
    return workspace.writeRecords((db) => {
      const { cloudProjectId = '', cloudRevision = 0 } = readWorkspaceCloudProjectBinding(db, projectId) ?? {}
      const open = conflicts.filter(({ id }) => readOpenCloudWorkspaceConflict(db, id))
      const numbering = readNumbering(db, projectId)
      const revisions = new Map<string, number>()
      const entities = open.map((conflict) => {
        const side = sides.get(conflict.id)
        revisions.set(entityKey(conflict), side?.revision || cloudRevision)
        const entity = remoteSideOf(conflict, side?.entity)
        const remotePayloadHash = side ? entity.payloadHash : readSyncRow(db, projectId, conflict)?.lastRemoteHash
        return { ...entity, ...(remotePayloadHash && { remotePayloadHash }) }
      })
      const isKept = ({ entityType, deleted }: WorkspaceCloudEntity) => asCopy && deleted && entityType === 'chapter'
      const taken = entities.filter((entity) => !isKept(entity))
      const kept = [
        ...keepReplacedTexts(db, projectId, taken, { asCopy }),
        ...keepDeletedChapters(
          db,
          projectId,
          entities.filter(isKept).map(({ entityId }) => entityId),
        ),
      ]
      const incoming = { localProjectId: projectId, cloudProjectId, revision: cloudRevision, entities: taken }
      const { patch } = applyWorkspaceEntityPatches(db, incoming, (written) => {
        for (const entity of written) {
          const revision = revisions.get(entityKey(entity)) ?? cloudRevision
          const pulled = { localProjectId: projectId, cloudProjectId, revision, cursor: '', appliedEntities: [entity] }
          // Other changes may lie between the project's position and this revision.
          markBoundProjectPulled(db, { ...pulled, advanceProjectRevision: false })
        }
      })
      markCloudWorkspaceConflictsResolved(
        db,
        open.map(({ id }) => id),
        'remote',
      )
      // A copy leaves its number to the others.
      const moved = isTeamDrama(db, projectId) ? settleNumbers(db, projectId, numbering) : []
      return { resolved: open.length, patches: [patch, ...kept, ...pagePatchOfNumbers(db, projectId, moved)] }
    })
  }

  /** What is marked goes with the push that follows; the text of a team's chapters waits for its publication. */
  async function markLocalSide(db: SqliteDatabase, conflicts: readonly CloudWorkspaceConflict[]): Promise<[]> {
    const ids = conflicts.map(({ id }) => id)
    markCloudWorkspaceConflictsResolved(db, ids, 'local')
    return []
  }

  /** The text of one chapter becomes the team's. When the cloud's has changed again, nothing is settled. */
  async function sendLocalSide(
    db: SqliteDatabase,
    conflicts: readonly CloudWorkspaceConflict[],
  ): Promise<ProjectConflict[]> {
    for (const { projectId, entityType, entityId, remotePayload, remoteDeleted } of conflicts) {
      const binding = readWorkspaceCloudProjectBinding(db, projectId)
      const own =
        entityType === 'chapter' && requiresExplicitCanonicalChapterSync(binding)
          ? readStoredChapter(db, projectId, entityId)
          : undefined
      if (own && !isWritten(own) && isWritten(remotePayload))
        throw new Error(`“${own.title}”正文为空，不能覆盖团队正式稿`)
      if (own && remoteDeleted) assertFitsNumbersOfTeam(db, projectId, entityId)
      const newer = own ? await sendCanonicalChapter(context, projectId, entityId) : []
      if (newer.length > 0) return newer
    }
    return markLocalSide(db, conflicts)
  }

  /** `conflicts` are open, and of one project, whose lock is held. */
  async function settle(
    db: SqliteDatabase,
    conflicts: readonly CloudWorkspaceConflict[],
    resolution: Resolution,
    keepLocal: (db: SqliteDatabase, conflicts: readonly CloudWorkspaceConflict[]) => Promise<ProjectConflict[]>,
  ): Promise<Settled> {
    const projectId = conflicts[0]?.projectId
    if (!projectId) return { resolved: 0 }
    if (resolution !== 'local') await backUpBeforeCloudSync(context)
    const sides = await tellCloud(db, projectId, conflicts, resolution === 'local' ? 'local' : 'remote')
    if (Array.isArray(sides)) return { newer: sides }
    if (resolution !== 'local') {
      const { resolved } = await takeCloudSide(projectId, conflicts, sides, resolution === 'copy')
      return { resolved }
    }
    const newer = await keepLocal(db, conflicts)
    return newer.length > 0 ? { newer } : { resolved: conflicts.length, localPush: await push.tryPush(projectId) }
  }

  const overviewOf = readWorkspaceCloudSyncOverview
  const refusalOf = (db: SqliteDatabase, { newer: conflicts }: { newer: ProjectConflict[] }) => ({
    success: false as const,
    error: '云端版本已变化，请重新处理冲突',
    result: { conflicts, overview: overviewOf(db) },
  })

  return {
    async resolveConflict(
      request: RequestOf<'resolveWorkspaceCloudConflict'>,
    ): Promise<AnswerOf<'resolveWorkspaceCloudConflict'>> {
      const { resolution } = request
      if (!isOneOf(resolution, ['local', 'remote', 'copy'])) {
        throw new Error('冲突处理方式必须是 local、remote 或 copy')
      }
      const db = await workspace.ensureWorkspaceDb()
      const readConflict = () => readOpenCloudWorkspaceConflict(db, trimmedText(request.conflictId))
      const projectId = readConflict()?.projectId
      if (!projectId) return { success: true, result: { resolved: false, overview: overviewOf(db) } }
      return context.withWorkspaceCloudProjectOperationLock(projectId, async () => {
        const conflict = readConflict()
        const conflicts = conflict ? [conflict] : []
        if (resolution === 'local') await assertMayKeepLocal(db, projectId, conflicts)
        const settled = await settle(db, conflicts, resolution, sendLocalSide)
        if ('newer' in settled) return refusalOf(db, settled)
        return { success: true, result: { ...settled, resolved: settled.resolved > 0, overview: overviewOf(db) } }
      })
    },

    async resolveProjectConflicts(
      request: RequestOf<'resolveWorkspaceCloudProjectConflicts'>,
    ): Promise<AnswerOf<'resolveWorkspaceCloudProjectConflicts'>> {
      const projectId = trimmedText(request.projectId)
      const { resolution } = request
      if (!projectId) throw new Error('缺少本地项目 ID')
      if (!isOneOf(resolution, ['local', 'remote'])) throw new Error('冲突处理方式必须是 local 或 remote')
      return context.withWorkspaceCloudProjectOperationLock(projectId, async () => {
        const db = await workspace.ensureWorkspaceDb()
        const conflicts = readOpenCloudWorkspaceConflicts(db, projectId)
        if (resolution === 'local') await assertMayKeepLocal(db, projectId, conflicts)
        const settled = await settle(db, conflicts, resolution, markLocalSide)
        if ('newer' in settled) return refusalOf(db, settled)
        return { success: true, result: { ...settled, overview: overviewOf(db) } }
      })
    },
  }
}
