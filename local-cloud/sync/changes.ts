import { randomUUID } from 'node:crypto'
import { toDeletedEntity } from '@main/cloud-sync/entities/model'
import { hashPayload } from '@main/support/payload-hash'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import { joinedOrder } from '@shared/changes/joined-order'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { readVolumeTitles } from '@shared/cloud-sync/volume-titles'
import type {
  CloudListOrder,
  CloudProjectRecord,
  CloudReportedConflict,
  PatchAnswer,
  VolumeTitles,
} from '@shared/cloud-sync/wire'
import { hasLowerNumber } from '@shared/outline/next-number'
import { asRecord, asText, groupBy, nowIso, parseJson, trimmedList, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import { readListOrder } from './requests'
import type { Member } from './works'

const TABLE = { name: 'changes', key: ['work_id', 'entity_type', 'entity_id', 'revision'] }

/** How many revisions of a team's work can be brought back. */
const KEPT_REVISIONS = 50
/** A team makes that many in an hour. What a member has deleted can be brought back for longer. */
const DAYS_AFTER_DELETION = 30
/** An operation is repeated soon or never. A forgotten one is judged anew, by what the records hold then. */
const REMEMBERED_REVISIONS = 1000
const PAGE_LENGTH = 4_000_000

/** The order of the lists is kept like a record of the work, which travels beside its records. */
const LIST_ORDER = 'list_order'
/** The names of its volumes are another one of that type. */
const VOLUME_TITLES = 'volume_titles'

type EntityId = Pick<WorkspaceCloudEntity, 'entityType' | 'entityId'>

interface StoredRecord extends WorkspaceCloudEntity {
  revision: number
}

/** What one revision has changed, for those who follow the work. */
export interface WorkRevision {
  revision: number
  deviceId: string
  changed: EntityId[]
}

const isSameState = (a: WorkspaceCloudEntity, b: WorkspaceCloudEntity) =>
  a.deleted === b.deleted && (a.deleted || a.payloadHash === b.payloadHash)

const isFile = ({ entityType }: EntityId) => entityType === 'asset'
const FILE_PATH = /"(assets\/[^"\\]+)"/g

/** A record changes only once in a revision: what was sent last. */
const oneEach = (records: readonly WorkspaceCloudEntity[]) =>
  new Map(records.map((record) => [entityKey(record), record])).values()

interface Patch {
  operationId: string
  baseRevision: number
  records: readonly WorkspaceCloudEntity[]
  listOrder: CloudListOrder
  volumeTitles: VolumeTitles
}

export type Changes = ReturnType<typeof createChanges>

export function createChanges(db: SqliteDatabase, onRevision: (work: CloudProjectRecord, made: WorkRevision) => void) {
  // A cloud that came back from a copy doesn't know its later starts, and makes their revisions anew.
  const start = randomUUID()
  statement(db, 'INSERT INTO starts VALUES (?)').run(start)

  const recordOf = (row: Row, { localProjectId }: CloudProjectRecord): StoredRecord => {
    const deleted = row.deleted === 1
    return {
      projectId: localProjectId,
      entityType: cellText(row.entity_type),
      entityId: cellText(row.entity_id),
      payload: parseJson(row.payload_json) ?? null,
      payloadHash: cellText(row.payload_hash),
      deleted,
      ...(deleted && { deleteIntent: 'explicit-user-action' }),
      updatedAt: cellText(row.updated_at),
      revision: Number(row.revision),
    }
  }

  function latest(work: CloudProjectRecord, { entityType, entityId }: EntityId): StoredRecord | undefined {
    const sql = 'SELECT * FROM changes WHERE work_id = ? AND entity_type = ? AND entity_id = ? AND latest = 1'
    const row = statement(db, sql).get(work.cloudProjectId, entityType, entityId)
    return row && recordOf(row, work)
  }

  /** The record of a file says whether the work still has it. */
  function markFile(
    { cloudProjectId }: CloudProjectRecord,
    { entityId, deleted, payload }: WorkspaceCloudEntity,
  ): void {
    if (deleted) {
      const sql = 'UPDATE assets SET deleted = 1, deleted_at = ? WHERE work_id = ? AND entity_id = ?'
      statement(db, sql).run(nowIso(), cloudProjectId, entityId)
    } else {
      const sql = 'UPDATE assets SET deleted = 0, updated_at = ? WHERE work_id = ? AND asset_id = ?'
      statement(db, sql).run(nowIso(), cloudProjectId, trimmedText(asRecord(payload).assetId))
    }
  }

  /** The last revisions before something was deleted, the oldest first. */
  function beforeDeletions({ cloudProjectId }: CloudProjectRecord): number[] {
    const since = new Date(Date.now() - DAYS_AFTER_DELETION * 86_400_000).toISOString()
    const sql = 'SELECT revision FROM before_deletions WHERE work_id = ? AND deleted_at > ? ORDER BY revision'
    return statement(db, sql)
      .all(cloudProjectId, since)
      .map((row) => Number(row.revision))
  }

  function append(
    work: CloudProjectRecord,
    revision: number,
    record: WorkspaceCloudEntity,
    member: Member,
    oldestKept: number,
  ): void {
    const key = [work.cloudProjectId, record.entityType, record.entityId]
    const ofRecord = 'work_id = ? AND entity_type = ? AND entity_id = ?'
    statement(db, `UPDATE changes SET latest = 0 WHERE ${ofRecord} AND latest = 1`).run(key)
    insertRow(db, TABLE, {
      work_id: work.cloudProjectId,
      revision,
      entity_type: record.entityType,
      entity_id: record.entityId,
      latest: 1,
      deleted: record.deleted ? 1 : 0,
      payload_hash: record.payloadHash,
      updated_at: record.updatedAt,
      created_at: nowIso(),
      user_id: member.userId,
      device_id: member.deviceId,
      payload_json: JSON.stringify(record.payload),
    })
    if (isFile(record)) markFile(work, record)
    // Older states serve only to bring back a revision.
    statement(
      db,
      `DELETE FROM changes WHERE ${ofRecord}
        AND revision < (SELECT max(revision) FROM changes WHERE ${ofRecord} AND revision <= ?)`,
    ).run(...key, ...key, oldestKept)
  }

  /** All records together are one new revision, and without any the work stays at its own. */
  function revise(
    work: CloudProjectRecord,
    records: readonly WorkspaceCloudEntity[],
    member: Member,
    andThen?: (revision: number) => void,
  ): number {
    const revision = records.length > 0 ? work.revision + 1 : work.revision
    const project = asRecord(records.findLast(({ entityType }) => entityType === 'project')?.payload)
    inTransaction(db, () => {
      const isTeams = work.ownerType === 'team'
      if (isTeams && records.some((record) => record.deleted && !isFile(record))) {
        const sql = 'INSERT OR REPLACE INTO before_deletions VALUES (?, ?, ?)'
        statement(db, sql).run(work.cloudProjectId, work.revision, nowIso())
      }
      const oldestKept = isTeams ? Math.min(revision - KEPT_REVISIONS + 1, ...beforeDeletions(work)) : revision
      for (const record of records) append(work, revision, record, member, oldestKept)
      if (records.length > 0) {
        const columns = 'revision = ?, last_pushed_by_id = ?, updated_at = ?, title = ?, project_kind = ?'
        const title = trimmedText(project.title) || work.title
        const kind = trimmedText(project.projectKind) || work.projectKind
        const values = [revision, member.userId, nowIso(), title, kind, work.cloudProjectId]
        statement(db, `UPDATE works SET ${columns} WHERE id = ?`).run(values)
      }
      andThen?.(revision)
    })
    if (records.length > 0) {
      const changed = records.filter(({ entityType }) => entityType !== LIST_ORDER)
      onRevision(work, { revision, deviceId: member.deviceId, changed })
    }
    return revision
  }

  const listOrderOf = (work: CloudProjectRecord): CloudListOrder =>
    readListOrder(latest(work, { entityType: LIST_ORDER, entityId: LIST_ORDER })?.payload)

  const volumeTitlesOf = (work: CloudProjectRecord): VolumeTitles =>
    readVolumeTitles(latest(work, { entityType: LIST_ORDER, entityId: VOLUME_TITLES })?.payload)

  /** Nothing when it says what is known. */
  function newRecordBeside(work: CloudProjectRecord, entityId: string, stored: object, payload: object) {
    const payloadHash = hashPayload(payload)
    if (payloadHash === hashPayload(stored)) return []
    const identity = { projectId: work.localProjectId, entityType: LIST_ORDER, entityId }
    return [{ ...identity, payload, payloadHash, deleted: false, updatedAt: nowIso() }]
  }

  /** A machine sends only the names that are new there. `fresh` are the records that come with them. */
  function newTitles(
    work: CloudProjectRecord,
    sent: VolumeTitles,
    fresh: readonly WorkspaceCloudEntity[],
  ): WorkspaceCloudEntity[] {
    if (Object.keys(sent).length === 0) return []
    const sql = `SELECT DISTINCT json_extract(payload_json, '$.volumeId') AS id FROM changes
      WHERE work_id = ? AND entity_type = 'chapter' AND latest = 1 AND deleted = 0`
    const held = statement(db, sql).all(work.cloudProjectId)
    const published = [...held.map(({ id }) => id), ...fresh.map(({ payload }) => asRecord(payload).volumeId)]
    const known = new Set<unknown>(published)
    const stored = volumeTitlesOf(work)
    const ofChapters = Object.fromEntries(Object.entries(sent).filter(([id]) => known.has(id)))
    return newRecordBeside(work, VOLUME_TITLES, stored, { ...stored, ...ofChapters })
  }

  /** Whether one chapter of a volume comes before another. `fresh` are the records that come with the order. */
  function chapterNumbers(work: CloudProjectRecord, fresh: readonly WorkspaceCloudEntity[]) {
    const entityType = 'chapter'
    function read(entityId: string) {
      const record = fresh.find((each) => each.entityType === entityType && each.entityId === entityId)
      const { title, volumeId } = asRecord((record ?? latest(work, { entityType, entityId }))?.payload)
      return { title: asText(title), volumeId }
    }
    return (id: string, added: string) => {
      const [own, other] = [read(id), read(added)]
      return own.volumeId === other.volumeId && hasLowerNumber(own.title, other.title)
    }
  }

  /**
   * The order that was sent, as a record, when it says anything new. What another machine has added in the same moment is
   * not in it, and keeps its place.
   */
  function newOrder(
    work: CloudProjectRecord,
    sent: CloudListOrder,
    fresh: readonly WorkspaceCloudEntity[],
  ): WorkspaceCloudEntity[] {
    const stored = listOrderOf(work)
    const joined = Object.entries(sent).map(([list, ids]) => {
      const [known, named] = [stored[list] ?? [], new Set(ids)]
      const shared = known.filter((id) => named.has(id))
      const goesBefore = list === 'chapters' ? chapterNumbers(work, fresh) : undefined
      return [list, joinedOrder(shared, [...named], known, 'stands', goesBefore)] as const
    })
    return newRecordBeside(work, LIST_ORDER, stored, { ...stored, ...Object.fromEntries(joined) })
  }

  /** What the work holds already is accepted without a new revision, or two machines would wake each other for ever. */
  function judge(work: CloudProjectRecord, { records, baseRevision }: Patch) {
    const accepted: WorkspaceCloudEntity[] = []
    const fresh: WorkspaceCloudEntity[] = []
    const conflicts: CloudReportedConflict[] = []
    // Before this cloud came back from a copy it may have had more revisions.
    const known = baseRevision <= work.revision ? baseRevision : 0
    for (const local of oneEach(records)) {
      const remote = latest(work, local)
      const isKnown = remote ? isSameState(remote, local) : local.deleted
      if (isKnown || !remote || remote.revision <= known) {
        accepted.push(local)
        if (!isKnown) fresh.push(local)
        continue
      }
      conflicts.push({
        conflictId: randomUUID(),
        entityType: local.entityType,
        entityId: local.entityId,
        baseRevision,
        localPayload: local.payload,
        remotePayload: remote.payload,
        localDeleted: local.deleted,
        remoteDeleted: remote.deleted,
      })
    }
    return { accepted, fresh, conflicts }
  }

  function firstAnswer({ cloudProjectId }: CloudProjectRecord, operationId: string): PatchAnswer | undefined {
    const sql = 'SELECT answer_json FROM operations WHERE work_id = ? AND operation_id = ?'
    const row = statement(db, sql).get(cloudProjectId, operationId)
    return row && JSON.parse(cellText(row.answer_json))
  }

  function remember({ cloudProjectId }: CloudProjectRecord, operationId: string, answer: PatchAnswer): void {
    const { revision } = answer
    statement(db, 'INSERT INTO operations VALUES (?, ?, ?, ?)').run(
      cloudProjectId,
      operationId,
      revision,
      JSON.stringify(answer),
    )
    const sql = 'DELETE FROM operations WHERE work_id = ? AND revision < ?'
    statement(db, sql).run(cloudProjectId, revision - REMEMBERED_REVISIONS)
  }

  /** The paths that the records named when the work stood at that revision. */
  function filesListedAt({ cloudProjectId }: CloudProjectRecord, revision: number): Set<unknown> {
    const sql = `SELECT payload_json, max(revision) FROM changes
      WHERE work_id = ? AND revision <= ? AND entity_type <> 'asset' GROUP BY entity_type, entity_id`
    const payloads = statement(db, sql).all(cloudProjectId, revision)
    return new Set(
      payloads.flatMap((row) => [...cellText(row.payload_json).matchAll(FILE_PATH)].map(([, path]) => path)),
    )
  }

  /**
   * A first upload sends the records before their files. So a file that is younger than the state that comes back may
   * belong to it, and is there again although somebody has deleted it since.
   */
  function laterFile(work: CloudProjectRecord, now: StoredRecord, listed: ReadonlySet<unknown>): StoredRecord {
    if (!now.deleted) return now
    const sql = `SELECT * FROM changes WHERE work_id = ? AND entity_type = ? AND entity_id = ? AND deleted = 0
      ORDER BY revision DESC LIMIT 1`
    const row = statement(db, sql).get(work.cloudProjectId, now.entityType, now.entityId)
    const file = row && recordOf(row, work)
    return file && listed.has(asRecord(file.payload).localPath) ? file : now
  }

  return {
    latest,
    listOrderOf,
    volumeTitlesOf,

    /** What the work holds of one type. */
    recordsOf(work: CloudProjectRecord, entityType: string): StoredRecord[] {
      const sql = 'SELECT * FROM changes WHERE work_id = ? AND entity_type = ? AND latest = 1 AND deleted = 0'
      const rows = statement(db, sql).all(work.cloudProjectId, entityType)
      return rows.map((row) => recordOf(row, work))
    },

    /** The first content of a work. */
    fill: (
      work: CloudProjectRecord,
      { records, listOrder }: Pick<Patch, 'records' | 'listOrder'>,
      member: Member,
    ): number => revise(work, [...oneEach(records), ...newOrder(work, listOrder, records)], member),

    patch(work: CloudProjectRecord, patch: Patch, member: Member): PatchAnswer {
      const { operationId, listOrder, volumeTitles } = patch
      const known = operationId ? firstAnswer(work, operationId) : undefined
      if (known) return known
      const { accepted, fresh, conflicts } = judge(work, patch)
      const answerAt = (revision: number): PatchAnswer => ({
        accepted: accepted.map(({ entityType, entityId, payloadHash }) => ({ entityType, entityId, payloadHash })),
        conflicts,
        revision,
        cloudProjectId: work.cloudProjectId,
        cursor: String(revision),
      })
      const beside = [...newOrder(work, listOrder, fresh), ...newTitles(work, volumeTitles, fresh)]
      const revision = revise(work, [...fresh, ...beside], member, (reached) => {
        if (operationId) remember(work, operationId, answerAt(reached))
      })
      return answerAt(revision)
    },

    cursorAt: (revision: number) => `${revision}@${start}`,

    hasLost(cursor: string | null): boolean {
      const teller = cursor?.split('@')[1]
      return teller !== undefined && !statement(db, 'SELECT 1 FROM starts WHERE id = ?').get(teller)
    },

    /** The newest state of what has changed since a revision. A long answer ends early, at a whole revision. */
    since(work: CloudProjectRecord, revision: number, only?: ReadonlySet<string>) {
      const sql = 'SELECT * FROM changes WHERE work_id = ? AND latest = 1 AND revision > ? ORDER BY revision, rowid'
      const entities: StoredRecord[] = []
      let length = 0
      for (const row of statement(db, sql).iterate(work.cloudProjectId, revision)) {
        const reached = entities.at(-1)?.revision ?? revision
        if (length > PAGE_LENGTH && Number(row.revision) > reached)
          return { entities, revision: reached, hasMore: true }
        const record = recordOf(row, work)
        if (record.entityType === LIST_ORDER || (only && !only.has(entityKey(record)))) continue
        entities.push(record)
        length += cellText(row.payload_json).length
      }
      return { entities, revision: work.revision, hasMore: false }
    },

    /** The revisions after a position in the stream, which is a revision or a time. */
    revisionsAfter({ cloudProjectId }: CloudProjectRecord, position: string): WorkRevision[] {
      const [revision] = /^\d+(?=@|$)/.exec(position) ?? []
      const after = revision
        ? Number(revision)
        : statement(db, 'SELECT max(revision) AS revision FROM changes WHERE work_id = ? AND created_at <= ?').get(
            cloudProjectId,
            position,
          )?.revision
      const sql = `SELECT revision, device_id, entity_type, entity_id FROM changes
        WHERE work_id = ? AND latest = 1 AND revision > ? ORDER BY revision, rowid`
      const rows = statement(db, sql).all(cloudProjectId, after ?? 0)
      return [...groupBy(rows, (row) => Number(row.revision))].map(([revision, group]) => ({
        revision,
        deviceId: cellText(group[0]?.device_id),
        changed: group
          .map((row) => ({ entityType: cellText(row.entity_type), entityId: cellText(row.entity_id) }))
          .filter(({ entityType }) => entityType !== LIST_ORDER),
      }))
    },

    /** The newest first. */
    histories(work: CloudProjectRecord) {
      const title = `CASE WHEN entity_type = 'chapter' THEN coalesce(json_extract(payload_json, '$.title'), (
        SELECT json_extract(former.payload_json, '$.title') FROM changes AS former WHERE former.work_id = changes.work_id
          AND former.entity_type = 'chapter' AND former.entity_id = changes.entity_id
          AND former.revision < changes.revision AND former.deleted = 0 ORDER BY former.revision DESC LIMIT 1)) END`
      const sql = `SELECT revision, max(created_at) AS created_at, max(user_id) AS user_id, count(*) AS count,
          json_group_array(${title}) AS titles,
          json_group_array(CASE WHEN entity_type = 'chapter' THEN entity_id END) AS ids
        FROM changes WHERE work_id = ? AND (revision > ? OR revision IN (SELECT value FROM json_each(?)))
        GROUP BY revision ORDER BY revision DESC`
      const earlier = JSON.stringify(beforeDeletions(work))
      const rows = statement(db, sql).all(work.cloudProjectId, work.revision - KEPT_REVISIONS, earlier)
      return rows.map((row) => ({
        revision: Number(row.revision),
        createdAt: cellText(row.created_at),
        userId: cellText(row.user_id),
        entityCount: Number(row.count),
        chapterTitles: trimmedList(parseJson(row.titles)),
        chapterIds: trimmedList(parseJson(row.ids)),
      }))
    },

    /** What has changed since that revision becomes again what it was then. */
    restore(work: CloudProjectRecord, revision: number, member: Member): number {
      const isRecent = revision > work.revision - KEPT_REVISIONS && revision > 0 && revision <= work.revision
      if (!isRecent && !beforeDeletions(work).includes(revision)) {
        throw new Refusal(404, '历史版本不存在或已被清理')
      }
      const sql = 'SELECT * FROM changes WHERE work_id = ? AND latest = 1 AND revision > ? ORDER BY rowid'
      const changed = statement(db, sql)
        .all(work.cloudProjectId, revision)
        .map((row) => recordOf(row, work))
      const earlier = `SELECT * FROM changes WHERE work_id = ? AND entity_type = ? AND entity_id = ? AND revision <= ?
        ORDER BY revision DESC LIMIT 1`
      const listed = changed.some(isFile) ? filesListedAt(work, revision) : new Set()
      const restored = changed.flatMap((now): WorkspaceCloudEntity[] => {
        const row = statement(db, earlier).get(work.cloudProjectId, now.entityType, now.entityId, revision)
        const then = row ? recordOf(row, work) : isFile(now) ? laterFile(work, now, listed) : toDeletedEntity(now)
        return isSameState(now, then) ? [] : [{ ...then, updatedAt: nowIso() }]
      })
      return revise(work, restored, member)
    },
  }
}
