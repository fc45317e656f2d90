import type { SqliteDatabase } from '@main/support/sqlite'
import { knowledgeDocumentCodec } from '@main/workspace/rows/library'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { KnowledgeDocument } from '@shared/knowledge/types'

export function publishedDocumentIds(db: SqliteDatabase, publicationId: string): string[] {
  const sql = 'SELECT document_id FROM long_text_publication_documents WHERE publication_id = ? ORDER BY ordinal'
  return statement(db, sql)
    .all(publicationId)
    .map((row) => String(row.document_id))
}

export function readDocument(db: SqliteDatabase, id: string): KnowledgeDocument | undefined {
  const row = selectRow(db, TABLES.knowledgeDocuments, { id })
  return row && knowledgeDocumentCodec.fromRow(row)
}
