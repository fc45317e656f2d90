import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { isReadTag } from '@shared/characters/read-tags'
import { asRecord, parseJson, trimmedList } from '@shared/values'
import type { Row } from '../rows/codec'

const REPAIR = 'read-tags'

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

/** What was put right once. From then on, only the author can have made it so. */
export function ensureReadTags(db: SqliteDatabase): void {
  db.exec('CREATE TABLE IF NOT EXISTS schema_repairs (name TEXT PRIMARY KEY) STRICT')
  const isDone = () => db.prepare('SELECT 1 FROM schema_repairs WHERE name = ?').get(REPAIR)
  if (isDone()) return
  inTransaction(db, () => {
    if (isDone()) return
    forgetRemovals(db)
    db.prepare('INSERT INTO schema_repairs VALUES (?)').run(REPAIR)
  })
}
