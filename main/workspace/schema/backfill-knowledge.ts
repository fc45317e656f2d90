import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES } from '@shared/knowledge/types'
import { asRecord, dropUndefined, parseJson, trimmedText, type UnknownRecord, uniqueTrimmedList } from '@shared/values'

// Earlier versions stored knowledge documents without a project. These steps find them one where they can.

const PROJECT_SOURCE_TYPES = ['workflow-document', 'canon-fact', 'chapter-summary']
const REFERENCE_SOURCE_TYPES: string[] = KNOWLEDGE_DOCUMENT_SOURCE_TYPES.filter((type) => type.startsWith('reference-'))

const IS_FINGERPRINT = `source_type LIKE 'reference-%' AND (title LIKE '%风格指纹%' OR title LIKE '%author fingerprint%'
  OR content LIKE '%author_fingerprint%' OR content LIKE '%style_fingerprint%'
  OR metadata_json LIKE '%style-fingerprint-extract%')`

const LATEST_FINGERPRINT_RUN = `SELECT project_id FROM ai_runs
  WHERE task = 'style-fingerprint-extract' AND status = 'success' AND project_id <> ''
  ORDER BY finished_at DESC, started_at DESC, sort_order DESC LIMIT 1`

const SELECTED_PROJECT = 'SELECT selected_project_id FROM app_settings WHERE id = 1'

interface UnownedDocument {
  id: string
  sourceType: string
  metadata: UnknownRecord
}

const firstText = (db: SqliteDatabase, query: string) => trimmedText(db.prepare(query).pluck().get())

function readUnownedDocuments(db: SqliteDatabase, condition = 'TRUE'): UnownedDocument[] {
  const query = `SELECT id, source_type, metadata_json FROM knowledge_documents
    WHERE coalesce(project_id, '') = '' AND ${condition}`
  return db
    .prepare<[], [string, string, unknown]>(query)
    .raw()
    .all()
    .map(([id, sourceType, metadata]) => ({ id, sourceType, metadata: asRecord(parseJson(metadata)) }))
}

function readLibraryIndex(db: SqliteDatabase) {
  const pairs = (query: string) => new Map(db.prepare<[], [string, string]>(query).raw().all())
  const selections = pairs('SELECT id, reference_works_json FROM projects ORDER BY rowid')
  const workIdByTitle = pairs("SELECT title, id FROM reference_works WHERE title <> '' ORDER BY rowid")
  const selectingProjects = new Map<string, string[]>()
  for (const [projectId, selection] of selections) {
    for (const workId of uniqueTrimmedList(parseJson(selection))) {
      selectingProjects.set(workId, [...(selectingProjects.get(workId) ?? []), projectId])
    }
  }
  return {
    projectIds: [...selections.keys()],
    existingProject: (id: unknown) => (selections.has(trimmedText(id)) ? trimmedText(id) : undefined),
    workOf: ({ referenceWorkId, sourceTitle }: UnknownRecord) =>
      trimmedText(referenceWorkId) || workIdByTitle.get(trimmedText(sourceTitle)),
    projectsSelecting: (workId = '') => selectingProjects.get(workId) ?? [],
  }
}

function fileDocument(db: SqliteDatabase, document: UnownedDocument, projectId?: string, referenceWorkId?: string) {
  const metadata = { ...document.metadata, ...dropUndefined({ projectId, referenceWorkId }) }
  db.prepare('UPDATE knowledge_documents SET project_id = ?, metadata_json = ? WHERE id = ?').run(
    projectId ?? '',
    JSON.stringify(metadata),
    document.id,
  )
}

const theOnly = (ids: string[]) => (ids.length === 1 ? ids[0] : undefined)

export function migrateFingerprintKnowledgeProjectIds(db: SqliteDatabase): void {
  const documents = readUnownedDocuments(db, IS_FINGERPRINT)
  if (documents.length === 0) return
  const { projectIds, existingProject, workOf } = readLibraryIndex(db)
  const fallback = firstText(db, LATEST_FINGERPRINT_RUN) || firstText(db, SELECTED_PROJECT) || projectIds[0]
  inTransaction(db, () => {
    for (const document of documents) {
      const projectId = existingProject(document.metadata.projectId) ?? existingProject(fallback)
      if (projectId) fileDocument(db, document, projectId, workOf(document.metadata))
    }
  })
}

export function migrateProjectKnowledgeProjectIds(db: SqliteDatabase): void {
  const documents = readUnownedDocuments(db)
  if (documents.length === 0) return
  const { projectIds, existingProject, workOf, projectsSelecting } = readLibraryIndex(db)
  if (projectIds.length === 0) return
  const selected = existingProject(firstText(db, SELECTED_PROJECT))
  inTransaction(db, () => {
    for (const document of documents) {
      const named = existingProject(document.metadata.projectId)
      if (PROJECT_SOURCE_TYPES.includes(document.sourceType)) {
        const projectId = named ?? selected ?? theOnly(projectIds)
        if (projectId) fileDocument(db, document, projectId)
      } else if (REFERENCE_SOURCE_TYPES.includes(document.sourceType)) {
        const workId = workOf(document.metadata)
        const projectId = named ?? theOnly(projectsSelecting(workId)) ?? theOnly(projectIds)
        const hasNewWork = workId && workId !== document.metadata.referenceWorkId
        if (projectId || hasNewWork) fileDocument(db, document, projectId, workId)
      }
    }
  })
}
