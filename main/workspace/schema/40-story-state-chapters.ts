import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, TEXT } from './columns'

/** Whose state a row holds, wherever the chapter stands by now. Empty until the state is read next. */
export function ensureStoryStateChapters(db: SqliteDatabase): void {
  for (const table of ['story_character_state', 'story_timeline']) addMissingColumns(db, table, { chapter_id: TEXT })
}
