import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, LIST, OBJECT, TEXT } from './columns'

export function ensureAiRunColumns(db: SqliteDatabase): void {
  addMissingColumns(db, 'ai_runs', {
    tool_calls_json: LIST,
    usage_json: OBJECT,
    used_skills_json: LIST,
    model_protocol: TEXT,
    output_json: OBJECT,
  })
}
