/*
 * Creates and updates the work items of the production board. Creation needs a team binding,
 * whereas an update goes to the cloud for a bound project and to the local database for others. An
 * update is first read into a `Wish`, which `settleWish` then checks against the stage of the
 * stored item, so both routes obey the same rules. An event follows once the change has succeeded.
 */
import { isReviewStatus, type TeamProductionActor } from '@shared/cloud-sync/production'
import { asList, scalarText } from '@shared/values'
import { type ProductionDesk, requireIds, requireTeam } from './desk'
import { requireWorkItem, updateLocalTeamProductionWorkItem } from './work-items'

interface Wish {
  status?: string
  /** '' for nobody. */
  assigneeUserId?: string
}

/** Canvas and final review are only scheduled: who has them decides their status. */
function settleWish(stage: string, { status, assigneeUserId }: Wish): Wish {
  if (stage === 'canvas' || stage === 'final_review') {
    // Compared with undefined and not tested for truth, because '' is a real request to release
    // the item.
    if (assigneeUserId !== undefined) return { status: assigneeUserId ? 'assigned' : 'todo', assigneeUserId }
    if (status) throw new Error('画布与审片工作单只用于排班，只能领取、释放或转派')
  } else if (status && isReviewStatus(status)) {
    throw new Error('画布与审片以外的工作单不能进入审片决策状态')
  }
  return { status, assigneeUserId }
}

/** An absent assignee stays, null asks for nobody, and "self" stands for whoever acts. */
function readAssignee(requested: unknown, actor: TeamProductionActor): string | undefined {
  // Only undefined means no change. Anything else is read as an id, so null must not be caught
  // here.
  if (requested === undefined) return undefined
  const id = scalarText(requested)
  return id === 'self' ? actor.id : id
}

export function registerWorkItemChannels(desk: ProductionDesk): void {
  const { channels, production, guards, openProject, currentActor, emitTeamProductionEvent } = desk

  channels.handle('teamProductionWorkItemCreate', async (request) => {
    const names = ['projectId', 'chapterId', 'stage', 'targetType', 'targetId', 'resourceKey'] as const
    const { projectId, ...target } = requireIds(request, names, '缺少团队制作工作单目标信息')
    const { db, binding } = await openProject(projectId)
    const { cloudProjectId } = requireTeam(binding, '动态工作单仅支持已绑定的团队云作品')
    // The guard runs before the cloud is asked to create anything, so a refusal leaves no item
    // behind.
    await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '创建团队制作工作单')
    const result = await production.createCloudTeamProductionWorkItem({
      cloudProjectId,
      ...target,
      title: scalarText(request.title),
      inputVersions: asList(request.inputVersions),
    })
    emitTeamProductionEvent(projectId, 'work_item_changed', result)
    return { success: true, result }
  })

  channels.handle('teamProductionWorkItemUpdate', async (request) => {
    const { projectId, workItemId } = requireIds(request, ['projectId', 'workItemId'], '缺少作品或工作单 ID')
    const { db, binding } = await openProject(projectId)
    const actor = await currentActor()
    // A blank status counts as not given. The assignee keeps the difference between absent and
    // empty, on which `settleWish` relies.
    const wish = {
      status: scalarText(request.status) || undefined,
      assigneeUserId: readAssignee(request.assigneeUserId, actor),
    }

    async function updateInCloud(cloudProjectId: string) {
      await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '更新团队制作工作单')
      // The item is fetched for its current stage, which decides what the wish may ask for. An
      // item the cloud no longer lists is refused.
      const { workItems } = await production.fetchCloudTeamProductionBoard(cloudProjectId)
      const item = workItems.find(({ id }) => id === workItemId)
      if (!item) throw new Error('团队制作工作单不存在')
      const reason = scalarText(request.reason) || undefined
      const update = { ...settleWish(item.stage, wish), reason }
      return production.updateCloudTeamProductionWorkItem({ cloudProjectId, workItemId, ...update })
    }

    function updateHere() {
      const item = requireWorkItem(db, projectId, workItemId)
      const settled = settleWish(item.stage, wish)
      // The default applies only to undefined, so '' stays '' and is not replaced by the present
      // assignee.
      const { assigneeUserId = item.assigneeUserId } = settled
      // Only the acting user's name is known here, and another's must not stay beside a new id.
      const kept = assigneeUserId === item.assigneeUserId ? item.assigneeName : ''
      // With u2 acting on an item of u1: taking it stores u2's name, passing it to u3 stores an
      // empty name, and changing only the status keeps the name of u1.
      const assigneeName = assigneeUserId === actor.id ? actor.name : kept
      return updateLocalTeamProductionWorkItem(db, { projectId, workItemId, ...settled, assigneeName, actor })
    }

    // Both routes throw on refusal, so the event below is sent only for a change that was made.
    const result = binding ? await updateInCloud(binding.cloudProjectId) : updateHere()
    emitTeamProductionEvent(projectId, 'work_item_changed', result)
    return { success: true, result }
  })
}
