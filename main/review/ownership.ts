/*
 * Checks that the review stores run before they touch a project's or an episode's rows: they
 * return nothing on success and throw on an empty id or a missing row. An episode of another
 * project counts as missing.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'

const hasProject = (db: SqliteDatabase, projectId: string): boolean =>
  statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId) !== undefined

export function assertProjectExists(db: SqliteDatabase, projectId: string): void {
  if (!projectId) throw new Error('项目标识不能为空')
  if (!hasProject(db, projectId)) throw new Error('项目不存在')
}

export function assertChapterOwnership(db: SqliteDatabase, projectId: string, chapterId: string): void {
  if (!projectId || !chapterId) throw new Error('项目或分集标识不能为空')
  const row = statement(db, 'SELECT 1 FROM chapters WHERE id = ? AND project_id = ?').get(chapterId, projectId)
  if (!row) throw new Error('分集不存在或不属于当前项目')
}
