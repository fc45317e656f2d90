/*
 * Stores the records of cloud works in the works table and decides who may reach them. Rows leave
 * through one converter, so callers meet typed records. Lookup by id runs in layers: find reads
 * the row, visible adds the ownership check, and open also refuses archived works. Archiving only
 * stamps a time on the row, which is why a work can be restored.
 */
import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import { normalizeCloudWorkspaceOwnerType } from '@shared/cloud-sync/binding'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { nowIso } from '@shared/values'
import { Refusal } from '../http'

/** Who asks: an account at one of its devices, working in one of its teams or in none. */
export interface Member {
  userId: string
  teamId: string
  deviceId: string
}

type NewWork = Pick<CloudProjectRecord, 'localProjectId' | 'ownerType' | 'title' | 'projectKind'>

const TABLE = { name: 'works', key: ['id'] }

/**
 * A falsy deleted_at becomes null, so callers can test for the recycle bin by truth alone.
 */
function recordOf(row: Row): CloudProjectRecord {
  return {
    cloudProjectId: cellText(row.id),
    localProjectId: cellText(row.local_project_id),
    ownerType: normalizeCloudWorkspaceOwnerType(row.owner_type),
    ownerId: cellText(row.owner_id),
    publisherUserId: cellText(row.publisher_user_id),
    lastPushedById: cellText(row.last_pushed_by_id),
    title: cellText(row.title),
    projectKind: cellText(row.project_kind),
    revision: Number(row.revision),
    updatedAt: cellText(row.updated_at),
    deletedAt: row.deleted_at ? cellText(row.deleted_at) : null,
  }
}

/** An account sees its own works and those of the team that it works in. */
const isVisible = ({ ownerType, ownerId }: CloudProjectRecord, { userId, teamId }: Member) =>
  ownerId === (ownerType === 'team' ? teamId : userId)

export function createWorks(db: SqliteDatabase) {
  function find(id: string): CloudProjectRecord | undefined {
    const row = statement(db, 'SELECT * FROM works WHERE id = ?').get(id)
    return row && recordOf(row)
  }

  /** Also while the work is in the recycle bin. */
  function visible(member: Member, id: string): CloudProjectRecord {
    const work = find(id)
    if (!work) throw new Refusal(404, '云端作品不存在', { code: 'CLOUD_PROJECT_NOT_FOUND' })
    if (!isVisible(work, member)) {
      throw new Refusal(403, '没有权限访问这部云端作品：它属于其他账号或团队', { code: 'FORBIDDEN' })
    }
    return work
  }

  return {
    visible,

    open(member: Member, id: string): CloudProjectRecord {
      const work = visible(member, id)
      if (work.deletedAt)
        throw new Refusal(409, '团队云作品已移到回收站，请恢复后再继续。', { code: 'TEAM_PROJECT_ARCHIVED' })
      return work
    },

    /** The one last changed first. */
    list(member: Member, ownerType?: CloudOwnerType): CloudProjectRecord[] {
      // The id settles ties in updated_at, which keeps the order stable between calls. Archived
      // works stay in the result.
      const works = statement(db, 'SELECT * FROM works ORDER BY updated_at DESC, id').all().map(recordOf)
      // Visibility is decided here by the same rule that visible uses, after every row has been
      // read.
      return works.filter((work) => isVisible(work, member) && (!ownerType || work.ownerType === ownerType))
    },

    /** At revision 0, until its first changes are in. */
    add(work: NewWork & { ownerId: string }, { userId }: Member): CloudProjectRecord {
      const id = randomUUID()
      insertRow(db, TABLE, {
        id,
        local_project_id: work.localProjectId,
        owner_type: work.ownerType,
        owner_id: work.ownerId,
        publisher_user_id: userId,
        last_pushed_by_id: userId,
        title: work.title,
        project_kind: work.projectKind,
        revision: 0,
        updated_at: nowIso(),
      })
      // Reading the row back gives the same normalised form as later lookups; the insert just
      // above ensures that it exists.
      return find(id)!
    },

    // To restore a work, take its record from visible or list, since open throws for an archived
    // one. The revision stays as it is.
    setArchived({ cloudProjectId }: CloudProjectRecord, isArchived: boolean): void {
      // One reading of the clock serves both columns, so on archiving deleted_at equals
      // updated_at. Restoring also renews updated_at, which moves the work up in list.
      const now = nowIso()
      const sql = 'UPDATE works SET deleted_at = ?, updated_at = ? WHERE id = ?'
      statement(db, sql).run(isArchived ? now : null, now, cloudProjectId)
    },
  }
}
