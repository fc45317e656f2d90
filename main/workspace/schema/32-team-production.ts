/*
 * Creates the tables for shared production: work items with an assignee, leases on resources,
 * fencing numbers, drafts, revisions, final reviews and an activity log. Unique keys do part of
 * the coordination, as they admit one work item per stage and target, one lease per resource and
 * one draft per work item and author. Drafts and revisions name their work item without a foreign
 * key, so they stay when its row is deleted.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LIST, NOTHING, OBJECT, TEXT, textOr } from './columns'

/** Who works on what in a team project. Rows of `team_production_fencing` outlive the leases that they numbered. */
export function ensureTeamProductionSchema(db: SqliteDatabase): void {
  // A lease that has passed expires_at still occupies its key, so the next holder has to replace
  // that row or wait for its deletion. The last token is kept apart from the leases so that
  // numbering can go on without them: with last_token 7 and no lease left, the next one can take
  // 8, and a holder that still shows 7 is recognisably older. Two authors can each have a draft of
  // the same work item, but a second draft by one author has to go into the existing row.
  db.exec(`
    CREATE TABLE IF NOT EXISTS team_production_work_items (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, chapter_id ${TEXT}, stage TEXT NOT NULL,
      target_type TEXT NOT NULL, target_id TEXT NOT NULL, title TEXT NOT NULL, assignee_user_id ${TEXT},
      assignee_name ${TEXT}, status ${textOr('todo')}, base_revision ${INTEGER}, input_versions_json ${LIST},
      stale_input_count ${INTEGER}, created_by ${TEXT}, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
      UNIQUE (project_id, stage, target_type, target_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS team_production_work_items_project
      ON team_production_work_items (project_id, chapter_id, stage, updated_at);

    CREATE TABLE IF NOT EXISTS team_production_leases (
      project_id TEXT NOT NULL, resource_key TEXT NOT NULL, lease_id TEXT NOT NULL, holder_user_id TEXT NOT NULL,
      holder_name ${TEXT}, device_id TEXT NOT NULL, fencing_token INTEGER NOT NULL, acquired_at TEXT NOT NULL,
      heartbeat_at TEXT NOT NULL, expires_at TEXT NOT NULL, scope ${textOr('local')},
      PRIMARY KEY (project_id, resource_key)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS team_production_fencing (
      project_id TEXT NOT NULL, resource_key TEXT NOT NULL, last_token ${INTEGER},
      PRIMARY KEY (project_id, resource_key)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS team_production_drafts (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, work_item_id TEXT NOT NULL, resource_key TEXT NOT NULL,
      author_user_id TEXT NOT NULL, author_name ${TEXT}, base_revision ${INTEGER}, title ${TEXT}, content ${TEXT},
      metadata_json ${OBJECT}, status ${textOr('draft')}, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
      UNIQUE (project_id, work_item_id, author_user_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS team_production_drafts_project
      ON team_production_drafts (project_id, author_user_id, updated_at);

    CREATE TABLE IF NOT EXISTS team_production_revisions (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, work_item_id TEXT NOT NULL, output_kind TEXT NOT NULL,
      target_type TEXT NOT NULL, target_id TEXT NOT NULL, base_revision ${INTEGER}, payload_hash TEXT NOT NULL,
      payload_json ${NOTHING}, object_key ${TEXT}, object_version_id ${TEXT}, size ${INTEGER},
      created_by TEXT NOT NULL, state ${textOr('draft')}, created_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE IF NOT EXISTS team_production_final_reviews (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, chapter_id ${TEXT}, revision_set_json ${OBJECT},
      status ${textOr('in_review')}, submitted_by ${TEXT}, decided_by ${TEXT}, decision_note ${TEXT},
      submitted_at TEXT NOT NULL, decided_at ${TEXT}
    ) STRICT;

    CREATE TABLE IF NOT EXISTS team_production_activity (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL, event_type TEXT NOT NULL, actor_user_id ${TEXT},
      actor_name ${TEXT}, target_id ${TEXT}, payload_json ${OBJECT}, created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS team_production_activity_project ON team_production_activity (project_id, created_at)`)
}
