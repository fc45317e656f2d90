import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { knowledgeDocumentCodec, referenceWorkCodec } from '@main/workspace/rows/library'
import { statement } from '@main/workspace/rows/statements'
import { projectReadOptions } from '@main/workspace/snapshot/project'
import { readWorkspaceSnapshot } from '@main/workspace/snapshot/read'
import type { ArchiveRecords } from '@shared/archives/types'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { uniqueBy } from '@shared/values'

const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC'
const IN_LIST = 'IN (SELECT value FROM json_each(?))'
const metadata = (member: string) => `iif(json_valid(metadata_json), metadata_json ->> '$.${member}', NULL)`
const listOf = (texts: string[]) => JSON.stringify(texts.filter(Boolean))

/** The project's own documents, then those of its reference works, under whichever project they are filed. */
function readProjectKnowledgeDocuments(db: SqliteDatabase, projectId: string, works: ReferenceWork[]) {
  const select = (condition: string, ...values: string[]): KnowledgeDocument[] =>
    statement(db, `SELECT * FROM knowledge_documents WHERE ${condition} ${NEWEST_FIRST}`)
      .all(values)
      .map(knowledgeDocumentCodec.fromRow)
  const documents = select('project_id = ?', projectId)
  if (works.length > 0) {
    const ofWorks = `source_type LIKE 'reference-%'
      AND iif(coalesce(${metadata('referenceWorkId')}, '') <> '', ${metadata('referenceWorkId')} ${IN_LIST},
        ${metadata('sourceTitle')} ${IN_LIST})`
    const [ids, titles] = [works.map(({ id }) => id), works.map(({ title }) => title)]
    for (const document of select(ofWorks, listOf(ids), listOf(titles))) documents.push(document)
  }
  return uniqueBy(documents, ({ id }) => id)
    .filter(({ id }) => id)
    .map((document) => ({ ...document, projectId: document.projectId || projectId }))
}

const readOwnersOfDocuments = (db: SqliteDatabase, projectId: string): string[] =>
  statement(
    db,
    `SELECT DISTINCT ${metadata('referenceWorkId')} AS id FROM knowledge_documents
      WHERE project_id = ? AND source_type LIKE 'reference-%'`,
  )
    .all(projectId)
    .map(({ id }) => cellText(id))

/** As they are stored, all from one moment. */
export function readArchiveRecords(db: SqliteDatabase, projectId: string): ArchiveRecords {
  return inReadTransaction(db, () => {
    const { projects, workspaces } = readWorkspaceSnapshot(db, projectReadOptions(projectId, { bodies: true }))
    const [project, workspace] = [projects[0], workspaces[projectId]]
    if (!project || !workspace) throw new Error('未找到要导出的当前项目。')
    // Not only those that the project writes by: a fusion board is built on others, and documents of others are filed here.
    const workIds = [
      ...project.selectedReferenceWorkIds,
      ...(workspace.fusionWorkspace?.selectedReferenceWorkIds ?? []),
      ...readOwnersOfDocuments(db, projectId),
    ]
    const referenceWorks = statement(db, `SELECT * FROM reference_works WHERE id ${IN_LIST} ${NEWEST_FIRST}`)
      .all(listOf(workIds))
      .map(referenceWorkCodec.fromRow)
    const knowledgeDocuments = readProjectKnowledgeDocuments(db, projectId, referenceWorks)
    return { project, workspace, referenceWorks, knowledgeDocuments }
  })
}
