import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { KNOWLEDGE_DOCUMENT_COLUMNS } from './01-base-tables'
import { addMissingColumns, OBJECT, TEXT } from './columns'

const COPIED = `id, title, source_type, source_label, content, summary, keywords_json, metadata_json,
  created_at, updated_at`

/** A document may belong to no project, which the foreign key of old files allows only as NULL. */
export function ensureKnowledgeDocumentSchema(db: SqliteDatabase): void {
  addMissingColumns(db, 'knowledge_documents', { project_id: TEXT })
  const projectKey = db.prepare(`SELECT 1 FROM pragma_foreign_key_list('knowledge_documents') WHERE "from" = ?`)
  if (!projectKey.get('project_id')) return
  inTransaction(db, () =>
    db.exec(`CREATE TABLE knowledge_documents__new (${KNOWLEDGE_DOCUMENT_COLUMNS}) STRICT;
      INSERT INTO knowledge_documents__new (project_id, ${COPIED})
        SELECT coalesce(project_id, ''), ${COPIED} FROM knowledge_documents ORDER BY rowid;
      DROP TABLE knowledge_documents;
      ALTER TABLE knowledge_documents__new RENAME TO knowledge_documents`),
  )
}

export function ensureReferenceWorkSchema(db: SqliteDatabase): void {
  addMissingColumns(db, 'reference_works', { metadata_json: OBJECT })
}
