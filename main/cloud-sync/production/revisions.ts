// Personal drafts, the versions that members put forward, and their publication. Host and cloud share the code.
import { randomUUID } from 'node:crypto'
import { hashPayload } from '@main/support/payload-hash'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, integer, json, object, text, textOr, times } from '@main/workspace/rows/codec'
import { insertRow, selectRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import type {
  TeamProductionActor,
  TeamProductionDraft,
  TeamProductionLease,
  TeamProductionRevision,
  TeamProductionWorkItem,
} from '@shared/cloud-sync/production'
import { nowIso } from '@shared/values'
import { stableStringify } from '@shared/values/stable-json'
import { readActiveTeamProductionLease } from './leases'
import { isItemOfResourceKey, readWorkItem, recordActivity, requireWorkItem, WORK_ITEMS } from './work-items'

/**
 * The key allows one draft per author and work item, so saving again replaces the earlier text and
 * never adds a second draft.
 */
const DRAFTS = { name: 'team_production_drafts', key: ['project_id', 'work_item_id', 'author_user_id'] }
/** By its project as well: another one may hold the id. */
export const REVISIONS = { name: 'team_production_revisions', key: ['project_id', 'id'] }

type Person = Pick<TeamProductionActor, 'id' | 'name'>

const draftCodec = defineCodec<TeamProductionDraft>({
  id: text,
  projectId: text,
  workItemId: text,
  resourceKey: text,
  authorUserId: text,
  authorName: text,
  baseRevision: integer,
  title: text,
  content: text,
  metadata: object,
  status: textOr('draft'),
  ...times,
})

/**
 * Exported so that other modules can turn revision rows into the same shape. Empty columns fall
 * back to `chapter` as target type and `submitted` as state.
 */
export const revisionCodec = defineCodec<TeamProductionRevision>({
  id: text,
  projectId: text,
  workItemId: text,
  outputKind: text,
  targetType: textOr('chapter'),
  targetId: text,
  baseRevision: integer,
  payloadHash: text,
  payload: json(null, (parsed) => parsed ?? null),
  objectKey: text,
  objectVersionId: text,
  size: integer,
  createdBy: text,
  state: textOr('submitted'),
  createdAt: text,
})

/** Those of one author when one is given, without the discarded ones. */
export function readTeamProductionDrafts(
  db: SqliteDatabase,
  projectId: string,
  authorUserId = '',
): TeamProductionDraft[] {
  // The second parameter is compared with both the empty string and the row's author. '' matches
  // the first entry for every row and so filters nothing, while 'u1' matches only rows written by
  // u1.
  const sql = `SELECT * FROM team_production_drafts
    WHERE project_id = ? AND ? IN ('', author_user_id) AND status <> 'discarded' ORDER BY updated_at DESC`
  return statement(db, sql).all(projectId, authorUserId).map(draftCodec.fromRow)
}

interface DraftToSave
  extends Pick<TeamProductionDraft, 'projectId' | 'workItemId' | 'resourceKey' | 'baseRevision'>,
    Partial<Pick<TeamProductionDraft, 'title' | 'content' | 'metadata' | 'status'>> {
  author: Person
}

/**
 * Saves the whole draft, not a partial change: a title, content or metadata left out is stored as
 * its empty default and replaces what was there.
 */
export function saveTeamProductionDraft(
  db: SqliteDatabase,
  { author, title = '', content = '', metadata = {}, status = 'draft', ...draft }: DraftToSave,
  time = nowIso(),
): TeamProductionDraft {
  // Reading the old row and writing the new one share a transaction, so the id found here still
  // belongs to the draft when it is written.
  return inTransaction(db, () => {
    const key = { project_id: draft.projectId, work_item_id: draft.workItemId, author_user_id: author.id }
    const stored = selectRow(db, DRAFTS, key)
    // A repeated save keeps the first id and creation time, and only `updatedAt` moves. Without
    // this, a draft would change identity with every save.
    const { id, createdAt } = stored ? draftCodec.fromRow(stored) : { id: randomUUID(), createdAt: time }
    const saved: TeamProductionDraft = {
      ...draft,
      id,
      authorUserId: author.id,
      authorName: author.name,
      title,
      content,
      metadata,
      status,
      createdAt,
      updatedAt: time,
    }
    upsertRow(db, DRAFTS, draftCodec.toRow(saved))
    return saved
  })
}

export function readTeamProductionRevisions(db: SqliteDatabase, projectId: string): TeamProductionRevision[] {
  // `rowid` settles ties: of two revisions created in the same millisecond, the one inserted later
  // comes first.
  const sql = 'SELECT * FROM team_production_revisions WHERE project_id = ? ORDER BY created_at DESC, rowid DESC'
  return statement(db, sql).all(projectId).map(revisionCodec.fromRow)
}

export function readTeamProductionRevision(
  db: SqliteDatabase,
  { projectId, workItemId, revisionId }: { projectId: string; workItemId: string; revisionId: string },
): TeamProductionRevision {
  const row = selectRow(db, REVISIONS, { project_id: projectId, id: revisionId })
  // One test covers two cases. A missing row gives undefined, which never equals the id, and a
  // revision of another work item is treated as not existing.
  if (row?.work_item_id !== workItemId) throw new Error('候选版本不存在')
  return revisionCodec.fromRow(row)
}

type RevisionToCreate = Pick<
  TeamProductionRevision,
  'projectId' | 'workItemId' | 'outputKind' | 'targetType' | 'targetId' | 'baseRevision' | 'payload' | 'createdBy'
>

export function createLocalTeamProductionRevision(
  db: SqliteDatabase,
  candidate: RevisionToCreate,
  time = nowIso(),
): TeamProductionRevision {
  // One canonical text serves for both the size and the stored payload. `size` counts bytes and
  // not characters, so 雨 adds 3.
  const canonical = stableStringify(candidate.payload)
  const revision: TeamProductionRevision = {
    ...candidate,
    id: randomUUID(),
    payloadHash: hashPayload(candidate.payload),
    objectKey: '',
    objectVersionId: '',
    size: Buffer.byteLength(canonical),
    state: 'submitted',
    createdAt: time,
  }
  // Replaces the codec's own payload text with the canonical one, so that `size` describes exactly
  // what is stored.
  insertRow(db, REVISIONS, { ...revisionCodec.toRow(revision), payload_json: canonical })
  return revision
}

/**
 * What publication needs to know. The actor is passed apart from the lease, so that the lease's
 * holder can be compared with whoever is acting.
 */
export interface Publication {
  projectId: string
  workItemId: string
  revisionId: string
  lease: Pick<TeamProductionLease, 'resourceKey' | 'leaseId' | 'fencingToken'>
  actor: Person
}

export interface PublishedRevision {
  revision: TeamProductionRevision
  workItem: TeamProductionWorkItem
}

/** The lease must be live, the actor's, and for what the work item is about. */
function holdsLease(db: SqliteDatabase, { projectId, workItemId, lease, actor }: Publication, time: string): boolean {
  // Looks up the live lease on the resource at `time`. With none, the comparison below fails and
  // publication is refused.
  const active = readActiveTeamProductionLease(db, projectId, lease.resourceKey, time)
  const isTheirs =
    active?.leaseId === lease.leaseId && active.fencingToken === lease.fencingToken && active.holderUserId === actor.id
  const item = readWorkItem(db, projectId, workItemId)
  // A missing work item passes here on purpose of order: the caller's `requireWorkItem` reports it
  // with its own error, not as a lapsed lease.
  return isTheirs && (!item || isItemOfResourceKey(item, lease.resourceKey))
}

/**
 * Makes one candidate the published version of its work item and returns both as they stand
 * afterwards. It changes records only; the chapter text is written by the caller.
 */
export function markLocalTeamProductionRevisionPublished(
  db: SqliteDatabase,
  publication: Publication,
  time = nowIso(),
): PublishedRevision {
  const { projectId, workItemId, revisionId, lease, actor } = publication
  // The lease check and the updates share a transaction, so an error at any step leaves the
  // earlier published revision, the item and the draft as they were.
  return inTransaction(db, () => {
    if (!holdsLease(db, publication, time)) throw new Error('编辑租约已失效，候选版本已保留但不能覆盖正式版')
    // Read before the updates, so its `state` is the old one; the returned object sets it to
    // `published` by hand.
    const revision = readTeamProductionRevision(db, publication)
    const { baseRevision } = requireWorkItem(db, projectId, workItemId)
    // Must run before the next update, or it would demote the new revision as well. With A
    // published and B submitted, A becomes superseded here and B is published after it, leaving
    // one published revision per item.
    statement(
      db,
      `UPDATE team_production_revisions SET state = 'superseded'
        WHERE project_id = ? AND work_item_id = ? AND state = 'published'`,
    ).run(projectId, workItemId)
    updateRow(db, REVISIONS, { project_id: projectId, id: revisionId, state: 'published' })
    // Publishing finishes the item and raises its base by one: an item at 4 stands at 5
    // afterwards, which is the number that later drafts and candidates build on.
    const done = { status: 'done', base_revision: baseRevision + 1, updated_at: time }
    updateRow(db, WORK_ITEMS, { project_id: projectId, id: workItemId, ...done })
    // Addresses the draft of the person who publishes. Drafts that other authors hold on the same
    // item keep their status.
    const draft = { project_id: projectId, work_item_id: workItemId, author_user_id: actor.id }
    updateRow(db, DRAFTS, { ...draft, status: 'submitted', updated_at: time })
    const payload = { workItemId, fencingToken: lease.fencingToken }
    recordActivity(db, { projectId, eventType: 'revision_published', actor, targetId: revisionId, payload }, time)
    // The item is read again so that the answer shows the new status and base revision.
    return { revision: { ...revision, state: 'published' }, workItem: requireWorkItem(db, projectId, workItemId) }
  })
}
