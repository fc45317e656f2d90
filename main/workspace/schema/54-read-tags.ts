import type { SqliteDatabase } from '@main/support/sqlite'
import { isReadTag } from '@shared/characters/read-tags'
import { asRecord, parseJson, trimmedList } from '@shared/values'
import type { Row } from '../rows/codec'
import { repairOnce } from './repair-once'

/** Suggestions once took such tags from cards, and they count as the author's removals since. No reading brings them back. */
function forgetRemovals(db: SqliteDatabase): void {
  const cards = db
    .prepare<[], Row>(`SELECT rowid, extra_json FROM characters WHERE extra_json LIKE '%"removedLabels"%'`)
    .all()
  const update = db.prepare('UPDATE characters SET extra_json = ? WHERE rowid = ?')
  for (const { rowid, extra_json } of cards) {
    const members = asRecord(parseJson(extra_json))
    const removed = trimmedList(members.removedLabels)
    const removedLabels = removed.filter((label) => !isReadTag(label))
    if (removedLabels.length < removed.length) update.run(JSON.stringify({ ...members, removedLabels }), rowid)
  }
}

export const ensureReadTags = (db: SqliteDatabase): void => repairOnce(db, 'read-tags', forgetRemovals)
