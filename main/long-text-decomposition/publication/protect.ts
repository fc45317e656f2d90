// A publication is watched until a saved snapshot has carried all its documents: a page may not have seen them yet.
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { WorkspacePayload } from '@shared/workspace/types'
import { publishedDocumentIds, readDocument } from './documents'

/** The pending publications, each with its documents that still exist and that the payload lacks. */
function readPending(db: SqliteDatabase, { knowledgeDocuments }: WorkspacePayload) {
  const sql = 'SELECT publication_id FROM long_text_publications WHERE delivery_pending = 1 ORDER BY rowid'
  return statement(db, sql)
    .all()
    .map((row) => {
      const id = String(row.publication_id)
      const documentIds = publishedDocumentIds(db, id)
      const carried = new Set(knowledgeDocuments.map((document) => document.id))
      const lacking = documentIds.flatMap((documentId) =>
        carried.has(documentId) ? [] : (readDocument(db, documentId) ?? []),
      )
      return { id, documentIds, lacking }
    })
}

/** For reads: changes nothing and refuses nothing. */
export function withPendingLongTextPublications(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  const lacking = readPending(db, payload).flatMap((publication) => publication.lacking)
  return lacking.length > 0 ? { ...payload, knowledgeDocuments: [...payload.knowledgeDocuments, ...lacking] } : payload
}

/** Runs inside the transaction of a save. */
export function protectPendingLongTextPublications(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  const pending = readPending(db, payload)
  if (pending.length === 0) return payload
  const owners = new Map(pending.flatMap(({ id, documentIds }) => documentIds.map((documentId) => [documentId, id])))

  const carried = payload.knowledgeDocuments.map((document) => {
    const owner = owners.get(document.id)
    const named = document.metadata.longTextPublicationId
    if (!owner || named === owner) return document
    if (named) throw new Error('知识发布与旧快照发生身份冲突，请重新载入结果后保存')
    return { ...document, metadata: { ...document.metadata, longTextPublicationId: owner } }
  })
  const markDelivered = statement(db, 'UPDATE long_text_publications SET delivery_pending = 0 WHERE publication_id = ?')
  for (const { id, lacking } of pending) if (lacking.length === 0) markDelivered.run(id)
  return { ...payload, knowledgeDocuments: [...carried, ...pending.flatMap(({ lacking }) => lacking)] }
}
