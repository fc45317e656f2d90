/*
 * Serves the production board of a work: its work items, revisions, leases and comments, and the
 * roles of team members. A request for a work first resolves the member, then opens the work for
 * that member, and only then touches the production or comments service. Most routes come from two
 * builders: `answering` replies with whatever the change returns, and `changing` also announces
 * that same object as a realtime event. Errors thrown by the board's rules are turned into
 * refusals between the two steps. The member routes check the team named in the path instead of
 * opening a work.
 */
import type { CloudProjectRecord, TEAM_PRODUCTION_EVENT_TYPES } from '@shared/cloud-sync/wire'
import { errorCode, errorMessage, trimmedList, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import type { Colleague } from '../sync/production'
import { memberOf, type WorkspaceSync } from '../sync/service'
import { WORKSPACE_SYNC_API } from './workspace-sync'

/**
 * Taken from the shared list of event names, so a misspelt event type in a route below does not
 * compile.
 */
type ProductionEvent = (typeof TEAM_PRODUCTION_EVENT_TYPES)[number]

const PROJECT = `${WORKSPACE_SYNC_API}/projects/:id/collaboration`
const MEMBERS = `${WORKSPACE_SYNC_API}/teams/:team/collaboration-members`

/** What the board's rules refuse is the request's fault, and no reason to repeat it. */
function judged<T>(change: () => T): T {
  // The call is not awaited, so only errors thrown synchronously are caught here. An act that
  // returned a promise would reject past this block.
  try {
    return change()
  } catch (error) {
    // A refusal keeps its own status, and an error that carries a code is passed on unchanged.
    // Only plain errors become a 409.
    if (error instanceof Refusal || errorCode(error)) throw error
    throw new Refusal(409, errorMessage(error), { code: 'CONFLICT' })
  }
}

export function teamProductionRoutes(sync: WorkspaceSync): Route[] {
  const { works, members, comments, production, realtime, accounts, nameOf } = sync

  // A member acts for one team at a time, so a path naming another team is refused with 403 before
  // any member data is read.
  function teamMemberOf(exchange: Exchange, account: Account) {
    const member = memberOf(exchange, account)
    if (member.teamId === exchange.params.team) return member
    throw new Refusal(403, '没有权限查看这个团队的成员', { code: 'FORBIDDEN' })
  }

  // The reader's standing comes from two sources: the role within this work, and the disciplines
  // held with the work's owner. The board is spread last, so a field of the same name there would
  // replace one written here.
  function readBoard(exchange: Exchange, account: Account) {
    const member = memberOf(exchange, account)
    const work = works.open(member, exchange.params.id!)
    return exchange.answer.json({
      projectId: work.localProjectId,
      cloudProjectId: work.cloudProjectId,
      ownerType: work.ownerType,
      ownerId: work.ownerId,
      currentUser: {
        id: account.id,
        name: account.name,
        deviceId: member.deviceId,
        role: 'owner',
        projectRole: members.inWork(work, member),
        disciplines: members.inTeam(work.ownerId, member.userId).disciplines,
      },
      readOnlyReason: '',
      ...production.board(work),
    })
  }

  // The returned object serves twice in `changing`, as the JSON answer and as the event's payload,
  // so it should hold only what everyone on the work may see.
  type Act = (work: CloudProjectRecord, exchange: Exchange, member: Colleague) => object

  /** Answers what `act` makes of the work. */
  const answering = (
    method: Route['method'],
    path: string,
    act: Act,
    afterwards?: (work: CloudProjectRecord, member: Colleague, made: object) => void,
  ) =>
    route(method, path, (exchange, account) => {
      const member = { ...memberOf(exchange, account), name: account.name }
      // Opening stays outside `judged`, so its errors keep their own status instead of turning
      // into a conflict.
      const work = works.open(member, exchange.params.id!)
      const made = judged(() => act(work, exchange, member))
      // Reached only when the act has returned, so a refused change is not announced.
      afterwards?.(work, member, made)
      return exchange.answer.json(made)
    })

  /** The same, and tells the others who have the work open. */
  const changing = (method: Route['method'], path: string, type: ProductionEvent, change: Act) =>
    answering(method, path, change, (work, { deviceId }, changed) =>
      realtime.announce(work, { type, deviceId, payload: { ...changed } }),
    )

  // Adding a revision and renewing leases use `answering` and announce nothing from here, while
  // publishing a revision uses `changing`.
  return [
    route('GET', `${PROJECT}/board`, readBoard),
    changing('POST', `${PROJECT}/work-items`, 'work_item_changed', (work, { request }, member) =>
      production.addWorkItem(work, request.body, member),
    ),
    changing('PATCH', `${PROJECT}/work-items/:item`, 'work_item_changed', (work, { request, params }, member) => {
      // A blank status becomes undefined, which reads as no status sent.
      const status = trimmedText(request.body.status) || undefined
      const { assigneeUserId } = request.body
      // Any string counts as an assignment, even an empty one. With null or no value both assignee
      // fields are left out, so a body with only a status passes on only the status.
      const isAssigned = typeof assigneeUserId === 'string'
      const assignee = isAssigned ? { assigneeUserId, assigneeName: nameOf(assigneeUserId) } : {}
      return production.updateWorkItem(work, params.item!, { status, ...assignee }, member)
    }),
    answering('POST', `${PROJECT}/work-items/:item/revisions`, (work, { request, params }, member) =>
      production.addRevision(work, params.item!, request.body, member),
    ),
    changing('POST', `${PROJECT}/work-items/:item/publish`, 'revision_published', (work, { request, params }, member) =>
      production.publish(work, params.item!, request.body, member),
    ),
    changing('POST', `${PROJECT}/leases/acquire`, 'lease_changed', (work, { request }, member) =>
      production.acquire(work, trimmedText(request.body.resourceKey), member),
    ),
    answering('POST', `${PROJECT}/leases/heartbeat-batch`, (work, { request }, member) =>
      production.heartbeats(work, request.body.leases, member),
    ),
    answering('POST', `${PROJECT}/leases/:lease/heartbeat`, (work, { request, params }, member) =>
      production.heartbeat(work, { ...request.body, leaseId: params.lease }, member),
    ),
    changing('POST', `${PROJECT}/leases/:lease/force-release`, 'lease_changed', (work, { request, params }, member) => {
      // Throws if the release is refused, so the fixed `released: true` below is reached only
      // after it went through.
      production.forceRelease(work, params.lease!, member)
      return { leaseId: params.lease, released: true, force: true, reason: trimmedText(request.body.reason) }
    }),
    changing('DELETE', `${PROJECT}/leases/:lease`, 'lease_changed', (work, { request, params }, member) => ({
      released: production.release(work, { ...request.body, leaseId: params.lease }, member),
      resourceKey: trimmedText(request.body.resourceKey),
    })),
    route('GET', `${PROJECT}/comments`, (exchange, account) => {
      const work = works.open(memberOf(exchange, account), exchange.params.id!)
      return exchange.answer.json({ comments: comments.list(work, exchange.request.query.get('revisionId')) })
    }),
    changing('POST', `${PROJECT}/comments`, 'comment_changed', (work, { request }, member) =>
      comments.add(work, request.body, { id: member.userId, name: member.name }),
    ),
    changing('PATCH', `${PROJECT}/comments/:comment`, 'comment_changed', (work, { request, params }) =>
      comments.setStatus(work, params.comment!, trimmedText(request.body.status)),
    ),
    route('GET', MEMBERS, (exchange, account) => {
      const { teamId } = teamMemberOf(exchange, account)
      // Lists the accounts of this cloud as the team's members, each with its standing in the team
      // spread over id and name.
      const list = accounts().map(({ id, name }) => ({ userId: id, name, ...members.inTeam(teamId, id) }))
      return exchange.answer.json({ members: list })
    }),
    route('PATCH', `${MEMBERS}/:user`, (exchange, account) => {
      const member = teamMemberOf(exchange, account)
      const userId = exchange.params.user!
      // The name doubles as the proof that the user exists, and it is checked before `members.set`
      // so that no role is stored for an unknown id.
      if (!nameOf(userId)) throw new Refusal(404, '团队里没有这位成员', { code: 'NOT_FOUND' })
      const { role, disciplines } = exchange.request.body
      // A blank role is passed on as null. The object is built once, before the loop, so the role
      // is stored a single time however many works are told.
      const changed = {
        userId,
        name: nameOf(userId),
        ...members.set(member, userId, trimmedText(role) || null, trimmedList(disciplines)),
      }
      // A team role bears on all the team's works, so the event goes out once for each work the
      // member can list.
      for (const work of works.list(member, 'team')) {
        realtime.announce(work, { type: 'collaboration_role_changed', deviceId: member.deviceId, payload: changed })
      }
      return exchange.answer.json(changed)
    }),
  ]
}
