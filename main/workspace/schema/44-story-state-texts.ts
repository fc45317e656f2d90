import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER } from './columns'

/** How long each chapter was when the state heard of it, so that one that was rewritten since is recognised. 0: not known. */
export function ensureStoryStateTexts(db: SqliteDatabase): void {
  addMissingColumns(db, 'story_timeline', { text_length: INTEGER })
}
