import type { SqliteDatabase } from '@main/support/sqlite'
import { bookOf } from '@shared/chapters/book'
import { type ChapterContext, hasWrittenContent } from '@shared/chapters/outline-sync'
import { linkNewcomers } from '@shared/chapters/plan-links'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem } from '@shared/outline/types'
import { normalizeProjectKind } from '@shared/projects/options'
import { chapterCodec } from './rows/chapters'
import type { Row } from './rows/codec'
import { outlineItemCodec, outlineVolumeCodec } from './rows/outline'
import { statement } from './rows/statements'

interface LinkedChapter {
  chapter: ChapterRecord
  item: OutlineItem
  isWritten: boolean
}

/** The plan, and the chapters without their texts. */
export function readStoredPlan(db: SqliteDatabase, projectId: string) {
  const rowsOf = (sql: string): Row[] =>
    statement(db, `${sql} WHERE project_id = ? ORDER BY sort_order, rowid`).all(projectId)
  const rows = rowsOf(`SELECT id, volume_id, outline_item_id, title, summary, word_count,
    humanized_content <> '' AS is_humanized FROM chapters`)
  const project = statement(db, 'SELECT project_kind FROM projects WHERE id = ?').get(projectId)
  const lengths = new Map(rows.map((row) => [row.id, Number(row.word_count) + Number(row.is_humanized)]))
  const context: ChapterContext = {
    projectKind: normalizeProjectKind(project?.project_kind),
    storedCharacterCount: (id) => lengths.get(id) ?? 0,
  }
  return {
    outlineItems: rowsOf('SELECT * FROM outline_items').map(outlineItemCodec.fromRow),
    outlineVolumes: rowsOf('SELECT * FROM outline_volumes').map(outlineVolumeCodec.fromRow),
    chapters: rows.map(chapterCodec.fromRow),
    context,
  }
}

/** Ties stored chapters and items as a page does, where no page may be open. Nothing but the tie is written. */
export function linkStoredChapters(
  db: SqliteDatabase,
  projectId: string,
  isNew?: (id: string) => boolean,
  isTyped?: boolean,
): LinkedChapter[] {
  const held = readStoredPlan(db, projectId)
  const { chapters } = linkNewcomers(held, held.context, isNew, isTyped)
  const linked = chapters.filter((chapter, at) => chapter !== held.chapters[at])
  const write = statement(db, 'UPDATE chapters SET outline_item_id = ? WHERE project_id = ? AND id = ?')
  return linked.flatMap((chapter) => {
    write.run(chapter.outlineItemId, projectId, chapter.id)
    const item = bookOf(held).itemOf(chapter)
    return item ? { chapter, item, isWritten: hasWrittenContent(chapter, held.context) } : []
  })
}
