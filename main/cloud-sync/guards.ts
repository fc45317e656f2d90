// What the signed-in user may do with a team's project at this moment. Each guard passes in silence, or fails with a
// sentence for the user.
import { failureText } from '@main/channels/envelope'
import type { CloudClient } from '@main/cloud/client'
import { duskmereLoginRequiredError } from '@main/cloud/errors'
import type { SqliteDatabase } from '@main/support/sqlite'
import { isOfLeftTeam } from '@shared/cloud/project-sync'
import { normalizeScopeId } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { requiresExplicitCanonicalChapterSync, type WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import { asRecord, recordList, trimmedText } from '@shared/values'
import type { WorkspaceSyncClient } from './client'
import { readWorkspaceCloudProjectBinding } from './state/binding'
import { markProjectCloudRestored } from './state/project-marks'

/** As long as this, a manager or leader goes on writing while the cloud is out of reach. */
export const OFFLINE_AUTHORITY_MAX_AGE_MS = 12 * 3_600_000

const WRITING_ROLES = ['project_manager', 'leader']

interface TeamProjectAuthority {
  projectRole: string
  userId: string
  teamId: string
  cloudProjectId: string
}

interface TeamCloudGuardDeps extends Pick<WorkspaceSyncClient, 'bootstrapCloudWorkspaceSync'> {
  cloud: Pick<CloudClient, 'getDuskmerePublicSession' | 'activeWorkspaceTeamId'>
  fetchCloudTeamProductionBoard(cloudProjectId: string): Promise<unknown>
}

export type TeamCloudGuards = ReturnType<typeof createTeamCloudGuards>

function otherTeamError(ownerId: string, session: PublicSession): Error {
  const owner = session.memberships.find(({ teamId }) => normalizeScopeId(teamId) === ownerId)
  const text = owner?.teamName ? `当前正式正文属于团队「${owner.teamName}」` : '当前正式正文不属于当前激活团队'
  return new Error(`${text}，请先在顶部切换到该团队后再编辑`)
}

export function createTeamCloudGuards(deps: TeamCloudGuardDeps) {
  const { cloud, fetchCloudTeamProductionBoard, bootstrapCloudWorkspaceSync } = deps
  const authorities = new Map<string, TeamProjectAuthority & { verifiedAt: number }>()

  const readCachedTeamProjectRole = (localProjectId: string) => authorities.get(localProjectId)

  /** Whoever reads a project's board notes what it says of the user. */
  function cacheTeamProjectAuthority(localProjectId: string, cloudProjectId: string, board: unknown): string {
    const { currentUser, ownerId } = asRecord(board)
    const { projectRole, id } = asRecord(currentUser)
    const authority = {
      projectRole: trimmedText(projectRole),
      userId: normalizeScopeId(id),
      teamId: normalizeScopeId(ownerId),
      cloudProjectId,
    }
    authorities.set(localProjectId, { ...authority, verifiedAt: Date.now() })
    return authority.projectRole
  }

  function isKnownToWrite(binding: WorkspaceCloudProjectBinding, session: PublicSession): boolean {
    const known = authorities.get(binding.localProjectId)
    return (
      known !== undefined &&
      WRITING_ROLES.includes(known.projectRole) &&
      Date.now() - known.verifiedAt <= OFFLINE_AUTHORITY_MAX_AGE_MS &&
      known.userId === normalizeScopeId(session.user.id) &&
      known.teamId === normalizeScopeId(binding.ownerId) &&
      known.cloudProjectId === binding.cloudProjectId
    )
  }

  /** Before a team's formal text is written. `forceRefresh` asks the cloud even when the role is known. */
  async function assertCanWriteCanonicalChapter(
    db: SqliteDatabase,
    localProjectId: string,
    { forceRefresh = false } = {},
  ): Promise<void> {
    const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
    if (!binding || !requiresExplicitCanonicalChapterSync(binding)) return
    const { cloudProjectId } = binding
    const session = await cloud.getDuskmerePublicSession()
    if (!session) throw duskmereLoginRequiredError('unknown')
    const active = normalizeScopeId(session.activeTeamId)
    const owner = normalizeScopeId(binding.ownerId)
    if (!active || active !== owner) throw otherTeamError(owner, session)
    if (!forceRefresh && isKnownToWrite(binding, session)) return

    const board = await fetchCloudTeamProductionBoard(cloudProjectId).catch((cause) => {
      const reason = ['无法确认项目经理权限，团队正式正文保持只读。', failureText(cause, '')].filter(Boolean)
      throw new Error(reason.join(' '), { cause })
    })
    if (WRITING_ROLES.includes(cacheTeamProjectAuthority(localProjectId, cloudProjectId, board))) return
    throw new Error('当前为团队正式正文，仅项目经理或组长可编辑')
  }

  /** Whoever has left the team can't switch to it any more, and goes on with the work as with one of his own. */
  async function readTeamBinding(db: SqliteDatabase, localProjectId: string) {
    const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
    if (binding?.ownerType !== 'team') return undefined
    return isOfLeftTeam(binding, await cloud.getDuskmerePublicSession()) ? undefined : binding
  }

  /** Before text of the project is written on the author's behalf. */
  async function assertTeamTextWritable(db: SqliteDatabase, localProjectId: string): Promise<void> {
    if (await readTeamBinding(db, localProjectId)) await assertCanWriteCanonicalChapter(db, localProjectId)
  }

  /** Nobody tells this machine that a teammate has taken a work out of the recycle bin. */
  async function isStillArchived(
    db: SqliteDatabase,
    { cloudProjectId, syncStatus }: WorkspaceCloudProjectBinding,
  ): Promise<boolean> {
    if (syncStatus !== 'archived') return false
    const { projects } = await bootstrapCloudWorkspaceSync({ ownerType: 'team' }).catch(() => ({ projects: [] }))
    const isListed = recordList(projects).some((work) => work.cloudProjectId === cloudProjectId && !work.deletedAt)
    if (isListed) markProjectCloudRestored(db, cloudProjectId)
    return !isListed
  }

  /** Before any cloud operation on a team's project. `action` completes the sentence "switch to the team, then …". */
  async function assertCanUseBoundWorkspaceCloudProject(
    db: SqliteDatabase,
    localProjectId: string,
    action = '操作团队云作品',
  ): Promise<void> {
    const binding = readWorkspaceCloudProjectBinding(db, localProjectId)
    if (binding?.ownerType !== 'team') return
    if (await isStillArchived(db, binding)) throw new Error('该团队云作品已移到回收站，请恢复后再继续。')
    const active = await cloud.activeWorkspaceTeamId()
    if (!active || active !== binding.ownerId) throw new Error(`请先在账号设置里切换到该作品所属团队，再${action}。`)
  }

  /** Before a long task that belongs to the account and team in which it was started. */
  async function assertProjectInScope(
    db: SqliteDatabase,
    localProjectId: string,
    scope: { teamId?: string | null },
  ): Promise<void> {
    const binding = await readTeamBinding(db, localProjectId)
    if (!binding) return
    if (binding.ownerId === scope.teamId && !(await isStillArchived(db, binding))) return
    throw new Error('请切换到该作品所属团队，或先恢复已归档项目')
  }

  return {
    readTeamBinding,
    assertProjectInScope,
    readCachedTeamProjectRole,
    cacheTeamProjectAuthority,
    assertTeamTextWritable,
    assertCanWriteCanonicalChapter,
    assertCanUseBoundWorkspaceCloudProject,
    assertCanUseLocalResolutionForCloudProject: (db: SqliteDatabase, localProjectId: string) =>
      assertCanUseBoundWorkspaceCloudProject(db, localProjectId, '处理同步确认'),
  }
}
