/*
 * Creates the tables that hold a story's state within a project: characters by chapter,
 * foreshadowing, relationships, timeline, world rules, countdown clocks and text embeddings. Three
 * column fragments are spliced into one SQL script, which a single exec runs. Each statement
 * carries IF NOT EXISTS, so a second run changes nothing, and an edit to a table's columns here
 * does not reach a workspace that already has that table.
 */
import type { SqliteDatabase } from '@main/support/sqlite'

/**
 * The key is id alone, so the rule that a rule_id occurs once per project rests on a separate
 * unique index.
 */
const OWNED = 'id TEXT PRIMARY KEY, project_id TEXT NOT NULL'
/**
 * Unset text is '' and never NULL, so comparisons need no case for NULL.
 */
const TEXT = "TEXT NOT NULL DEFAULT ''"
/**
 * An unset list is '[]', which parses as an empty array, while '' would not be valid JSON.
 */
const LIST = "TEXT NOT NULL DEFAULT '[]'"

/**
 * Chapters that may be unknown, such as payoff_chapter, stay nullable, so NULL differs from
 * chapter 0. Character state has one row per project, character and chapter: a second plain INSERT
 * for chapter 5 fails.
 */
const STORY_STATE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS story_character_state (
    ${OWNED}, character_id TEXT NOT NULL, chapter_index INTEGER NOT NULL, location ${TEXT},
    physical_state TEXT NOT NULL DEFAULT '正常', mental_state ${TEXT}, arc_stage ${TEXT}, power_level ${TEXT},
    knowledge_json ${LIST}, inventory_json ${LIST}, goals_json ${LIST}, updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_char_state_unique
    ON story_character_state (project_id, character_id, chapter_index);

  CREATE TABLE IF NOT EXISTS story_foreshadowing (
    ${OWNED}, foreshadowing_id TEXT NOT NULL, type TEXT NOT NULL, description TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'active', planted_chapter INTEGER NOT NULL, planted_method ${TEXT},
    payoff_chapter INTEGER, resolved_chapter INTEGER, clues_json ${LIST}, connections_json ${LIST},
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_foreshadowing_project_fid ON story_foreshadowing (project_id, foreshadowing_id);

  CREATE TABLE IF NOT EXISTS story_relationships (
    ${OWNED}, relationship_id TEXT NOT NULL, participant_a TEXT NOT NULL, participant_b TEXT NOT NULL,
    current_status TEXT NOT NULL, tension_points_json ${LIST}, trajectory ${TEXT}, last_interaction_chapter INTEGER,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_relationships_project_rid ON story_relationships (project_id, relationship_id);

  CREATE TABLE IF NOT EXISTS story_timeline (
    ${OWNED}, chapter_index INTEGER NOT NULL, story_date ${TEXT}, events_json ${LIST},
    world_state_changes_json ${LIST}, updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_timeline_unique ON story_timeline (project_id, chapter_index);

  CREATE TABLE IF NOT EXISTS story_world_rules (
    ${OWNED}, rule_id TEXT NOT NULL, rule_content TEXT NOT NULL, established_chapter INTEGER NOT NULL,
    exceptions_json ${LIST}, must_comply INTEGER NOT NULL DEFAULT 1, updated_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_world_rules_project_rid ON story_world_rules (project_id, rule_id);

  CREATE TABLE IF NOT EXISTS story_countdown_clocks (
    ${OWNED}, clock_id TEXT NOT NULL, event_description TEXT NOT NULL, deadline_chapter INTEGER,
    status TEXT NOT NULL DEFAULT 'active', urgency TEXT NOT NULL DEFAULT 'medium', updated_at TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS story_embeddings (
    ${OWNED}, source_type TEXT NOT NULL, source_id TEXT NOT NULL, chapter_index INTEGER, text_content TEXT NOT NULL,
    embedding BLOB NOT NULL, created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_embeddings_project ON story_embeddings (project_id, source_type);

  CREATE TABLE IF NOT EXISTS embedding_metadata (key TEXT PRIMARY KEY, dimension INTEGER NOT NULL) STRICT`

/**
 * Has to run before ensureSyncMarks, which puts triggers on six of these tables; SQLite refuses a
 * trigger on a missing table.
 */
export function ensureStoryStateSchema(db: SqliteDatabase): void {
  db.exec(STORY_STATE_SCHEMA)
}
