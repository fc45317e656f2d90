import type { SqliteDatabase } from '@main/support/sqlite'
import { INTEGER, LEGACY_VOLUME_ID, LIST, NOTHING, OBJECT, OVERRIDES, TEXT, textOr } from './columns'

const texts = (...names: string[]) => names.map((name) => `${name} ${TEXT}`).join(', ')
const lists = (...names: string[]) => names.map((name) => `${name} ${LIST}`).join(', ')

const OF_PROJECT = 'id TEXT PRIMARY KEY, project_id TEXT NOT NULL'
const TIMES = texts('created_at', 'updated_at')
const ORDER = `sort_order ${INTEGER}`
const VOLUME = `volume_id ${textOr(LEGACY_VOLUME_ID)}`

/** For records whose ids can be the same in two projects, such as that of the default volume. */
const keyedInProject = (columns: string) =>
  `id TEXT NOT NULL, project_id TEXT NOT NULL, ${columns}, PRIMARY KEY (project_id, id)`

export const KNOWLEDGE_DOCUMENT_COLUMNS = `id TEXT PRIMARY KEY, project_id ${TEXT}, title TEXT NOT NULL,
  source_type TEXT NOT NULL, source_label TEXT NOT NULL, content TEXT NOT NULL, summary TEXT NOT NULL,
  keywords_json ${LIST}, metadata_json ${OBJECT}, created_at TEXT NOT NULL, updated_at TEXT NOT NULL`

export const PARALLEL_DOCUMENT_COLUMNS = `${OF_PROJECT}, chapter_id TEXT NOT NULL, kind TEXT NOT NULL,
  title TEXT NOT NULL, content TEXT NOT NULL, skill_id TEXT NOT NULL, skill_name TEXT NOT NULL, skill_version ${TEXT},
  skill_scope TEXT NOT NULL, model_key TEXT NOT NULL, model_protocol ${TEXT}, storyboard_duration ${TEXT},
  storyboard_context_json ${OBJECT}, source_chapter_content_hash TEXT NOT NULL,
  source_chapter_character_count ${INTEGER}, ai_run_id ${TEXT},
  created_at TEXT NOT NULL, generated_at TEXT NOT NULL, updated_at TEXT NOT NULL,
  FOREIGN KEY (project_id) REFERENCES projects (id) ON DELETE CASCADE,
  FOREIGN KEY (chapter_id) REFERENCES chapters (id) ON DELETE CASCADE`

const TABLES = {
  projects: `id TEXT PRIMARY KEY, ${texts('title', 'genre', 'word_count', 'last_edited', 'cover')}`,
  project_workspace_settings: `id TEXT PRIMARY KEY REFERENCES projects (id) ON DELETE CASCADE,
    ${texts('character_unified_prefix', 'scene_unified_prefix', 'updated_at')}`,
  app_settings: `id INTEGER PRIMARY KEY CHECK (id = 1),
    ${texts('theme', 'selected_project_id', 'provider', 'api_key', 'base_url', 'auto_save_interval')}`,
  cover_workbench_history: `id TEXT PRIMARY KEY, ${texts('created_at', 'cover', 'prompt_title', 'prompt', 'summary')},
    keywords_json ${LIST}, ${texts('genre', 'target_platform', 'author_name', 'extra_notes')}, ${ORDER}`,
  reference_works: `id TEXT PRIMARY KEY, ${texts('title', 'source', 'notes', 'file_name')},
    analysis_json ${NOTHING}, ${TIMES}`,
  // The body stands last, so that reading any other column never walks through its pages.
  chapters: `${OF_PROJECT}, ${VOLUME}, ${texts('outline_item_id', 'title')}, summary ${textOr('待补充章节摘要')},
    status ${textOr('draft')}, word_target ${textOr('预估 3000字')}, word_count ${INTEGER}, ${ORDER},
    asset_association_overrides_json ${OVERRIDES}, ${texts('humanized_content', 'content')}`,
  chapter_versions: `${OF_PROJECT},
    ${texts('chapter_id', 'title', 'summary', 'status', 'word_target', 'created_at', 'content')}`,
  outline_volumes: keyedInProject(`${texts('title', 'word_target', 'summary')}, ${ORDER}`),
  outline_items: `${OF_PROJECT}, ${texts('title', 'word_target', 'conflict', 'summary')}, ${ORDER}`,
  workflow_documents: `${OF_PROJECT}, ${texts('doc_key', 'title', 'content', 'updated_at')}, ${ORDER}`,
  characters: `${OF_PROJECT}, ${texts('name', 'role', 'description', 'avatar')}, tags_json ${LIST}`,
  organizations: `${OF_PROJECT}, ${texts('name', 'type', 'description', 'motto', 'color')}, ${ORDER}, ${TIMES}`,
  character_relationships: `${OF_PROJECT}, ${texts('from_character_id', 'to_character_id', 'type', 'description')},
    intensity REAL NOT NULL DEFAULT 50, ${TIMES}`,
  organization_memberships: `${OF_PROJECT}, ${texts('character_id', 'organization_id', 'role', 'notes')}, ${TIMES}`,
  worldview_entries: `${OF_PROJECT}, ${texts('type', 'title', 'content')}, ${ORDER}, ${TIMES}`,
  inspiration_entries: `${OF_PROJECT}, ${texts('type', 'title', 'content', 'source')}, tags_json ${LIST},
    ${ORDER}, ${TIMES}`,
  plot_threads: `${OF_PROJECT}, ${texts('title', 'description', 'opened_in_chapter_id', 'status')},
    closed_in_chapter_id TEXT, tags_json ${LIST}, ${TIMES}`,
  ai_messages: keyedInProject(`${texts('role', 'content')}, ${ORDER}`),
  global_assistant_sessions: keyedInProject(`${texts('title', 'last_proposal_prompt', 'last_assistant_reply')},
    model TEXT, model_pinned ${INTEGER}, active ${INTEGER}, proposal_json ${NOTHING}, messages_json ${LIST}, ${TIMES}`),
  scene_families: `${OF_PROJECT}, ${texts('name', 'description', 'base_scene_id', 'shared_visual_rules')},
    source_refs_json ${LIST}, ${ORDER}, ${TIMES}`,
  scene_locations: `${OF_PROJECT}, ${texts('name', 'type', 'description', 'first_seen_title')},
    ${lists('chapter_titles_json', 'tags_json', 'evidence_json')}, importance ${textOr('minor')}, ${ORDER}, ${TIMES}`,
  prop_items: `${OF_PROJECT}, ${texts('name', 'description', 'visual_description', 'story_function', 'current_state')},
    type ${textOr('道具')}, ${texts('first_seen_title', 'scene_location_id', 'character_id')},
    ${lists('aliases_json', 'chapter_titles_json', 'tags_json', 'prop_images_json', 'appearances_json')},
    evidence_json ${LIST}, importance ${textOr('minor')}, ${ORDER}, ${TIMES}`,
  ai_runs: keyedInProject(`${texts('task', 'provider', 'model', 'status', 'started_at', 'error', 'response_preview')},
    chapter_id TEXT, client_key TEXT, finished_at TEXT, duration_ms REAL, repair_triggered ${INTEGER},
    used_knowledge_json ${LIST}, ${ORDER}`),
}

/** The tables in their first form; the later steps add what came since, to a fresh file as to an old one. */
export function ensureBaseTables(db: SqliteDatabase): void {
  for (const [name, columns] of Object.entries(TABLES)) db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`)
  db.exec(`CREATE TABLE IF NOT EXISTS knowledge_documents (${KNOWLEDGE_DOCUMENT_COLUMNS}) STRICT`)
  db.exec(`CREATE TABLE IF NOT EXISTS chapter_parallel_documents (${PARALLEL_DOCUMENT_COLUMNS}) STRICT`)
}
