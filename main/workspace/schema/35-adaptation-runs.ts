import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, TEXT } from './columns'

const WRITTEN = 'created_at TEXT NOT NULL, updated_at TEXT NOT NULL'

/** A run belongs to a reference work, not to a project. */
export function ensureAdaptationDeconstructionSchema(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS adaptation_deconstruction_runs (
      id TEXT PRIMARY KEY, reference_work_id TEXT NOT NULL, status TEXT NOT NULL, run_json TEXT NOT NULL, ${WRITTEN}
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_adaptation_runs_reference
      ON adaptation_deconstruction_runs (reference_work_id, updated_at DESC);

    CREATE TABLE IF NOT EXISTS adaptation_deconstruction_checkpoints (
      run_id TEXT NOT NULL REFERENCES adaptation_deconstruction_runs (id) ON DELETE CASCADE,
      stage TEXT NOT NULL, chunk_index ${INTEGER}, source_content_hash ${TEXT}, payload_json TEXT NOT NULL, ${WRITTEN},
      PRIMARY KEY (run_id, stage, chunk_index)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_adaptation_checkpoints_run
      ON adaptation_deconstruction_checkpoints (run_id, updated_at)`)
}
