/*
 * Creates a table of screenplay artifacts and one of their numbered versions. Both indexes run
 * downwards in their last column, so the latest artifacts of a project and the highest version of
 * an artifact come first.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

export function ensureScreenplayArtifactSchema(db: SqliteDatabase): void {
  // source_artifact_id is NULL for an artifact that names no other as its source. Versions hold
  // artifact_id without a foreign key, so they stay when the artifact's row is deleted.
  db.exec(`
    CREATE TABLE IF NOT EXISTS screenplay_artifacts (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, kind TEXT NOT NULL, title TEXT NOT NULL,
      source_artifact_id TEXT, source_hash TEXT NOT NULL, skill_id TEXT NOT NULL, skill_version TEXT NOT NULL,
      payload_json TEXT NOT NULL, markdown TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_screenplay_artifacts_project ON screenplay_artifacts (project_id, updated_at DESC);

    CREATE TABLE IF NOT EXISTS screenplay_artifact_versions (
      id TEXT PRIMARY KEY, artifact_id TEXT NOT NULL, project_id TEXT NOT NULL, version_number INTEGER NOT NULL,
      source_hash TEXT NOT NULL, payload_json TEXT NOT NULL, markdown TEXT NOT NULL, created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS idx_screenplay_versions_artifact
      ON screenplay_artifact_versions (artifact_id, version_number DESC)`)
}
