/*
 * Keeps works in step between devices and team members. A local project is imported once;
 * afterwards devices send patches, read changes from their cursor onwards, or listen on the
 * realtime stream. Handlers resolve the member, look the work up for that member and check rights
 * before they hand anything to the `changes` service. Histories, restoring and archiving are for
 * team works only, and the latter two also need a lead.
 */
import { inTransaction } from '@main/support/sqlite'
import { normalizeCloudWorkspaceOwnerType } from '@shared/cloud-sync/binding'
import { assertTeamWorkspacePatchAllowed } from '@shared/cloud-sync/scopes'
import { readVolumeTitles } from '@shared/cloud-sync/volume-titles'
import type {
  BootstrapAnswer,
  CloudProjectRecord,
  CloudWorkspaceProjectChanges,
  HistoriesAnswer,
  ImportLocalProjectAnswer,
} from '@shared/cloud-sync/wire'
import { asText, errorMessage, finiteNumber, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'
import { SYNC_CONTRACT } from '../sync/contract'
import { readListOrder, readPosition, readRecords, readTargets } from '../sync/requests'
import { memberOf, type WorkspaceSync } from '../sync/service'
import type { Member } from '../sync/works'

export const WORKSPACE_SYNC_API = '/api/desktop/workspace-sync'
/** A long novel brings all earlier versions of its chapters. More than this is no text that could be parsed. */
const MAX_IMPORT_BYTES = 500 * 1024 * 1024

const WORK = `${WORKSPACE_SYNC_API}/projects/:id`

/** Nothing here waits between reading a work and changing it, so no two requests can mix. */
export function workspaceSyncRoutes({ db, works, members, changes, assets, realtime, nameOf }: WorkspaceSync) {
  // Uses `works.visible`, not `works.open`. Listing histories and restoring call `open` themselves
  // afterwards, while archiving and unarchiving go on without it.
  function requireTeamWork(exchange: Exchange, account: Account): { work: CloudProjectRecord; member: Member } {
    const member = memberOf(exchange, account)
    const work = works.visible(member, exchange.params.id!)
    if (work.ownerType !== 'team') throw new Refusal(400, '这项操作只对团队云作品开放', { code: 'INVALID_PARAMS' })
    return { work, member }
  }

  function importLocal(exchange: Exchange, account: Account) {
    const member = memberOf(exchange, account)
    const { body } = exchange.request
    const ownerType = normalizeCloudWorkspaceOwnerType(body.ownerType)
    // A team work belongs to the member's chosen team and a personal one to the user. Without a
    // chosen team the owner is empty and the import is refused below.
    const ownerId = ownerType === 'team' ? member.teamId : member.userId
    const localProjectId = trimmedText(body.localProjectId)
    if (!ownerId) throw new Refusal(403, '缺少团队作用域，请先选择团队', { code: 'FORBIDDEN' })
    const content = {
      records: readRecords(body.entities, localProjectId),
      listOrder: readListOrder(body.listOrder),
    }
    // An import without a project id could not be recognised when it is sent again, and one
    // without records would leave an empty work behind.
    if (!localProjectId || content.records.length === 0) {
      throw new Refusal(400, '上传的作品没有内容', { code: 'INVALID_PARAMS' })
    }
    const answerOf = (work: CloudProjectRecord): ImportLocalProjectAnswer => {
      const { cloudProjectId, revision } = work
      return { cloudProjectId, ownerType, ownerId, revision, cursor: String(revision) }
    }
    // The same local project under the same kind of owner is taken as already imported, so a
    // repeated import makes no second work.
    const known = works.list(member, ownerType).find((work) => work.localProjectId === localProjectId)
    if (known) {
      // Answers with the existing work and its current revision. The content sent along is not
      // merged into it.
      return exchange.answer.json({ ...answerOf(works.open(member, known.cloudProjectId)), alreadyExists: true })
    }
    // Adding the work and filling it succeed or fail together. If the work stayed behind after a
    // failed fill, the next attempt would find it and report it as already imported.
    const imported = inTransaction(db, () => {
      const title = trimmedText(body.title) || '未命名作品'
      const projectKind = trimmedText(body.projectKind)
      const work = works.add({ localProjectId, ownerType, ownerId, title, projectKind }, member)
      // The revision from `fill` replaces the one the new work had before its content, so the
      // client's cursor starts after the imported records.
      return { ...work, revision: changes.fill(work, content, member) }
    })
    return exchange.answer.json(answerOf(imported))
  }

  function readChanges(exchange: Exchange, account: Account) {
    const work = works.open(memberOf(exchange, account), exchange.params.id!)
    const { query } = exchange.request
    const page = changes.since(work, readPosition(query), readTargets(query))
    // Derived from the page's revision and not from the work's, so a client told that there is
    // more goes on right after what it has received.
    const cursor = changes.cursorAt(page.revision)
    // One cursor is given under two names, and the entities lose their internal revision.
    // `isRestored` appears only when `hasLost` holds for the client's cursor; otherwise the spread
    // adds nothing.
    return exchange.answer.json({
      projects: [{ ...work, listOrder: changes.listOrderOf(work), volumeTitles: changes.volumeTitlesOf(work) }],
      entities: page.entities.map(({ revision, ...entity }) => entity),
      imageDeletions: assets.imageDeletions(work, page.entities),
      cursor,
      nextCursor: cursor,
      nextRevision: page.revision,
      hasMore: page.hasMore,
      ...(changes.hasLost(query.get('cursor')) && { isRestored: true }),
    } satisfies CloudWorkspaceProjectChanges)
  }

  function patch(exchange: Exchange, account: Account) {
    const member = memberOf(exchange, account)
    const work = works.open(member, exchange.params.id!)
    const { body } = exchange.request
    const records = readRecords(body.changes, work.localProjectId)
    const scope = asText(body.writeScope)
    // Team works have two gates: the scope must allow these very changes, and scopes other than
    // graph assets also need the right to the text. Personal works skip both.
    if (work.ownerType === 'team') {
      try {
        assertTeamWorkspacePatchAllowed({ scope, changes: records })
      } catch (error) {
        // Whatever the scope check throws is reported as 403, with its message kept for the
        // client.
        throw new Refusal(403, errorMessage(error), { code: 'FORBIDDEN' })
      }
      if (scope !== 'graph-assets') members.requireTextRight(work, member)
    }
    // A base revision that is missing or not a finite number counts as 0. Volume titles are read
    // only for the chapter scope; under other scopes they are dropped without an error.
    const sent = {
      operationId: trimmedText(body.operationId),
      baseRevision: finiteNumber(body.baseRevision) ?? 0,
      records,
      listOrder: readListOrder(body.listOrder),
      volumeTitles: scope === 'canonical-chapter' ? readVolumeTitles(body.volumeTitles) : {},
    }
    return exchange.answer.json(changes.patch(work, sent, member))
  }

  function listHistories(exchange: Exchange, account: Account) {
    const { work, member } = requireTeamWork(exchange, account)
    // Opened for its checks alone; the work found above is the one used.
    works.open(member, work.cloudProjectId)
    // The id is the revision as text, which `restore` turns back into a number from the path. The
    // user id is taken out and only the name is sent.
    const histories = changes.histories(work).map(({ userId, ...history }) => ({
      id: String(history.revision),
      ...history,
      createdByName: nameOf(userId),
    }))
    return exchange.answer.json({ histories } satisfies HistoriesAnswer)
  }

  function restore(exchange: Exchange, account: Account) {
    const { work, member } = requireTeamWork(exchange, account)
    works.open(member, work.cloudProjectId)
    // The right is checked before anything is restored, since `changes.restore` writes to the
    // work.
    members.requireLead(work, member, '仅项目经理或组长可以恢复历史版本')
    const revision = changes.restore(work, Number(exchange.params.history), member)
    const { cloudProjectId } = work
    return exchange.answer.json({ cloudProjectId, revision, cursor: String(revision) })
  }

  // Builds the handler for either direction, so archiving and unarchiving share the same checks
  // and the same event, which differs only in its `archived` flag.
  const setArchived = (isArchived: boolean) => (exchange: Exchange, account: Account) => {
    const { work, member } = requireTeamWork(exchange, account)
    members.requireLead(work, member, '仅项目经理或组长可以把作品移到回收站或取回')
    works.setArchived(work, isArchived)
    const { deviceId } = member
    realtime.announce(work, { type: 'workspace_patch_available', deviceId, payload: { archived: isArchived } })
    // Read again after the change, because `work` was fetched before it and may still show the old
    // state.
    return exchange.answer.json({ project: works.visible(member, work.cloudProjectId) })
  }

  // The import route is written out as an object because it needs its own size limit.
  const routes: Route[] = [
    route('GET', `${WORKSPACE_SYNC_API}/capabilities`, ({ answer }) => answer.json(SYNC_CONTRACT)),
    route('GET', `${WORKSPACE_SYNC_API}/bootstrap`, (exchange, account) => {
      const { query } = exchange.request
      const ownerType = query.get('ownerType')
      const visible = works.list(
        memberOf(exchange, account),
        ownerType ? normalizeCloudWorkspaceOwnerType(ownerType) : undefined,
      )
      // Archived works are left out unless the query asks for them with exactly "1".
      const projects = visible.filter(({ deletedAt }) => !deletedAt || query.get('includeArchived') === '1')
      return exchange.answer.json({ projects } satisfies BootstrapAnswer)
    }),
    {
      method: 'POST',
      path: `${WORKSPACE_SYNC_API}/projects/import-local`,
      maxBytes: MAX_IMPORT_BYTES,
      handle: importLocal,
    },
    route('GET', `${WORK}/changes`, readChanges),
    route('POST', `${WORK}/patch`, patch),
    route('GET', `${WORK}/realtime`, (exchange, account) => {
      const work = works.open(memberOf(exchange, account), exchange.params.id!)
      // Read before the stream is served, so a device that returns with its cursor is first told
      // what it missed. No cursor is passed on as empty text.
      const missed = changes.revisionsAfter(work, exchange.request.query.get('cursor') ?? '')
      return realtime.serve(work, missed, exchange.answer)
    }),
    route('GET', `${WORK}/histories`, listHistories),
    route('POST', `${WORK}/histories/:history/restore`, restore),
    route('POST', `${WORK}/archive`, setArchived(true)),
    route('POST', `${WORK}/unarchive`, setArchived(false)),
  ]
  return routes
}
