/*
 * Keeps what is said about a work as rows of the comments table and turns them into objects for
 * the caller. Adding and changing a status both write first and then fetch the row through one
 * shared lookup, so the answer is what the table holds, and an id the work doesn't have is refused
 * there.
 */
import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { asRecord, nowIso, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'

const TABLE = { name: 'comments', key: ['id'] }

const commentOf = (row: Row) => ({
  id: cellText(row.id),
  revisionId: cellText(row.revision_id),
  parentId: cellText(row.parent_id),
  targetType: cellText(row.target_type),
  targetId: cellText(row.target_id),
  anchor: asRecord(parseJson(row.anchor_json)),
  body: cellText(row.body),
  status: cellText(row.status),
  authorUserId: cellText(row.author_user_id),
  authorName: cellText(row.author_name),
  createdAt: cellText(row.created_at),
  updatedAt: cellText(row.updated_at),
})

/** What the members of a team say about each other's versions. */
export function createComments(db: SqliteDatabase) {
  // Both the work and the id must match: the id of a comment on another work ends in the same 404
  // as an unknown one.
  function read({ cloudProjectId }: CloudProjectRecord, id: string) {
    const row = statement(db, 'SELECT * FROM comments WHERE work_id = ? AND id = ?').get(cloudProjectId, id)
    if (!row) throw new Refusal(404, '批注不存在', { code: 'NOT_FOUND' })
    return commentOf(row)
  }

  return {
    /** The oldest first; those of one version when it is named. */
    list({ cloudProjectId }: CloudProjectRecord, revisionId: string | null) {
      // Comments with the same created_at fall back to rowid, the order they were inserted in.
      const rows = statement(db, 'SELECT * FROM comments WHERE work_id = ? ORDER BY created_at, rowid')
      const comments = rows.all(cloudProjectId).map(commentOf)
      return revisionId ? comments.filter((comment) => comment.revisionId === revisionId) : comments
    },

    add(work: CloudProjectRecord, sent: UnknownRecord, author: Pick<Account, 'id' | 'name'>) {
      const id = randomUUID()
      const now = nowIso()
      const body = trimmedText(sent.body)
      // Checked before the insert, so a refused comment leaves no row.
      if (!body) throw new Refusal(400, '批注没有内容', { code: 'INVALID_PARAMS' })
      insertRow(db, TABLE, {
        id,
        work_id: work.cloudProjectId,
        revision_id: trimmedText(sent.revisionId),
        parent_id: trimmedText(sent.parentId),
        target_type: trimmedText(sent.targetType),
        target_id: trimmedText(sent.targetId),
        anchor_json: JSON.stringify(asRecord(sent.anchor)),
        body,
        status: 'open',
        author_user_id: author.id,
        author_name: author.name,
        created_at: now,
        updated_at: now,
      })
      return read(work, id)
    },

    setStatus(work: CloudProjectRecord, id: string, status: string) {
      if (!status) throw new Refusal(400, '缺少批注状态', { code: 'INVALID_PARAMS' })
      // An unknown id updates nothing and raises no error here; the read below then throws the
      // 404. Since created_at stays as it was, a comment keeps its place in the list.
      const sql = 'UPDATE comments SET status = ?, updated_at = ? WHERE work_id = ? AND id = ?'
      statement(db, sql).run(status, nowIso(), work.cloudProjectId, id)
      return read(work, id)
    },
  }
}
