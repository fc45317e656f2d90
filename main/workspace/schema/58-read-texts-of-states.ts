import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, TEXT } from './columns'

/**
 * The body that the state has read, as long as the chapter has another one; empty otherwise. Whoever writes a chapter
 * keeps it in the same statement, since a trigger does. Of a row that knows no more than a length, a body of that length
 * counts as the one that was read.
 */
export function ensureReadTextsOfStates(db: SqliteDatabase): void {
  addMissingColumns(db, 'story_timeline', { read_text: TEXT })
  db.exec(`CREATE TRIGGER IF NOT EXISTS story_state_read_text AFTER UPDATE OF content ON chapters
    WHEN OLD.content <> NEW.content
    BEGIN
      UPDATE story_timeline SET read_text = iif(read_text = '', OLD.content, '')
        WHERE project_id = NEW.project_id AND chapter_id = NEW.id
          AND iif(read_text = '', text_length > 0 AND text_length = OLD.word_count, read_text = NEW.content);
    END`)
}
