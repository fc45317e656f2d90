/*
 * Checks review requests, passes them to the cloud or to the local database, and announces changes
 * to listeners. Comments and member settings need a project bound to a team and go through
 * `production`, while final reviews are written to the project's own database and need no binding.
 * Handlers that change something emit their event after the work has succeeded, so a refused or
 * failed request announces nothing. Errors are thrown to the channel, and a normal answer has the
 * form `{ success: true, result }`.
 */
import { asRecord, asText, isOneOf, scalarText, scalarTextList } from '@shared/values'
import { type ProductionDesk, requireIds, requireTeam } from './desk'
import { createFinalReview, decideFinalReview } from './final-reviews'

const NO_TEAM_COMMENTS = '批注仅支持已绑定的团队云作品'
const NO_TEAM_MEMBERS = '成员配置仅支持已绑定的团队云作品'

/** What members say of each other's versions, what is decided on finished episodes, and who may do what. */
export function registerReviewChannels(desk: ProductionDesk): void {
  const { channels, production, openProject, currentActor, emitTeamProductionEvent } = desk

  // Opens the project and insists on its team binding, throwing `refusal` when there is none. The
  // local `projectId` is returned beside the cloud ids because events are addressed by the local
  // one and cloud calls by the others.
  async function openTeamProject(request: { projectId: string }, refusal: string) {
    const projectId = scalarText(request?.projectId)
    const { binding } = await openProject(projectId)
    return { projectId, ...requireTeam(binding, refusal) }
  }

  channels.handle('teamProductionComments', async (request) => {
    const { cloudProjectId } = await openTeamProject(request, NO_TEAM_COMMENTS)
    const revisionId = scalarText(request.revisionId)
    return { success: true, result: await production.fetchCloudTeamProductionComments(cloudProjectId, revisionId) }
  })

  channels.handle('teamProductionCommentCreate', async (request) => {
    // Refused before the project is opened, so canvas node ids never reach the cloud call below.
    if (scalarText(request?.targetType) === 'canvas_episode') {
      throw new Error('砚舟画布 仅在嵌入式会话内使用，不上传节点 ID 或创建团队画布批注')
    }
    const { projectId, cloudProjectId } = await openTeamProject(request, NO_TEAM_COMMENTS)
    // The request is rebuilt field by field, so extra properties from the page are not sent. A
    // blank `parentId` becomes undefined, which marks a comment that answers no other.
    const result = await production.createCloudTeamProductionComment({
      cloudProjectId,
      revisionId: scalarText(request.revisionId),
      parentId: scalarText(request.parentId) || undefined,
      targetType: scalarText(request.targetType),
      targetId: scalarText(request.targetId),
      anchor: asRecord(request.anchor),
      body: asText(request.body).trim(),
    })
    emitTeamProductionEvent(projectId, 'comment_changed', result)
    return { success: true, result }
  })

  channels.handle('teamProductionCommentUpdate', async (request) => {
    // The ids are checked before the project is opened. `projectId` is not among them, as
    // `openTeamProject` reads it itself.
    const { commentId, status } = requireIds(request, ['commentId', 'status'], '缺少批注 ID 或状态')
    const { projectId, cloudProjectId } = await openTeamProject(request, NO_TEAM_COMMENTS)
    const result = await production.updateCloudTeamProductionComment(cloudProjectId, commentId, status)
    emitTeamProductionEvent(projectId, 'comment_changed', result)
    return { success: true, result }
  })

  channels.handle('teamProductionFinalReviewCreate', async (request) => {
    const { projectId, chapterId } = requireIds(request, ['projectId', 'chapterId'], '缺少审片的作品或分集 ID')
    const { db } = await openProject(projectId)
    const revisionSet = asRecord(request.revisionSet)
    // The submitter is taken from the current actor, not from the request, so a page cannot submit
    // in another member's name.
    const { id } = await currentActor()
    const result = createFinalReview(db, { projectId, chapterId, revisionSet, submittedBy: id })
    emitTeamProductionEvent(projectId, 'final_review_changed', result)
    return { success: true, result }
  })

  channels.handle('teamProductionFinalReviewDecide', async (request) => {
    const { projectId, reviewId } = requireIds(request, ['projectId', 'reviewId'], '缺少作品或审片 ID')
    const { status } = request
    // Only these two outcomes count as a decision. The check also narrows the type of `status`,
    // and it runs before the project is opened.
    if (!isOneOf(status, ['approved', 'needs_changes'])) throw new Error('审片结论只能是通过或需要修改')
    const { db } = await openProject(projectId)
    const decision = { projectId, reviewId, status, note: asText(request.note).trim() }
    const result = decideFinalReview(db, { ...decision, actor: await currentActor() })
    emitTeamProductionEvent(projectId, 'final_review_changed', result)
    return { success: true, result }
  })

  channels.handle('teamProductionMembers', async (request) => {
    // Members belong to the team and not to the project, so the lookup goes by `ownerId`.
    const { ownerId } = await openTeamProject(request, NO_TEAM_MEMBERS)
    return { success: true, result: await production.fetchCloudTeamProductionMembers(ownerId) }
  })

  channels.handle('teamProductionMemberUpdate', async (request) => {
    const { projectId, ownerId } = await openTeamProject(request, NO_TEAM_MEMBERS)
    const { role } = request
    const result = await production.updateCloudTeamProductionMember({
      teamId: ownerId,
      userId: scalarText(request.userId),
      // An empty role takes the member's own away; an absent one says nothing.
      role: role === null || role === '' ? null : scalarText(role),
      disciplines: scalarTextList(request.disciplines),
    })
    emitTeamProductionEvent(projectId, 'collaboration_role_changed', result)
    return { success: true, result }
  })
}
