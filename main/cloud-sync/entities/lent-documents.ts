// A project is written by the reference works that it has chosen. What was found in them lies in the author's library, of
// which whoever shares the project gets copies. Here the originals go on serving.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { knowledgeDocumentCodec } from '@main/workspace/rows/library'
import { readOwnedDocuments } from '@main/workspace/rows/owned-documents'
import { projectCodec } from '@main/workspace/rows/projects'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { localCopyId, payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { asRecord, asText } from '@shared/values'
import type { GlobalIdMaps } from './localize'
import { toEntity } from './model'

/** Those of the chosen works that no record of the project itself brings. */
export function buildLentDocuments(db: SqliteDatabase, projectId: string): WorkspaceCloudEntity[] {
  const chosen = projectCodec.fromRow(selectRow(db, TABLES.projects, { id: projectId }) ?? {}).selectedReferenceWorkIds
  if (chosen.length === 0) return []
  return readOwnedDocuments(db).flatMap(({ id, projectId: filedUnder, owners }) => {
    const referenceWorkId = chosen.find((workId) => owners.has(workId))
    const row = referenceWorkId && filedUnder !== projectId && selectRow(db, TABLES.knowledgeDocuments, { id })
    if (!row) return []
    const document = knowledgeDocumentCodec.fromRow(row)
    const copyId = localCopyId(id, projectId)
    const metadata = { ...document.metadata, projectId, referenceWorkId }
    const payload = { ...document, id: copyId, projectId, metadata }
    const { updatedAt } = document
    return [toEntity({ projectId, entityType: 'knowledge_document', entityId: copyId, payload, updatedAt })]
  })
}

/** Whether the record is a copy of a document that this machine's library has, for the same work. */
export function createLentCheck(db: SqliteDatabase, projectId: string, { referenceIds }: GlobalIdMaps) {
  const ending = localCopyId('', projectId)
  const ownerOf = statement(db, 'SELECT project_id FROM knowledge_documents WHERE id = ?')
  return (entity: WorkspaceCloudEntity): boolean => {
    const { entityType, entityId } = entity
    if (entityType !== 'knowledge_document' || !entityId.endsWith(ending)) return false
    const original = ownerOf.get(entityId.slice(0, -ending.length))
    const workId = asText(asRecord(payloadRecord(entity)?.metadata).referenceWorkId)
    return !!original && cellText(original.project_id) !== projectId && !referenceIds.has(workId)
  }
}
