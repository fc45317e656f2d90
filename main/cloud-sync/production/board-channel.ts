/*
 * Answers the board request for a single project. A project without a team binding is read from
 * the local database alone. A bound one passes the guard and the capability check, then the
 * cloud's board is fetched, its records are stored locally and the two are merged. When the cloud
 * cannot serve the board or its records cannot be stored, the local board is returned with
 * cloudReady false and a sentence that says why.
 */
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { TeamProductionBoard } from '@shared/cloud-sync/production'
import { errorMessage } from '@shared/values'
import { isCloudWorkspaceProjectArchivedError } from '../answers'
import { markProjectCloudArchived } from '../state/project-marks'
import { type BoardDescription, cacheTeamProductionBoardSnapshot, readTeamProductionBoard } from './board'
import type { TeamProductionCapability } from './client'
import { type ProductionDesk, requireIds } from './desk'
import { readFinalReviews } from './final-reviews'
import { readTeamProductionDrafts } from './revisions'

const LOCAL_BOARD = {
  ownerType: 'local',
  cloudReady: true,
  collaborationProtocolVersion: 1,
  readOnlyReason: '当前作品尚未绑定团队云；制作台仅在本机生效。',
} as const

const ARCHIVED = '该团队云作品已移到回收站；本机副本已保留，恢复后可继续团队协作。'
const NOT_UPGRADED = '云端团队协作功能待升级；领取与转派暂时不可用，本机画布不受影响。'
const UNREACHABLE = '团队云暂时不可达；领取与转派暂时不可用，本机画布仍可独立编辑和保存。'
const NOT_CACHED = '团队云已连接，但本机排班缓存更新失败；本机画布仍可独立编辑，领取与转派暂时不可用。'

export function registerBoardChannel(desk: ProductionDesk): void {
  const { channels, workspace, production, guards, managedLeases, openProject, currentActor } = desk

  async function readTargets(projectId: string) {
    // This doubles as the gate for the request: a missing project or one of another kind throws.
    // The handler calls it before its try, so such an error reaches the page and is not turned
    // into an offline board.
    const snapshot = await workspace.readProject(projectId)
    if (!snapshot) throw new Error('团队制作作品不存在')
    const { projectKind } = snapshot.project
    if (projectKind !== 'short-drama') throw new Error('团队制作台第一版仅支持短剧项目')
    return { ...snapshot.workspace, projectKind }
  }

  /** The project is read anew each time: it may have been deleted while the cloud was asked. */
  async function readLocalBoard(projectId: string, description: BoardDescription): Promise<TeamProductionBoard> {
    const targets = await readTargets(projectId)
    const actor = await currentActor()
    const { db } = await openProject(projectId)
    return readTeamProductionBoard(db, projectId, targets, actor, description)
  }

  // The version stays 0 unless a capability was read, as when the cloud could not be asked.
  const describe = ({ cloudProjectId, ownerId }: WorkspaceCloudProjectBinding, protocolVersion = 0) =>
    ({ cloudProjectId, ownerType: 'team', ownerId, collaborationProtocolVersion: protocolVersion }) as const

  async function readCloudBoard(
    binding: WorkspaceCloudProjectBinding,
    { protocolVersion }: TeamProductionCapability,
  ): Promise<TeamProductionBoard> {
    const { localProjectId, cloudProjectId } = binding
    const board = await production.fetchCloudTeamProductionBoard(cloudProjectId)
    const described = describe(binding, protocolVersion)
    guards.cacheTeamProjectAuthority(localProjectId, cloudProjectId, board)
    const { workItems, leases, revisions = [], currentUser } = board
    const actor = await currentActor()
    const { db, binding: current } = await openProject(localProjectId)
    // Deleted while the cloud was asked.
    if (!current) throw new Error('团队制作作品不存在')
    // From here on a failure no longer loses the request: the local board is shown with the
    // reason. The fetch above lies outside, so its errors go to the handler's own fallback.
    try {
      for (const lease of leases) {
        // Both user and device must match, since the same person may hold a lease on another
        // machine, which is not this one's to renew.
        const isOwn = lease.holderUserId === currentUser.id && lease.deviceId === currentUser.deviceId
        // The pages that edit text and canvas keep their leases themselves.
        if (isOwn && !/^(?:chapter|canvas):/.test(lease.resourceKey)) {
          managedLeases.manageCloudLease(localProjectId, cloudProjectId, lease)
        }
      }
      // The snapshot is stored in one transaction, so if it throws, the local board read in the
      // catch still shows the rows from before.
      cacheTeamProductionBoardSnapshot(db, { workItems, leases, revisions }, localProjectId)
    } catch (error) {
      const readOnlyReason = `${NOT_CACHED} ${errorMessage(error)}`
      return readLocalBoard(localProjectId, { ...described, cloudReady: false, readOnlyReason })
    }
    // The order of the spreads decides: the cloud's board comes first, so the local project id,
    // the binding's owner and the local drafts and reviews replace anything it carries under those
    // names.
    return {
      ...board,
      revisions,
      readOnlyReason: board.readOnlyReason ?? '',
      ...described,
      projectId: localProjectId,
      cloudReady: true,
      // These two live on this machine alone.
      drafts: readTeamProductionDrafts(db, localProjectId, actor.id),
      finalReviews: readFinalReviews(db, localProjectId),
    }
  }

  async function readTeamBoard(binding: WorkspaceCloudProjectBinding): Promise<TeamProductionBoard> {
    const { localProjectId } = binding
    const { db } = await openProject(localProjectId)
    // Runs before the capability is read and the board is fetched; a refusal here ends up in
    // readBoardWithoutCloud like any other cloud error.
    await guards.assertCanUseBoundWorkspaceCloudProject(db, localProjectId, '打开团队制作台')
    const capability = await production.readTeamProductionCloudCapability()
    if (capability.ready) return readCloudBoard(binding, capability)
    const described = describe(binding, capability.protocolVersion)
    return readLocalBoard(localProjectId, { ...described, cloudReady: false, readOnlyReason: NOT_UPGRADED })
  }

  /** What ails the cloud is the board's business, not a failure of the request. */
  async function readBoardWithoutCloud(projectId: string, error: unknown): Promise<TeamProductionBoard> {
    const { db, binding } = await openProject(projectId)
    // The binding is read again because it may have gone in the meantime; without one there is no
    // team board to describe, so the first error goes on.
    if (!binding) throw error
    // Either sign is enough: the status stored earlier, or the answer that has just come back.
    // Both lead to the mark below and to the archived sentence in place of the unreachable one.
    const isArchived = binding.syncStatus === 'archived' || isCloudWorkspaceProjectArchivedError(error)
    if (isArchived) markProjectCloudArchived(db, projectId, error)
    const readOnlyReason = isArchived ? ARCHIVED : `${UNREACHABLE} ${errorMessage(error)}`
    return readLocalBoard(projectId, { ...describe(binding), cloudReady: false, readOnlyReason })
  }

  channels.handle('teamProductionBoard', async (request) => {
    const { projectId } = requireIds(request, ['projectId'], '缺少本地项目 ID')
    await readTargets(projectId)
    const { binding } = await openProject(projectId)
    if (!binding) return { success: true, result: await readLocalBoard(projectId, LOCAL_BOARD) }
    try {
      return { success: true, result: await readTeamBoard(binding) }
    } catch (error) {
      // If the fallback fails too, the page gets the error that started it, not the one from the
      // fallback.
      const result = await readBoardWithoutCloud(projectId, error).catch(() => {
        throw error
      })
      return { success: true, result }
    }
  })
}
