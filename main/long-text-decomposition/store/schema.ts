import type {
  LongTextAttemptState,
  LongTextEventKind,
  LongTextJobStatus,
  LongTextModelRole,
  LongTextPhase,
  LongTextUnitKind,
  LongTextUnitStatus,
} from '@shared/long-text-decomposition/vocabulary'

const OF_JOB = 'job_id TEXT NOT NULL REFERENCES ltd_jobs (id) ON DELETE CASCADE'
const OF_SOURCE = 'source_id TEXT NOT NULL REFERENCES ltd_sources (id) ON DELETE CASCADE'
const RESULT_COLUMNS = `
  id TEXT NOT NULL, ${OF_JOB}, unit_id TEXT NOT NULL, attempt_id TEXT NOT NULL, input_hash TEXT NOT NULL,
  kind TEXT NOT NULL, data_json TEXT NOT NULL, usage_json TEXT, created_at TEXT NOT NULL, publication_id TEXT NOT NULL`

/** Lists page by `rowid` and break ties by it, so no table may go without one. */
export const SCHEMA = `
CREATE TABLE IF NOT EXISTS ltd_sources (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL, revision TEXT NOT NULL, hash TEXT NOT NULL,
  chapter_count INTEGER NOT NULL, character_count INTEGER NOT NULL,
  UNIQUE (project_id, revision, hash)
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_chapters (
  ${OF_SOURCE}, id TEXT NOT NULL, title TEXT NOT NULL, ordinal INTEGER NOT NULL, body TEXT NOT NULL,
  hash TEXT NOT NULL, utf16_length INTEGER NOT NULL,
  PRIMARY KEY (source_id, id)
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_chunks (
  ${OF_SOURCE}, id TEXT NOT NULL, chapter_id TEXT NOT NULL, ordinal INTEGER NOT NULL,
  start_offset INTEGER NOT NULL, end_offset INTEGER NOT NULL, hash TEXT NOT NULL, body TEXT NOT NULL,
  PRIMARY KEY (source_id, id)
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_jobs (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL, ${OF_SOURCE}, title TEXT NOT NULL, status TEXT NOT NULL,
  phase TEXT NOT NULL, generation INTEGER NOT NULL, revision INTEGER NOT NULL, sequence INTEGER NOT NULL,
  scope_json TEXT NOT NULL, models_json TEXT NOT NULL, goals_json TEXT NOT NULL, config_json TEXT NOT NULL,
  max_attempts INTEGER NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, error TEXT
) STRICT;
CREATE INDEX IF NOT EXISTS ltd_jobs_by_project ON ltd_jobs (project_id);

CREATE TABLE IF NOT EXISTS ltd_units (
  ${OF_JOB}, id TEXT NOT NULL, kind TEXT NOT NULL, title TEXT NOT NULL, role TEXT NOT NULL, status TEXT NOT NULL,
  input_hash TEXT NOT NULL, spec_json TEXT NOT NULL, attempt_count INTEGER NOT NULL, active_attempt_id TEXT,
  result_id TEXT, error TEXT, updated_at TEXT NOT NULL, priority INTEGER NOT NULL, lease_until INTEGER,
  PRIMARY KEY (job_id, id)
) STRICT;
CREATE INDEX IF NOT EXISTS ltd_units_by_job ON ltd_units (job_id);
CREATE INDEX IF NOT EXISTS ltd_units_by_status ON ltd_units (job_id, status, priority);
CREATE INDEX IF NOT EXISTS ltd_units_by_manager ON ltd_units (job_id, spec_json ->> '$.input.managedBy');

CREATE TABLE IF NOT EXISTS ltd_dependencies (
  ${OF_JOB}, unit_id TEXT NOT NULL, dependency_id TEXT NOT NULL,
  PRIMARY KEY (job_id, unit_id, dependency_id)
) STRICT;
CREATE INDEX IF NOT EXISTS ltd_dependents ON ltd_dependencies (job_id, dependency_id);

CREATE TABLE IF NOT EXISTS ltd_attempts (
  id TEXT PRIMARY KEY, ${OF_JOB}, unit_id TEXT NOT NULL, generation INTEGER NOT NULL, number INTEGER NOT NULL,
  state TEXT NOT NULL, started_at TEXT NOT NULL, request_id TEXT, sent_at TEXT, first_token_at TEXT, ended_at TEXT,
  usage_json TEXT, error TEXT
) STRICT;
CREATE INDEX IF NOT EXISTS ltd_attempts_by_job ON ltd_attempts (job_id);
CREATE INDEX IF NOT EXISTS ltd_attempts_by_unit ON ltd_attempts (job_id, unit_id, state);

CREATE TABLE IF NOT EXISTS ltd_attempt_diagnostics (
  attempt_id TEXT PRIMARY KEY REFERENCES ltd_attempts (id) ON DELETE CASCADE, payload_json TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_results (${RESULT_COLUMNS}, PRIMARY KEY (id)) STRICT;
CREATE INDEX IF NOT EXISTS ltd_results_by_job ON ltd_results (job_id);
CREATE INDEX IF NOT EXISTS ltd_results_by_input ON ltd_results (input_hash);

CREATE TABLE IF NOT EXISTS ltd_staged (${RESULT_COLUMNS}, generation INTEGER NOT NULL, PRIMARY KEY (attempt_id)) STRICT;

CREATE TABLE IF NOT EXISTS ltd_reading_parts (
  ${OF_JOB}, unit_id TEXT NOT NULL, part_id TEXT NOT NULL, data_json TEXT NOT NULL, created_at TEXT NOT NULL,
  PRIMARY KEY (job_id, unit_id, part_id)
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_reuse_receipts (
  ${OF_JOB}, unit_id TEXT NOT NULL, source_job_id TEXT NOT NULL, source_result_id TEXT NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (job_id, unit_id)
) STRICT;

CREATE TABLE IF NOT EXISTS ltd_events (
  ${OF_JOB}, sequence INTEGER NOT NULL, kind TEXT NOT NULL, at TEXT NOT NULL, unit_id TEXT, attempt_id TEXT,
  data_json TEXT NOT NULL,
  PRIMARY KEY (job_id, sequence)
) STRICT;
CREATE INDEX IF NOT EXISTS ltd_failure_events ON ltd_events (attempt_id) WHERE kind = 'unit.failed';

CREATE TABLE IF NOT EXISTS ltd_publications (
  publication_id TEXT NOT NULL, target TEXT NOT NULL, ${OF_JOB}, result_id TEXT NOT NULL,
  target_revision TEXT NOT NULL, committed_at TEXT NOT NULL,
  PRIMARY KEY (job_id, publication_id, target)
) STRICT;
`

/** Without its configuration, which may be megabytes. */
export interface JobRow {
  id: string
  project_id: string
  source_id: string
  title: string
  status: LongTextJobStatus
  phase: LongTextPhase
  generation: number
  revision: number
  sequence: number
  scope_json: string
  models_json: string
  goals_json: string
  max_attempts: number
  created_at: string
  updated_at: string
  error: string | null
}

export interface UnitRow {
  cursor: number
  job_id: string
  id: string
  kind: LongTextUnitKind
  role: LongTextModelRole
  status: LongTextUnitStatus
  input_hash: string
  spec_json: string
  /** Numbers the attempts. */
  attempt_count: number
  /** Those that count towards the limit. */
  spent_attempts: number
  active_attempt_id: string | null
  result_id: string | null
  error: string | null
  updated_at: string
}

export interface AttemptRow {
  cursor: number
  id: string
  job_id: string
  unit_id: string
  generation: number
  number: number
  state: LongTextAttemptState
  started_at: string
  request_id: string | null
  sent_at: string | null
  first_token_at: string | null
  ended_at: string | null
  usage_json: string | null
  error: string | null
  has_diagnostic: number
}

export interface ResultRow {
  id: string
  job_id: string
  unit_id: string
  attempt_id: string
  input_hash: string
  kind: LongTextUnitKind
  data_json: string
  usage_json: string | null
  created_at: string
  publication_id: string
}

export interface EventRow {
  sequence: number
  kind: LongTextEventKind
  at: string
  unit_id: string | null
  attempt_id: string | null
  data_json: string
}
