// The records of one project as they travel, read from their rows. What a record says follows from its own row alone, so
// one record can be built without the others, and two machines that hold the same row build the same record.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { referenceWorkCodec } from '@main/workspace/rows/library'
import { workflowDocumentCodec } from '@main/workspace/rows/outline'
import { projectCodec, workspaceSettingsCodec } from '@main/workspace/rows/projects'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import {
  STORY_STATE_TYPES,
  type SyncedEntityType,
  WORKSPACE_CLOUD_SYNC_ENTITY_TYPES,
} from '@shared/cloud-sync/entity-types'
import { createEmptyAssetExtractionState } from '@shared/extraction/state'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { isDefaultWorkflowDocument } from '@shared/outline/workflow-documents'
import { asText, EPOCH_ISO, isOneOf, parseIsoTime, parseJson, type UnknownRecord } from '@shared/values'
import { filledPicturePrefixes } from '@shared/workspace/picture-prefixes'
import { STORY_STATE_TABLES } from './story-state'
import { isRowEntityType, type RowEntityType, WORKSPACE_ENTITY_SQLITE_TABLE } from './tables'

export interface StoredRecord {
  entityType: string
  entityId: string
  payload: UnknownRecord
  updatedAt: string
}

interface Source {
  db: SqliteDatabase
  projectId: string
  /** The time of whatever has none of its own. */
  projectUpdatedAt: string
}

/** The records of one kind, or those with these ids. */
type Reader = (source: Source, ids?: readonly string[]) => Omit<StoredRecord, 'entityType'>[]

/** Never the present time, which would change at every look. */
export const projectUpdatedAt = ({ last_edited }: Row = {}): string => parseIsoTime(last_edited) ?? EPOCH_ISO

function rowsOf({ db, projectId }: Source, table: string, ids?: readonly string[]): Row[] {
  if (!ids) return statement(db, `SELECT * FROM ${table} WHERE project_id = ? ORDER BY rowid`).all(projectId)
  const row = statement(db, `SELECT * FROM ${table} WHERE project_id = ? AND id = ?`)
  return ids.flatMap((id) => row.all(projectId, id))
}

function recordsOf(type: RowEntityType): Reader {
  const { table, fromRow } = WORKSPACE_ENTITY_SQLITE_TABLE[type]
  return (source, ids) =>
    rowsOf(source, table.name, ids).map((row) => {
      const payload = fromRow(row)
      const updatedAt = asText(payload.updatedAt) || asText(payload.createdAt) || source.projectUpdatedAt
      return { entityId: cellText(row.id), payload, updatedAt }
    })
}

function withoutMember(read: Reader, member: string): Reader {
  return (source, ids) =>
    read(source, ids).map(({ payload, ...record }) => {
      const { [member]: left, ...rest } = payload
      return { ...record, payload: rest }
    })
}

const settingsRow = ({ db, projectId }: Source) => selectRow(db, TABLES.workspaceSettings, { id: projectId }) ?? {}
const projectRow = ({ db, projectId }: Source) => selectRow(db, TABLES.projects, { id: projectId })

/** A record that the project has once, under its own id. */
const ofProject =
  (read: (source: Source) => object | null | undefined): Reader =>
  (source, ids) => {
    if (ids && !ids.includes(source.projectId)) return []
    const payload = read(source)
    if (!payload) return []
    const updatedAt = ('updatedAt' in payload && asText(payload.updatedAt)) || source.projectUpdatedAt
    return [{ entityId: source.projectId, payload: { ...payload }, updatedAt }]
  }

function readProject(source: Source) {
  const row = projectRow(source)
  const stored = settingsRow(source)
  const settings = workspaceSettingsCodec.fromRow(stored)
  const assetExtractionState = stored.asset_extraction_state_json
    ? settings.assetExtractionState
    : createEmptyAssetExtractionState()
  return row && { ...projectCodec.fromRow(row), ...filledPicturePrefixes({ ...settings }), assetExtractionState }
}

const filled = (text: string | undefined) => text || undefined

/** What an association says to other machines: of media in the cloud only which they are, not where they lie here. */
export function chapterAssetAssociationPayload(chapterId: string, stored: unknown, updatedAt: string) {
  const overrides = normalizeChapterAssetAssociationOverrides(stored)
  const cloudAssetRefs = overrides.cloudAssetRefs.map((ref) => ({
    cloudProjectId: ref.cloudProjectId,
    cloudNodeId: ref.cloudNodeId,
    cloudMediaId: ref.cloudMediaId,
    sha256: ref.sha256,
    revision: ref.revision,
    graphEntityType: ref.graphEntityType,
    graphEntityId: filled(ref.graphEntityId),
    label: filled(ref.label),
  }))
  return { chapterId, overrides: { ...overrides, cloudAssetRefs }, updatedAt }
}

const readAssociations: Reader = ({ db, projectId, projectUpdatedAt }, ids) => {
  const sql = `SELECT chapter.id, association.updated_at,
      coalesce(overrides_json, asset_association_overrides_json) AS overrides_json
    FROM chapters AS chapter LEFT JOIN chapter_asset_associations AS association
      ON association.project_id = chapter.project_id AND association.chapter_id = chapter.id
    WHERE chapter.project_id = ?`
  const rows = ids
    ? ids.flatMap((id) => statement(db, `${sql} AND chapter.id = ?`).all(projectId, id))
    : statement(db, `${sql} ORDER BY chapter.rowid`).all(projectId)
  return rows.map((row) => {
    const id = cellText(row.id)
    const updatedAt = parseIsoTime(row.updated_at) ?? projectUpdatedAt
    const payload = chapterAssetAssociationPayload(id, parseJson(row.overrides_json), updatedAt)
    return { entityId: id, payload, updatedAt }
  })
}

const readWorkflowDocuments: Reader = ({ db, projectId, projectUpdatedAt }, ids) =>
  statement(db, 'SELECT * FROM workflow_documents WHERE project_id = ? ORDER BY rowid')
    .all(projectId)
    .flatMap((row) => {
      const document = workflowDocumentCodec.fromRow(row)
      const entityId = `${row.volume_id}:${document.key}`
      if (isDefaultWorkflowDocument(document) || (ids && !ids.includes(entityId))) return []
      const payload = { ...document, volumeId: cellText(row.volume_id) }
      return [{ entityId, payload, updatedAt: document.updatedAt || projectUpdatedAt }]
    })

/** A work of the library belongs to every project that has selected it. */
const readReferenceWorks: Reader = (source, ids) => {
  const row = projectRow(source)
  const selected = row ? projectCodec.fromRow(row).selectedReferenceWorkIds : []
  return selected.flatMap((id) => {
    const work = (!ids || ids.includes(id)) && selectRow(source.db, TABLES.referenceWorks, { id })
    if (!work) return []
    const payload = referenceWorkCodec.fromRow(work)
    const updatedAt = asText(payload.metadata.updatedAt) || payload.analysis?.createdAt || source.projectUpdatedAt
    return [{ entityId: id, payload: { ...payload }, updatedAt }]
  })
}

function readStoryState(type: (typeof STORY_STATE_TYPES)[number]): Reader {
  const { name, fromRow } = STORY_STATE_TABLES[type]
  return (source, ids) =>
    rowsOf(source, name, ids).map((row) => ({
      entityId: cellText(row.id),
      payload: { ...fromRow(row) },
      updatedAt: cellText(row.updated_at),
    }))
}

/** A volume travels without its documents, which are records too: in two places, one edit could undo another. */
const READERS: Partial<Record<SyncedEntityType, Reader>> = {
  project: ofProject(readProject),
  // Each machine works the key out, and of two equal scenes only one has it.
  scene_location: withoutMember(recordsOf('scene_location'), 'identityKey'),
  chapter: withoutMember(recordsOf('chapter'), 'assetAssociationOverrides'),
  chapter_asset_association: readAssociations,
  workflow_document: readWorkflowDocuments,
  visual_style_profile: ofProject((source) => workspaceSettingsCodec.fromRow(settingsRow(source)).visualStyleProfile),
  fusion_workspace: ofProject((source) => workspaceSettingsCodec.fromRow(settingsRow(source)).fusionWorkspace),
  reference_work: readReferenceWorks,
}

function readerOf(type: SyncedEntityType): Reader {
  if (isOneOf(type, STORY_STATE_TYPES)) return readStoryState(type)
  return READERS[type] ?? (isRowEntityType(type) ? recordsOf(type) : () => [])
}

/** Of every type but `asset`, in the order of the types: a record stands after those that it refers to. */
export function readStoredRecords(
  db: SqliteDatabase,
  projectId: string,
  wanted: ReadonlyMap<string, readonly string[] | undefined> | undefined,
): StoredRecord[] {
  const source = {
    db,
    projectId,
    projectUpdatedAt: projectUpdatedAt(selectRow(db, TABLES.projects, { id: projectId })),
  }
  return WORKSPACE_CLOUD_SYNC_ENTITY_TYPES.flatMap((entityType) => {
    if (wanted && !wanted.has(entityType)) return []
    return readerOf(entityType)(source, wanted?.get(entityType)).map((record) => ({ entityType, ...record }))
  })
}
