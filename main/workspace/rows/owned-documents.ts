import type { SqliteDatabase } from '@main/support/sqlite'
import { createOwnerSearch } from '@shared/knowledge/document-owners'
import { knowledgeDocumentCodec, referenceWorkCodec } from './library'
import { statement } from './statements'

interface OwnedDocument {
  id: string
  projectId: string
  /** The works of the library that it belongs to, the one that it names first. */
  owners: ReadonlySet<string>
}

/** Of all reference documents, the newest first. Their texts are not read. */
export function readOwnedDocuments(db: SqliteDatabase): OwnedDocument[] {
  const ownersOf = createOwnerSearch(
    statement(db, 'SELECT * FROM reference_works').all().map(referenceWorkCodec.fromRow),
  )
  return statement(
    db,
    `SELECT id, project_id, title, source_type, source_label, metadata_json FROM knowledge_documents
      WHERE source_type LIKE 'reference-%' ORDER BY created_at DESC, rowid DESC`,
  )
    .all()
    .map((row) => {
      const document = knowledgeDocumentCodec.fromRow(row)
      return { id: document.id, projectId: document.projectId, owners: ownersOf(document) }
    })
}
