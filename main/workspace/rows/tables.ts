import { cellText, type Row } from './codec'

export interface Table {
  name: string
  /** The columns that tell one row from another. */
  key: readonly string[]
  /** Brings rows from the order of their insertion into that of their list. */
  order?: (rows: Row[]) => Row[]
  /** The list stands newest first, so its last record is inserted first. */
  newestFirst?: boolean
  /** The name by which a page asks for a deletion outright. */
  entityType?: string
}

/** Rows by table, in the order of their insertion. */
export type TableRows = Map<Table, Row[]>

function later(a: Row, b: Row): number {
  const [left, right] = [cellText(a.created_at), cellText(b.created_at)]
  return left === right ? 0 : left > right ? -1 : 1
}

const position = (a: Row, b: Row) => Number(a.sort_order) - Number(b.sort_order)
const byPosition = (rows: Row[]) => rows.sort(position)
const NEWEST_FIRST = { newestFirst: true, order: (rows: Row[]) => rows.reverse().sort(later) }

const shared = (name: string, more: Partial<Table> = {}): Table => ({ name, key: ['id'], ...more })
const ofProject = (name: string, more: Partial<Table> = {}): Table => ({
  name,
  key: ['project_id', 'id'],
  order: byPosition,
  ...more,
})

/** Every table of a snapshot. */
export const TABLES = {
  appSettings: shared('app_settings'),
  projects: shared('projects'),
  knowledgeDocuments: shared('knowledge_documents', { ...NEWEST_FIRST, entityType: 'knowledge_document' }),
  referenceWorks: shared('reference_works', { ...NEWEST_FIRST, entityType: 'reference_work' }),
  coverWorkbenchHistory: shared('cover_workbench_history', {
    order: (rows) => rows.sort((a, b) => position(a, b) || later(a, b)),
  }),
  workspaceSettings: shared('project_workspace_settings'),
  worldviewEntries: ofProject('worldview_entries', { entityType: 'worldview_entry' }),
  characters: ofProject('characters', { entityType: 'character' }),
  organizations: ofProject('organizations', { entityType: 'organization' }),
  characterRelationships: ofProject('character_relationships', { entityType: 'character_relationship' }),
  organizationMemberships: ofProject('organization_memberships', { entityType: 'organization_membership' }),
  sceneFamilies: ofProject('scene_families', { entityType: 'scene_family' }),
  sceneLocations: ofProject('scene_locations', { entityType: 'scene_location' }),
  propItems: ofProject('prop_items', { entityType: 'prop_item' }),
  inspirationEntries: ofProject('inspiration_entries', { entityType: 'inspiration_entry' }),
  outlineVolumes: ofProject('outline_volumes', { entityType: 'outline_volume' }),
  workflowDocuments: ofProject('workflow_documents', { key: ['project_id', 'volume_id', 'doc_key'] }),
  outlineItems: ofProject('outline_items', { entityType: 'outline_item' }),
  chapters: ofProject('chapters', { entityType: 'chapter' }),
  chapterVersions: ofProject('chapter_versions', { ...NEWEST_FIRST, entityType: 'chapter_version' }),
  chapterParallelDocuments: ofProject('chapter_parallel_documents', {
    order: undefined,
    entityType: 'chapter_parallel_document',
  }),
  messages: ofProject('ai_messages'),
  globalAssistantSessions: ofProject('global_assistant_sessions', { entityType: 'assistant_session' }),
  aiRuns: ofProject('ai_runs'),
  plotThreads: ofProject('plot_threads', { entityType: 'plot_thread' }),
}

/** Thousands of versions gather behind a book, and hardly one is looked at: whoever needs them asks for them. */
export const ALL_BUT_VERSIONS = Object.values(TABLES).filter((table) => table !== TABLES.chapterVersions)

/** The column that names the project of a row, in a table that has one. */
export const ownerColumn = (table: Table) =>
  table === TABLES.projects || table === TABLES.workspaceSettings ? 'id' : 'project_id'

/** Whether its rows belong to the workspace of one project. Documents only name theirs. */
export const isOfBook = (table: Table) => table === TABLES.workspaceSettings || table.key.includes('project_id')

/** For a chapter this is its chapter key. */
export function rowKey(table: Table, row: Row): string {
  return table.key.map((column) => row[column]).join('\0')
}
