// What an archive holds. Writer, reader, manifest and overwrite all follow from the first table.
import { createEmptyAssetExtractionState } from '@shared/extraction/state'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ModuleSelection, ProjectArchiveModule } from './modules'

interface ArchivedField<Value> {
  /** Its file below `workspace/`. Fields that share one are the members of an object there. */
  entry: string
  /** It is imported with any of these. */
  modules: readonly ProjectArchiveModule[]
  /** Its value in an archive that lacks it. */
  absent: Value
  /** Whether the manifest counts it under its first module. */
  counted: boolean
}

const list = (entry: string, module: ProjectArchiveModule) => ({ entry, modules: [module], absent: [], counted: true })

function value<Value>(entry: string, absent: Value, ...modules: ProjectArchiveModule[]): ArchivedField<Value> {
  return { entry, modules, absent, counted: false }
}

/** A new field of the workspace does not compile until it has its row. */
export const ARCHIVED_FIELDS: { [Field in keyof ProjectWorkspace]: ArchivedField<ProjectWorkspace[Field]> } = {
  worldviewEntries: list('worldview', 'worldview'),
  characterUnifiedPrefix: value('characters', '', 'characters'),
  characters: list('characters', 'characters'),
  organizations: list('characters', 'characters'),
  characterRelationships: list('relations', 'relations'),
  organizationMemberships: list('relations', 'relations'),
  sceneUnifiedPrefix: value('scene-prefix', '', 'scenes'),
  sceneGraphAutoModeEnabled: value('scene-auto-mode', false, 'scenes'),
  sceneFamilies: value('scenes', [], 'scenes'),
  sceneLocations: list('scenes', 'scenes'),
  propUnifiedPrefix: value('prop-prefix', '', 'props'),
  visualStyleProfile: value('visual-style-profile', null, 'characters', 'scenes', 'props'),
  propItems: list('props', 'props'),
  inspirationEntries: list('inspiration', 'inspiration'),
  outlineVolumes: list('outline', 'outline'),
  outlineItems: list('outline', 'outline'),
  plotThreads: list('plotThreads', 'plotThreads'),
  fusionWorkspace: { ...value('fusion', null, 'fusion'), counted: true },
  assetExtractionState: value('assetExtractionState', createEmptyAssetExtractionState()),
  chapters: list('chapters', 'chapters'),
  chapterVersions: list('chapterVersions', 'chapterVersions'),
  chapterParallelDocuments: list('chapterParallelDocuments', 'chapterParallelDocuments'),
  workflowDocuments: list('workflowDocuments', 'workflowDocuments'),
  aiRuns: list('aiRuns', 'aiRuns'),
  messages: list('assistantSessions', 'assistantSessions'),
  globalAssistantSessions: list('assistantSessions', 'assistantSessions'),
  activeGlobalAssistantSessionId: value('assistantSessions', '', 'assistantSessions'),
}

const STORY_STATE = 'The story state is made again from the chapters.'
const REVIEWS = 'Reviews are notes on one state of the text, and no part of the format.'
const SCREENPLAYS = 'What the screenplay tasks have written is no part of the format.'

const forOneReason = (reason: string, tables: string[]) => Object.fromEntries(tables.map((table) => [table, reason]))

/** The tables with rows of a project that no archive holds, and why. A test fails for a table that is in neither. */
export const TABLES_LEFT_BEHIND: Readonly<Record<string, string>> = {
  workspace_mutation_log: 'Receipts of saves on this machine.',
  chapter_asset_associations: 'Its rows travel inside their chapters.',
  asset_extraction_runs: 'Progress of extractions on this machine.',
  decomposition_asset_writes: 'Receipts of jobs on this machine.',
  decomposition_pending_assets: 'A hand-over between a job and a window of this machine.',
  long_text_publications: 'Receipts of jobs on this machine.',
  assistant_sessions: "The chapter assistant's conversations are no part of the format.",
  chapter_review_sessions: REVIEWS,
  chapter_review_batches: REVIEWS,
  chapter_review_checkpoints: REVIEWS,
  screenplay_artifacts: SCREENPLAYS,
  screenplay_artifact_versions: SCREENPLAYS,
  storyboard_emotion_profiles: 'A cache of analyses that can be made again.',
  removed_images: 'Keeps the recovery on this machine from bringing deleted pictures back.',
  feishu_imported_cells: 'What an import from Feishu has seen on this machine.',
  performance_events: 'Timings of this machine.',
  skill_usage_log: 'Statistics of this machine.',
  story_character_state: STORY_STATE,
  story_foreshadowing: STORY_STATE,
  story_relationships: STORY_STATE,
  story_timeline: STORY_STATE,
  story_world_rules: STORY_STATE,
  story_countdown_clocks: STORY_STATE,
  story_embeddings: 'A search index.',
  text_digests: 'Made from texts that travel.',
  ...forOneReason('What a market scan found; it can be scanned again.', [
    'market_novels',
    'market_scan_runs',
    'market_rank_items',
    'market_chapters',
    'market_deconstructions',
  ]),
  ...forOneReason('How this machine stands against the cloud.', [
    'cloud_sync_projects',
    'cloud_sync_entities',
    'cloud_sync_outbox',
    'cloud_sync_patch_log',
    'cloud_sync_run_log',
    'cloud_sync_conflicts',
    'cloud_sync_orphans',
    'cloud_sync_unread',
    'cloud_sync_agreed',
    'cloud_sync_sent',
    'cloud_sync_own_texts',
    'cloud_sync_assets',
    'cloud_sync_asset_versions',
    'cloud_sync_asset_imports',
    'cloud_sync_asset_recovery',
    'cloud_sync_image_deletions',
    'cloud_sync_legacy_image_reconciliation',
    'cloud_sync_image_publications',
    'workspace_assets',
    'workspace_asset_references',
    'workspace_asset_migration_ledger',
    'workspace_asset_migration_runs',
    'workspace_asset_gc_queue',
    'canvas_asset_bindings',
    'canvas_revision_asset_dependencies',
    'scene_identity_merge_audit',
  ]),
  ...forOneReason('Belongs to the team, in whose cloud it stays.', [
    'cloud_asset_nodes',
    'cloud_asset_media',
    'cloud_graph_asset_refs',
    'cloud_asset_deletion_events',
    'cloud_asset_library_state',
    'cloud_asset_node_bindings',
    'cloud_asset_media_cache',
    'team_production_work_items',
    'team_production_leases',
    'team_production_fencing',
    'team_production_drafts',
    'team_production_revisions',
    'team_production_final_reviews',
    'team_production_activity',
  ]),
  ...forOneReason('A list of the pictures on this machine.', [
    'workspace_image_migration_runs',
    'workspace_image_migration_entries',
    'workspace_image_assets',
    'workspace_image_references',
  ]),
}

export const WORKSPACE_FIELDS = Object.keys(ARCHIVED_FIELDS) as readonly (keyof ProjectWorkspace)[]

export function absentWorkspace(): ProjectWorkspace {
  const entries = WORKSPACE_FIELDS.map((field) => [field, ARCHIVED_FIELDS[field].absent])
  return Object.fromEntries(entries)
}

/** `current`, with the fields of the selected modules taken whole from `incoming`. */
export function withSelectedFields(
  current: ProjectWorkspace,
  incoming: ProjectWorkspace,
  selected: ModuleSelection,
): ProjectWorkspace {
  const fields = WORKSPACE_FIELDS.filter((field) => ARCHIVED_FIELDS[field].modules.some((name) => selected.has(name)))
  return { ...current, ...Object.fromEntries(fields.map((field) => [field, incoming[field]])) }
}
