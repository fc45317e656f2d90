import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'

/** The story's state knows characters by their names. Without this, a renamed one would begin anew. */
const FOLLOW_NAMES = `CREATE TRIGGER story_state_renamed_character AFTER UPDATE OF name ON characters
  WHEN OLD.name <> NEW.name AND OLD.name <> '' AND NEW.name <> '' AND NOT EXISTS (SELECT 1 FROM characters
    WHERE project_id = NEW.project_id AND id <> NEW.id AND name IN (OLD.name, NEW.name)) BEGIN
    UPDATE OR IGNORE story_character_state SET character_id = NEW.name
      WHERE project_id = NEW.project_id AND character_id = OLD.name;
    UPDATE story_relationships SET participant_a = NEW.name
      WHERE project_id = NEW.project_id AND participant_a = OLD.name;
    UPDATE story_relationships SET participant_b = NEW.name
      WHERE project_id = NEW.project_id AND participant_b = OLD.name;
  END`

export function ensureRenamedCharacters(db: SqliteDatabase): void {
  const stored = db.prepare("SELECT sql FROM sqlite_schema WHERE name = 'story_state_renamed_character'").pluck().get()
  if (stored === FOLLOW_NAMES) return
  inTransaction(db, () => {
    db.exec('DROP TRIGGER IF EXISTS story_state_renamed_character')
    db.exec(FOLLOW_NAMES)
  })
}
