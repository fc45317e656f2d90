import type { CloudProjectRecord, TEAM_PRODUCTION_EVENT_TYPES } from '@shared/cloud-sync/wire'
import { trimmedList, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import type { Exchange, Route } from '../route'
import type { Account } from '../state'
import { memberOf, type WorkspaceSync } from '../sync/service'
import { WORKSPACE_SYNC_API } from './workspace-sync'

type ProductionEvent = (typeof TEAM_PRODUCTION_EVENT_TYPES)[number]

const PROJECT = `${WORKSPACE_SYNC_API}/projects/:id/collaboration`
const MEMBERS = `${WORKSPACE_SYNC_API}/teams/:team/collaboration-members`

export function teamProductionRoutes({ works, members, comments, realtime, accounts, nameOf }: WorkspaceSync): Route[] {
  function teamMemberOf(exchange: Exchange, account: Account) {
    const member = memberOf(exchange, account)
    if (member.teamId === exchange.params.team) return member
    throw new Refusal(403, '没有权限查看这个团队的成员', { code: 'FORBIDDEN' })
  }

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
      workItems: [],
      leases: [],
      revisions: [],
    })
  }

  /** Answers what `change` makes of the work, and tells the others who have it open. */
  const changing =
    (type: ProductionEvent, change: (work: CloudProjectRecord, exchange: Exchange, account: Account) => object) =>
    (exchange: Exchange, account: Account) => {
      const member = memberOf(exchange, account)
      const work = works.open(member, exchange.params.id!)
      const changed = change(work, exchange, account)
      realtime.announce(work, { type, deviceId: member.deviceId, payload: { ...changed } })
      return exchange.answer.json(changed)
    }

  return [
    { method: 'GET', path: `${PROJECT}/board`, handle: readBoard },
    {
      method: 'GET',
      path: `${PROJECT}/comments`,
      handle(exchange, account) {
        const work = works.open(memberOf(exchange, account), exchange.params.id!)
        return exchange.answer.json({ comments: comments.list(work, exchange.request.query.get('revisionId')) })
      },
    },
    {
      method: 'POST',
      path: `${PROJECT}/comments`,
      handle: changing('comment_changed', (work, { request }, account) => comments.add(work, request.body, account)),
    },
    {
      method: 'PATCH',
      path: `${PROJECT}/comments/:comment`,
      handle: changing('comment_changed', (work, { request, params }) =>
        comments.setStatus(work, params.comment!, trimmedText(request.body.status)),
      ),
    },
    {
      method: 'GET',
      path: MEMBERS,
      handle(exchange, account) {
        const { teamId } = teamMemberOf(exchange, account)
        const list = accounts().map(({ id, name }) => ({ userId: id, name, ...members.inTeam(teamId, id) }))
        return exchange.answer.json({ members: list })
      },
    },
    {
      method: 'PATCH',
      path: `${MEMBERS}/:user`,
      handle(exchange, account) {
        const member = teamMemberOf(exchange, account)
        const userId = exchange.params.user!
        if (!nameOf(userId)) throw new Refusal(404, '团队里没有这位成员', { code: 'NOT_FOUND' })
        const { role, disciplines } = exchange.request.body
        const changed = {
          userId,
          name: nameOf(userId),
          ...members.set(member, userId, trimmedText(role) || null, trimmedList(disciplines)),
        }
        for (const work of works.list(member, 'team')) {
          realtime.announce(work, { type: 'collaboration_role_changed', deviceId: member.deviceId, payload: changed })
        }
        return exchange.answer.json(changed)
      },
    },
  ]
}
