// Writes records of the cloud into the tables of the workspace, one at a time, inside the transaction of a pull. Nothing
// here reaches the rows of another project, whatever ids the cloud names.

import { logWarning } from '@main/support/log-error'
import type { SqliteDatabase } from '@main/support/sqlite'
import { CHAPTER_ASSOCIATIONS } from '@main/workspace/chapters'
import { clearPendingAsset } from '@main/workspace/handoff/pending'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { referenceWorkCodec } from '@main/workspace/rows/library'
import { workflowDocumentCodec } from '@main/workspace/rows/outline'
import { projectCodec, workspaceSettingsCodec } from '@main/workspace/rows/projects'
import { deleteRow, insertFreeRow, selectRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { withDerivedColumns } from '@main/workspace/snapshot/plan'
import { changeTime, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey, STORY_STATE_TYPES } from '@shared/cloud-sync/entity-types'
import { mergeAssetExtractionStatePayload } from '@shared/extraction/state'
import { withoutSelectedWorks } from '@shared/knowledge/main-style-choices'
import { workflowDocumentDefinitions } from '@shared/stand-ins/workflow-documents'
import { asRecord, asText, isOneOf, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { filledPicturePrefixes } from '@shared/workspace/picture-prefixes'
import { deleteCloudAssetRecordByEntityId, parseAssetEntity, upsertCloudAssetRecord } from '../files/records'
import { applyStoryStateEntity, deleteStoryStateEntity } from './story-state'
import { encodePayload, isRowEntityType, type RowEntityType, WORKSPACE_ENTITY_SQLITE_TABLE } from './tables'
import { writeChapter, writeChapterAssociation } from './write-chapter'
import { type Incoming, writeRow, writeSettings } from './write-row'
import { writeSceneLocation } from './write-scene'

/** False when the record has no place here. */
type Writer = (incoming: Incoming) => boolean

function writeProject({ db, projectId, payload, updatedAt }: Incoming): boolean {
  upsertRow(db, TABLES.projects, { ...encodePayload(projectCodec, payload), id: projectId })
  const stored = selectRow(db, TABLES.workspaceSettings, { id: projectId })
  const state = mergeAssetExtractionStatePayload(
    parseJson(stored?.asset_extraction_state_json),
    payload.assetExtractionState,
  )
  const settings = { ...workspaceSettingsCodec.fromRow(stored ?? {}), ...filledPicturePrefixes(payload) }
  const { character_unified_prefix, scene_unified_prefix, prop_unified_prefix } = workspaceSettingsCodec.toRow(settings)
  const prefixes = { character_unified_prefix, scene_unified_prefix, prop_unified_prefix }
  return writeSettings(db, projectId, { ...prefixes, asset_extraction_state_json: JSON.stringify(state) }, updatedAt)
}

/** The documents of the project itself lie in its first volume. */
function documentKey(db: SqliteDatabase, projectId: string, entityId: string): Row {
  const end = entityId.lastIndexOf(':')
  const volumeId = entityId.slice(0, Math.max(end, 0))
  const isOfProject = volumeId === '' || volumeId === 'workspace'
  const first = 'SELECT id FROM outline_volumes WHERE project_id = ? ORDER BY sort_order, rowid LIMIT 1'
  return {
    project_id: projectId,
    volume_id: isOfProject ? cellText(statement(db, first).get(projectId)?.id) : volumeId,
    doc_key: entityId.slice(end + 1),
  }
}

function writeWorkflowDocument({ db, projectId, entityId, payload }: Incoming): boolean {
  const key = documentKey(db, projectId, entityId)
  const position = workflowDocumentDefinitions.findIndex((definition) => definition.key === key.doc_key)
  if (!key.volume_id || position < 0) return false
  const row = { ...encodePayload(workflowDocumentCodec, payload), ...key }
  if (updateRow(db, TABLES.workflowDocuments, row)) return true
  const id = [projectId, key.volume_id, key.doc_key].join(':')
  return insertFreeRow(db, TABLES.workflowDocuments, { ...row, id, sort_order: position })
}

function writeReferenceWork({ db, entityId, payload }: Incoming): boolean {
  const table = TABLES.referenceWorks
  const row = { ...encodePayload(referenceWorkCodec, payload), id: entityId }
  upsertRow(db, table, withDerivedColumns(table, row, !selectRow(db, table, row)))
  return true
}

function writeAsset({ db, ...change }: Incoming): boolean {
  try {
    const record = parseAssetEntity(change)
    if (record) upsertCloudAssetRecord(db, { ...record, projectId: change.projectId })
    return !!record
  } catch (error) {
    // One path that leads elsewhere must not keep a project from ever being pulled.
    logWarning(`[workspace-sync] file of ${change.entityId} is refused:`, error)
    return false
  }
}

type SettingColumn = 'visual_style_profile_json' | 'fusion_workspace_json'

const writeSetting =
  (column: SettingColumn): Writer =>
  ({ db, projectId, payload, updatedAt }) =>
    writeSettings(db, projectId, { [column]: JSON.stringify(payload) }, updatedAt)

const WRITERS: Record<string, Writer> = {
  project: writeProject,
  scene_location: writeSceneLocation,
  chapter: writeChapter,
  chapter_asset_association: writeChapterAssociation,
  workflow_document: writeWorkflowDocument,
  visual_style_profile: writeSetting('visual_style_profile_json'),
  fusion_workspace: writeSetting('fusion_workspace_json'),
  reference_work: writeReferenceWork,
  asset: writeAsset,
  ...Object.fromEntries(STORY_STATE_TYPES.map((type) => [type, applyStoryStateEntity])),
}

/** What must be here before the record: without it the record would be lost from sight, or refused by its table. */
const PARENTS: Record<string, (payload: UnknownRecord) => [type: RowEntityType, id: unknown][]> = {
  character_relationship: ({ fromCharacterId, toCharacterId }) => [
    ['character', fromCharacterId],
    ['character', toCharacterId],
  ],
  organization_membership: ({ characterId, organizationId }) => [
    ['character', characterId],
    ['organization', organizationId],
  ],
  chapter_asset_association: ({ chapterId }) => [['chapter', chapterId]],
  chapter_parallel_document: ({ chapterId }) => [['chapter', chapterId]],
}

export const parentsOf = ({ entityType, payload }: Pick<WorkspaceEntityChange, 'entityType' | 'payload'>) =>
  (PARENTS[entityType]?.(asRecord(payload)) ?? []).map(([type, id]) => ({ entityType: type, entityId: asText(id) }))

/** The records with which it is deleted and comes back. A version can stand without its chapter, but nobody would see it. */
export const ownersOf = (record: Pick<WorkspaceEntityChange, 'entityType' | 'payload'>) =>
  record.entityType === 'chapter_version'
    ? [{ entityType: 'chapter' as const, entityId: asText(asRecord(record.payload).chapterId) }]
    : parentsOf(record)

/** `arriving` names records that are about to be written. */
export function lacksParent(
  db: SqliteDatabase,
  record: Pick<WorkspaceEntityChange, 'projectId' | 'entityType' | 'payload'>,
  arriving?: ReadonlySet<string>,
): boolean {
  return parentsOf(record).some((parent) => {
    const row = { project_id: record.projectId, id: parent.entityId }
    return (
      !arriving?.has(entityKey(parent)) && !selectRow(db, WORKSPACE_ENTITY_SQLITE_TABLE[parent.entityType].target, row)
    )
  })
}

/**
 * Writes the record of an upsert whose payload is localized. False when it has no place here: its parent is missing, or
 * its id belongs to another project. Its marks are the caller's business, once all of a pull is written.
 */
export function upsertWorkspaceEntityRow(db: SqliteDatabase, change: WorkspaceEntityChange): boolean {
  const { entityType, payload } = change
  if (!isRecord(payload) || lacksParent(db, change)) return false
  const incoming = { ...change, db, payload, updatedAt: changeTime(change.updatedAt) }
  const writer = WRITERS[entityType]
  if (writer) return writer(incoming)
  if (!isRowEntityType(entityType)) return true
  const kind = WORKSPACE_ENTITY_SQLITE_TABLE[entityType]
  return writeRow(incoming, kind, kind.toRow(payload))
}

/** Other projects may use the work. */
function deselectReferenceWork(db: SqliteDatabase, projectId: string, workId: string): void {
  const row = selectRow(db, TABLES.projects, { id: projectId })
  if (!row) return
  const project = projectCodec.fromRow(row)
  const selectedReferenceWorkIds = withoutSelectedWorks(project.selectedReferenceWorkIds, (id) => id === workId)
  const { reference_works_json } = projectCodec.toRow({ ...project, selectedReferenceWorkIds })
  updateRow(db, TABLES.projects, { id: projectId, reference_works_json })
}

type Deletion = Pick<Incoming, 'db' | 'projectId' | 'entityId' | 'updatedAt'>

const deleteAssociation = ({ db, projectId, entityId }: Deletion) =>
  deleteRow(db, CHAPTER_ASSOCIATIONS, { project_id: projectId, chapter_id: entityId })

const clearSetting =
  (column: SettingColumn) =>
  ({ db, projectId, updatedAt }: Deletion) =>
    void writeSettings(db, projectId, { [column]: 'null' }, updatedAt)

const DELETERS: Record<string, (deletion: Deletion) => void> = {
  asset: ({ db, projectId, entityId }) => deleteCloudAssetRecordByEntityId(db, projectId, entityId),
  visual_style_profile: clearSetting('visual_style_profile_json'),
  fusion_workspace: clearSetting('fusion_workspace_json'),
  reference_work: ({ db, projectId, entityId }) => deselectReferenceWork(db, projectId, entityId),
  workflow_document: ({ db, projectId, entityId }) =>
    deleteRow(db, TABLES.workflowDocuments, documentKey(db, projectId, entityId)),
  chapter_asset_association: deleteAssociation,
}

export function deleteWorkspaceEntityRow(db: SqliteDatabase, change: WorkspaceEntityChange): void {
  const { projectId, entityType, entityId } = change
  const deletion = { db, projectId, entityId, updatedAt: changeTime(change.updatedAt) }
  DELETERS[entityType]?.(deletion)
  if (entityType === 'chapter') deleteAssociation(deletion)
  if (isRowEntityType(entityType)) {
    const { table, target } = WORKSPACE_ENTITY_SQLITE_TABLE[entityType]
    const row = { project_id: projectId, id: entityId }
    if (deleteRow(db, target, row)) clearPendingAsset(db, table, row)
  }
  deleteStoryStateEntity(db, change)
}

const TIES = [
  ['character_relationship', 'from_character_id, to_character_id'],
  ['organization_membership', 'character_id, organization_id'],
] as const

type EntityId = Pick<WorkspaceEntityChange, 'projectId' | 'entityType' | 'entityId'>

/** What goes with a character or an organisation that is deleted. */
export function readTiesOf(db: SqliteDatabase, { projectId, entityType: end, entityId }: EntityId) {
  if (!isOneOf(end, ['character', 'organization'])) return []
  return TIES.flatMap(([entityType, ends]) => {
    const { name } = WORKSPACE_ENTITY_SQLITE_TABLE[entityType].table
    const rows = statement(db, `SELECT id FROM ${name} WHERE project_id = ? AND ? IN (${ends})`).all(
      projectId,
      entityId,
    )
    return rows.map(({ id }) => ({ projectId, entityType, entityId: cellText(id) }))
  })
}

/**
 * Deletes what this machine still ties to a character or an organisation that is gone, as its author's own deletion would
 * have. The machine that deleted it did not know of these ties, so unlike the deletion they leave marks to be sent.
 */
export function deleteTiesOf(db: SqliteDatabase, deletion: WorkspaceEntityChange): WorkspaceEntityChange[] {
  return readTiesOf(db, deletion).map((tie) => {
    const { target } = WORKSPACE_ENTITY_SQLITE_TABLE[tie.entityType]
    deleteRow(db, target, { project_id: tie.projectId, id: tie.entityId })
    return { ...deletion, ...tie }
  })
}
