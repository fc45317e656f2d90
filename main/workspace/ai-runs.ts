import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { MAX_AI_RUNS_PER_PROJECT, normalizeAiRun } from '@shared/knowledge/ai-runs'
import type { AiRunRecord } from '@shared/knowledge/types'
import { aiRunCodec } from './rows/assistant'
import { insertRow, selectRow, statement, updateRow } from './rows/statements'
import { TABLES } from './rows/tables'

const NEXT_POSITION = 'SELECT coalesce(max(sort_order), -1) + 1 AS position FROM ai_runs WHERE project_id = ?'

const DROP_OLDEST = `DELETE FROM ai_runs WHERE project_id = ? AND id NOT IN
  (SELECT id FROM ai_runs WHERE project_id = ? ORDER BY sort_order DESC LIMIT ?)`

/** Keeps a run even when no page is left to save it. It replaces one with its id; an unknown project keeps nothing. */
export function appendAiRun(db: SqliteDatabase | undefined, projectId: string, run: AiRunRecord): void {
  if (!db) return
  const row = { ...aiRunCodec.toRow(normalizeAiRun(run)), project_id: projectId }
  inTransaction(db, () => {
    if (!selectRow(db, TABLES.projects, { id: projectId }) || updateRow(db, TABLES.aiRuns, row)) return
    insertRow(db, TABLES.aiRuns, { ...row, sort_order: statement(db, NEXT_POSITION).get(projectId)?.position ?? 0 })
    statement(db, DROP_OLDEST).run(projectId, projectId, MAX_AI_RUNS_PER_PROJECT)
  })
}
