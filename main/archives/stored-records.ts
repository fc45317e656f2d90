import { inReadTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { withHumanizedSources } from '@main/workspace/chapters'
import { knowledgeDocumentCodec, referenceWorkCodec } from '@main/workspace/rows/library'
import { readOwnedDocuments } from '@main/workspace/rows/owned-documents'
import { statement } from '@main/workspace/rows/statements'
import { projectReadOptions } from '@main/workspace/snapshot/project'
import { readWorkspaceSnapshot } from '@main/workspace/snapshot/read'
import type { ArchiveRecords } from '@shared/archives/types'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { uniqueBy } from '@shared/values'

const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC'
const IN_LIST = 'IN (SELECT value FROM json_each(?))'
const listOf = (texts: string[]) => JSON.stringify(texts.filter(Boolean))

/** The project's own documents, then the others that go along. */
function readProjectKnowledgeDocuments(db: SqliteDatabase, projectId: string, otherIds: string[]) {
  const select = (condition: string, value: string): KnowledgeDocument[] =>
    statement(db, `SELECT * FROM knowledge_documents WHERE ${condition} ${NEWEST_FIRST}`)
      .all(value)
      .map(knowledgeDocumentCodec.fromRow)
  return uniqueBy(
    [...select('project_id = ?', projectId), ...select(`id ${IN_LIST}`, listOf(otherIds))],
    ({ id }) => id,
  )
    .filter(({ id }) => id)
    .map((document) => ({ ...document, projectId: document.projectId || projectId }))
}

/** As they are stored, all from one moment. */
export function readArchiveRecords(db: SqliteDatabase, projectId: string): ArchiveRecords {
  return inReadTransaction(db, () => {
    const parts = { bodies: true, versions: true }
    const { projects, workspaces } = readWorkspaceSnapshot(db, projectReadOptions(projectId, parts))
    const [project, stored] = [projects[0], workspaces[projectId]]
    if (!project || !stored) throw new Error('未找到要导出的当前项目。')
    const workspace = { ...stored, chapters: withHumanizedSources(db, projectId, stored.chapters) }
    const documents = readOwnedDocuments(db)
    // Not only those that the project writes by: a fusion board is built on others, and documents of others are filed here.
    const workIds = [
      ...project.selectedReferenceWorkIds,
      ...(workspace.fusionWorkspace?.selectedReferenceWorkIds ?? []),
      ...documents.flatMap((document) => (document.projectId === projectId ? [...document.owners].slice(0, 1) : [])),
    ]
    const referenceWorks = statement(db, `SELECT * FROM reference_works WHERE id ${IN_LIST} ${NEWEST_FIRST}`)
      .all(listOf(workIds))
      .map(referenceWorkCodec.fromRow)
    const takenIds = new Set(referenceWorks.map(({ id }) => id))
    const ofWorks = documents.filter(({ owners }) => [...owners].some((id) => takenIds.has(id)))
    const knowledgeDocuments = readProjectKnowledgeDocuments(
      db,
      projectId,
      ofWorks.map(({ id }) => id),
    )
    return { project, workspace, referenceWorks, knowledgeDocuments }
  })
}
