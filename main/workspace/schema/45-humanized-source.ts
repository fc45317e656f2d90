import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, TEXT } from './columns'

/**
 * The body that the de-AI version was made from, from the first edit after it on; empty until then. Whoever writes a
 * chapter keeps it in the same statement, since a trigger does.
 */
export function ensureHumanizedSource(db: SqliteDatabase): void {
  addMissingColumns(db, 'chapters', { humanized_from: TEXT })
  db.exec(`CREATE TRIGGER IF NOT EXISTS chapters_humanized_from AFTER UPDATE OF content, humanized_content ON chapters
    WHEN OLD.humanized_content <> NEW.humanized_content
      OR (OLD.humanized_content <> '' AND OLD.humanized_from = '' AND OLD.content <> NEW.content)
    BEGIN
      UPDATE chapters SET humanized_from = iif(OLD.humanized_content <> NEW.humanized_content, '', OLD.content)
        WHERE rowid = NEW.rowid;
    END`)
}
