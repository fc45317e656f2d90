import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns } from './columns'

/** What each chapter has told of a relationship, so that it can be taken back. */
export function ensureRelationshipSteps(db: SqliteDatabase): void {
  addMissingColumns(db, 'story_relationships', { steps_json: "TEXT NOT NULL DEFAULT '[]'" })
}
