// Whoever writes a record that the cloud has too leaves a mark in the same statement, since triggers set it: the host and
// its workers, a save and an import, a cascade of foreign keys. What is marked waits to be sent.
import { DELETED_PAYLOAD_HASH } from '@main/support/payload-hash'
import { inTransaction, quoteIdentifier, type SqliteDatabase } from '@main/support/sqlite'
import {
  leavesSyncMark,
  type SyncedEntityType,
  WORKSPACE_CLOUD_SYNC_ENTITY_TYPES,
} from '@shared/cloud-sync/entity-types'
import { isSameValue } from '@shared/values'
import { columnNames } from './columns'

interface Source {
  table: string
  type: SyncedEntityType
  /** The column, or the SQL over `row`, that holds the record's id. */
  id?: string
  project?: string
  /** The only columns that count, or those whose change alone is no edit. */
  columns?: string[]
  except?: string[]
  /** When the row goes, the record has changed, not gone. */
  isPart?: true
}

const NOT_IN_THE_RECORD = ['sort_order']

/** An order that no record carries travels with the project. */
const listed = (table: string, type: SyncedEntityType): Source[] => [
  { table, type, except: NOT_IN_THE_RECORD },
  { table, type: 'project', id: 'project_id', columns: ['sort_order'], isPart: true },
]

const SETTINGS = { table: 'project_workspace_settings', project: 'id', isPart: true } as const

const SOURCES: readonly Source[] = [
  { table: 'projects', type: 'project', project: 'id', except: ['word_count', 'last_edited'] },
  {
    ...SETTINGS,
    type: 'project',
    columns: ['asset_extraction_state_json', 'character_unified_prefix', 'scene_unified_prefix', 'prop_unified_prefix'],
  },
  { ...SETTINGS, type: 'visual_style_profile', columns: ['visual_style_profile_json'] },
  { ...SETTINGS, type: 'fusion_workspace', columns: ['fusion_workspace_json'] },
  { table: 'worldview_entries', type: 'worldview_entry' },
  { table: 'characters', type: 'character' },
  { table: 'organizations', type: 'organization' },
  { table: 'character_relationships', type: 'character_relationship', except: NOT_IN_THE_RECORD },
  { table: 'organization_memberships', type: 'organization_membership', except: NOT_IN_THE_RECORD },
  { table: 'scene_families', type: 'scene_family' },
  { table: 'scene_locations', type: 'scene_location' },
  { table: 'prop_items', type: 'prop_item' },
  { table: 'inspiration_entries', type: 'inspiration_entry' },
  ...listed('outline_volumes', 'outline_volume'),
  { table: 'outline_items', type: 'outline_item' },
  {
    table: 'workflow_documents',
    type: 'workflow_document',
    id: "row.volume_id || ':' || row.doc_key",
    except: NOT_IN_THE_RECORD,
  },
  {
    table: 'chapters',
    type: 'chapter',
    except: ['sort_order', 'word_count', 'asset_association_overrides_json', 'humanized_from'],
  },
  { table: 'chapters', type: 'project', id: 'project_id', columns: ['sort_order'], isPart: true },
  { table: 'chapters', type: 'chapter_asset_association', columns: ['asset_association_overrides_json'] },
  {
    table: 'chapter_asset_associations',
    type: 'chapter_asset_association',
    id: 'chapter_id',
    columns: ['overrides_json'],
  },
  { table: 'chapter_versions', type: 'chapter_version' },
  { table: 'chapter_parallel_documents', type: 'chapter_parallel_document' },
  { table: 'global_assistant_sessions', type: 'assistant_session', except: ['sort_order', 'active'] },
  ...listed('plot_threads', 'plot_thread'),
  { table: 'knowledge_documents', type: 'knowledge_document' },
  { table: 'story_character_state', type: 'story_character_state', except: ['chapter_id'] },
  { table: 'story_foreshadowing', type: 'story_foreshadowing' },
  { table: 'story_relationships', type: 'story_relationship' },
  { table: 'story_timeline', type: 'story_timeline', except: ['chapter_id', 'text_length', 'due', 'read_text'] },
  { table: 'story_world_rules', type: 'story_world_rule' },
  { table: 'story_countdown_clocks', type: 'story_countdown_clock' },
]

const TEAM_TYPES = WORKSPACE_CLOUD_SYNC_ENTITY_TYPES.filter((type) => leavesSyncMark('team', type))
const MARKED_PROJECT = `project.local_project_id = NEW.project_id
      AND (project.owner_type <> 'team' OR NEW.entity_type IN (${TEAM_TYPES.map((type) => `'${type}'`).join(', ')}))`
const MARKED_ENTITY = `entity.project_id = NEW.project_id AND entity.entity_type = NEW.entity_type
      AND entity.entity_id = NEW.entity_id`
/** A record made in a team project counts as known from the revision at which it was first marked. */
const KNOWN_AT =
  "iif(project.owner_type = 'team' AND project.cloud_project_id <> '', max(1, project.cloud_revision), 0)"
const INTENT = "iif(NEW.deleted, 'explicit-user-action', '')"
const NOW = "strftime('%Y-%m-%dT%H:%M:%fZ', 'now')"

/**
 * The one rule for all marks. A changed record has no payload hash until it is built, so that an answer to an older
 * version cannot clean it. As long as it keeps the semantic hash of the version that was in step with the cloud, a change
 * that was taken back is recognised. A project without a row gets no marks: its import takes all of it.
 */
const MARK_RULE = `CREATE TRIGGER cloud_sync_mark INSTEAD OF INSERT ON cloud_sync_marks BEGIN
    UPDATE cloud_sync_entities AS entity SET
      semantic_hash = CASE WHEN NEW.deleted THEN '${DELETED_PAYLOAD_HASH}'
        WHEN entity.dirty = 1 AND entity.payload_hash <> '' THEN '' ELSE entity.semantic_hash END,
      payload_hash = iif(NEW.deleted, '${DELETED_PAYLOAD_HASH}', ''),
      dirty = 1, deleted = NEW.deleted, deletion_intent = ${INTENT},
      cloud_revision = iif(entity.last_remote_hash = '' AND entity.last_seen_revision = 0,
        max(entity.cloud_revision, ${KNOWN_AT}), entity.cloud_revision),
      updated_at = ${NOW}
    FROM cloud_sync_projects AS project WHERE ${MARKED_PROJECT} AND ${MARKED_ENTITY};

    INSERT INTO cloud_sync_entities (project_id, entity_type, entity_id, payload_hash, semantic_hash, cloud_revision,
      dirty, deleted, deletion_intent, updated_at)
    SELECT NEW.project_id, NEW.entity_type, NEW.entity_id, iif(NEW.deleted, '${DELETED_PAYLOAD_HASH}', ''),
      iif(NEW.deleted, '${DELETED_PAYLOAD_HASH}', ''), ${KNOWN_AT}, 1, NEW.deleted, ${INTENT}, ${NOW}
    FROM cloud_sync_projects AS project
    WHERE ${MARKED_PROJECT} AND NOT EXISTS (SELECT 1 FROM cloud_sync_entities AS entity WHERE ${MARKED_ENTITY});
  END`

/** A record of the library belongs to every project that has selected it. */
const REFERENCE_WORKS = [
  ...(['INSERT', 'UPDATE', 'DELETE'] as const).map((event) => {
    const isDeleted = event === 'DELETE'
    return `CREATE TRIGGER cloud_sync_mark_reference_works_${event} AFTER ${event} ON reference_works BEGIN
      INSERT INTO cloud_sync_marks SELECT project.id, 'reference_work', work.value, ${isDeleted ? 1 : 0}
        FROM projects AS project
        JOIN json_each(iif(json_valid(reference_works_json), reference_works_json, '[]')) AS work
        WHERE work.value = ${isDeleted ? 'OLD' : 'NEW'}.id;
      END`
  }),
  `CREATE TRIGGER cloud_sync_mark_selected_works AFTER UPDATE OF reference_works_json ON projects BEGIN
    INSERT INTO cloud_sync_marks SELECT NEW.id, 'reference_work', value, 0 FROM (
      SELECT value FROM json_each(iif(json_valid(OLD.reference_works_json), OLD.reference_works_json, '[]'))
      UNION SELECT value FROM json_each(iif(json_valid(NEW.reference_works_json), NEW.reference_works_json, '[]')));
    END`,
]

/** The library's documents change hands. */
const MOVED_DOCUMENTS = `CREATE TRIGGER cloud_sync_mark_moved_documents AFTER UPDATE OF project_id ON knowledge_documents
  WHEN OLD.project_id <> NEW.project_id BEGIN
    INSERT INTO cloud_sync_marks VALUES (OLD.project_id, 'knowledge_document', OLD.id, 1);
  END`

/** A change of pictures waits for as long as its record does. */
const SENT_PICTURES = `CREATE TRIGGER cloud_sync_mark_sent_pictures AFTER UPDATE OF dirty, deleted ON cloud_sync_entities
  WHEN NEW.dirty = 0 OR NEW.deleted = 1 BEGIN
    DELETE FROM cloud_sync_image_publications
      WHERE project_id = NEW.project_id AND entity_type = NEW.entity_type AND entity_id = NEW.entity_id;
  END`

function triggersOf(db: SqliteDatabase, source: Source): string[] {
  const { table, type, id = 'id', project = 'project_id', columns, except = [], isPart } = source
  const watched = columns ?? columnNames(db, table).filter((column) => !except.includes(column))
  const events = [
    { event: 'INSERT', row: 'NEW', deleted: 0 },
    { event: `UPDATE OF ${watched.map(quoteIdentifier).join(', ')}`, row: 'NEW', deleted: 0 },
    { event: 'DELETE', row: 'OLD', deleted: isPart ? 0 : 1 },
  ]
  return events.map(({ event, row, deleted }) => {
    const recordId = id.includes('row.') ? id.replaceAll('row.', `${row}.`) : `${row}.${id}`
    return `CREATE TRIGGER cloud_sync_mark_${table}_${type}_${event.slice(0, 6)} AFTER ${event} ON ${table} BEGIN
      INSERT INTO cloud_sync_marks VALUES (${row}.${project}, '${type}', ${recordId}, ${deleted});
      END`
  })
}

/** Made anew when they differ from the stored ones, so a column that is added later is watched without a change here. */
export function ensureSyncMarks(db: SqliteDatabase): void {
  const wanted = [
    MARK_RULE,
    ...SOURCES.flatMap((source) => triggersOf(db, source)),
    ...REFERENCE_WORKS,
    MOVED_DOCUMENTS,
    SENT_PICTURES,
  ]
  const stored = db.prepare<[], string>(
    "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND name GLOB 'cloud_sync_mark*' ORDER BY rowid",
  )
  if (isSameValue(stored.pluck().all(), wanted)) return
  inTransaction(db, () => {
    const names = db.prepare<[], string>(
      "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name GLOB 'cloud_sync_mark*'",
    )
    for (const name of names.pluck().all()) db.exec(`DROP TRIGGER ${quoteIdentifier(name)}`)
    db.exec(`CREATE VIEW IF NOT EXISTS cloud_sync_marks AS
      SELECT project_id, entity_type, entity_id, deleted FROM cloud_sync_entities WHERE dirty = 1`)
    for (const trigger of wanted) db.exec(trigger)
  })
}
