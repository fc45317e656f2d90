import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'

const TABLES = {
  decomp_jobs: `id TEXT PRIMARY KEY, project_id TEXT NOT NULL, status TEXT NOT NULL, phase TEXT NOT NULL,
    output_version INTEGER NOT NULL, meta_json TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL`,
  decomp_units: `job_id TEXT NOT NULL, id TEXT NOT NULL, phase TEXT NOT NULL, kind TEXT NOT NULL,
    topic TEXT NOT NULL DEFAULT '', status TEXT NOT NULL, attempts INTEGER NOT NULL DEFAULT 0,
    attempt_id TEXT NOT NULL DEFAULT '', input_revision TEXT NOT NULL, updated_at TEXT NOT NULL,
    unit_json TEXT NOT NULL, PRIMARY KEY (job_id, id)`,
  decomp_dependencies: `job_id TEXT NOT NULL, unit_id TEXT NOT NULL, dependency_id TEXT NOT NULL,
    PRIMARY KEY (job_id, unit_id, dependency_id)`,
  decomp_attempts: `id TEXT PRIMARY KEY, job_id TEXT NOT NULL, unit_id TEXT NOT NULL, number INTEGER NOT NULL,
    state TEXT NOT NULL, started_at TEXT NOT NULL, ended_at TEXT NOT NULL DEFAULT '', error TEXT NOT NULL DEFAULT ''`,
  decomp_records: `id TEXT PRIMARY KEY, job_id TEXT NOT NULL, unit_id TEXT NOT NULL, output_version INTEGER NOT NULL,
    input_revision TEXT NOT NULL, attempt_id TEXT NOT NULL, submitted_at TEXT NOT NULL, record_json TEXT NOT NULL`,
  decomp_cards: `job_id TEXT NOT NULL, topic TEXT NOT NULL, card_id TEXT NOT NULL, card_json TEXT NOT NULL,
    PRIMARY KEY (job_id, topic, card_id)`,
  decomp_registry:
    'job_id TEXT PRIMARY KEY, version INTEGER NOT NULL, updated_at TEXT NOT NULL, registry_json TEXT NOT NULL',
  decomp_card_sources: `job_id TEXT NOT NULL, topic TEXT NOT NULL, card_id TEXT NOT NULL, unit_id TEXT NOT NULL,
    PRIMARY KEY (job_id, topic, card_id)`,
  decomp_chapters: `job_id TEXT NOT NULL, chapter_id TEXT NOT NULL, chapter_order INTEGER NOT NULL, title TEXT NOT NULL,
    volume TEXT NOT NULL DEFAULT '', text TEXT NOT NULL, PRIMARY KEY (job_id, chapter_id)`,
  decomp_events: `sequence INTEGER PRIMARY KEY AUTOINCREMENT, job_id TEXT NOT NULL, kind TEXT NOT NULL,
    at TEXT NOT NULL, data_json TEXT NOT NULL`,
}

export const TABLE_NAMES = Object.keys(TABLES)

const INDEXES = `
  CREATE INDEX IF NOT EXISTS decomp_jobs_project_idx ON decomp_jobs (project_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS decomp_units_phase_idx ON decomp_units (job_id, phase, status);
  CREATE INDEX IF NOT EXISTS decomp_attempts_unit_idx ON decomp_attempts (job_id, unit_id, number);
  CREATE UNIQUE INDEX IF NOT EXISTS decomp_records_unit_idx ON decomp_records (job_id, unit_id, input_revision);`

/** Earlier versions stopped where a card met the author's changes. These stay now, so the unit has only to be delivered. */
const SETTLED_CONFLICTS = `UPDATE decomp_units SET status = 'done',
  unit_json = json_remove(json_set(unit_json, '$.status', 'done'), '$.lastError') WHERE status = 'conflict'`

export function openJobDatabase(file: string): SqliteDatabase {
  const db = openDatabase(file)
  db.pragma('journal_mode = WAL')
  // What was paid for must outlive a power cut, and a disk that is pulled out.
  db.pragma('synchronous = FULL')
  // A job holds a copy of the manuscript, which must not outlive its project in free pages.
  db.pragma('secure_delete = ON')
  for (const [name, columns] of Object.entries(TABLES))
    db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns}) STRICT`)
  db.exec(INDEXES)
  db.exec(SETTLED_CONFLICTS)
  return db
}
