import type { SqliteDatabase } from '@main/support/sqlite'
import { asRecord, asText } from '@shared/values'
import { booksOf } from '@shared/workspace/books'
import type { WorkspacePayload } from '@shared/workspace/types'

export function ensureDeletedLocalProjectsSchema(db: SqliteDatabase): void {
  db.exec('CREATE TABLE IF NOT EXISTS deleted_local_projects (id TEXT PRIMARY KEY, deleted_at TEXT NOT NULL) STRICT')
}

export function readDeletedLocalProjectIds(db: SqliteDatabase): Set<string> {
  return new Set(db.prepare<[], string>('SELECT id FROM deleted_local_projects').pluck().all())
}

/** Keeps a deleted project from returning with a window that still holds it. */
export function withoutDeletedLocalProjects(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  const deleted = readDeletedLocalProjectIds(db)
  if (deleted.size === 0) return payload
  const projects = payload.projects.filter(({ id }) => !deleted.has(id))
  return {
    ...payload,
    projects,
    workspaces: booksOf(payload.workspaces, (id) => !deleted.has(id)),
    knowledgeDocuments: payload.knowledgeDocuments?.filter(
      ({ projectId, metadata }) => !deleted.has(projectId || asText(asRecord(metadata).projectId)),
    ),
    selectedProjectId: deleted.has(payload.selectedProjectId) ? (projects[0]?.id ?? '') : payload.selectedProjectId,
  }
}

export const NOT_DELETED = '该项目未确认删除，不能清理项目文件'

export function assertDeletedLocalProject(db: SqliteDatabase, projectId: string): void {
  const tombstone = db.prepare(
    'SELECT 1 FROM deleted_local_projects WHERE id = ? AND id NOT IN (SELECT id FROM projects)',
  )
  if (!tombstone.get(projectId)) throw new Error(NOT_DELETED)
}
