import type { SqliteDatabase } from '@main/support/sqlite'
import { readRenamed } from '@main/workspace/cast'
import { hasOutgrown, presentHumanized } from '@main/workspace/chapters'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { normalizeProjectKind } from '@shared/projects/options'
import type { BookExportChapter, BookExportInput } from '@shared/transfer/book-text'
import type { BookExportVersion } from '@shared/transfer/types'
import { asRecord, asText, recordList, type UnknownRecord } from '@shared/values'

export function readStoredBook(
  db: SqliteDatabase,
  projectId: string,
  version: BookExportVersion,
  withOlderHumanized = false,
): BookExportInput {
  const rows = <Stored>(sql: string) => db.prepare<[string], Stored>(sql).all(projectId)
  const [project] = rows<{ title: string; kind: string }>(
    'SELECT title, project_kind AS kind FROM projects WHERE id = ?',
  )
  if (!project) throw new Error('没有找到要导出的项目。')
  const renamed = version === 'humanized' ? readRenamed(db, projectId) : []
  return {
    projectTitle: project.title,
    projectKind: normalizeProjectKind(project.kind),
    version,
    volumes: rows('SELECT id, title FROM outline_volumes WHERE project_id = ? ORDER BY sort_order'),
    chapters: rows<BookExportChapter & Row>(
      `SELECT volume_id AS volumeId, title, content, humanized_content, humanized_from
       FROM chapters WHERE project_id = ? ORDER BY sort_order`,
    ).map(({ humanized_from, humanized_content, ...chapter }) => {
      const row = { humanized_from, humanized_content, content: chapter.content }
      const older = withOlderHumanized && !hasOutgrown(row) ? cellText(humanized_content) : ''
      return { ...chapter, humanizedContent: presentHumanized(row, renamed) || older }
    }),
  }
}

/** The book in a workspace that an older caller sends whole. */
export function readSentBook(data: UnknownRecord): BookExportInput {
  const project = asRecord(data.project)
  return {
    projectTitle: asText(project.title),
    projectKind: normalizeProjectKind(project.projectKind),
    version: 'humanized',
    volumes: recordList(data.outlineVolumes).map(({ id, title }) => ({ id: asText(id), title: asText(title) })),
    chapters: recordList(data.chapters).map(({ volumeId, title, content }) => ({
      volumeId: asText(volumeId),
      title: asText(title),
      content: asText(content),
    })),
  }
}
