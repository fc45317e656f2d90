import type { SqliteDatabase } from '@main/support/sqlite'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { writtenText } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, parseJson } from '@shared/values'
import { linkStoredChapters } from '../plan-links'
import { cellText, type Row } from '../rows/codec'
import { repairOnce } from './repair-once'

const UNPLANNED = `SELECT id, summary FROM chapters WHERE project_id = ? AND word_count > 0 AND NOT EXISTS (
    SELECT 1 FROM outline_items AS item WHERE item.project_id = chapters.project_id AND item.id = outline_item_id)`

/**
 * Which item a chapter tells was once guessed at each reading. What the guess would have been is written down; only what
 * an author cuts from now on stays cut. A written chapter's own summary went before the plan, and still does. Where there
 * is no plan, it was taken from the text.
 */
export function linkBooks(db: SqliteDatabase): void {
  const read = db.prepare<unknown[], Row>('SELECT content, extra_json FROM chapters WHERE project_id = ? AND id = ?')
  const write = db.prepare('UPDATE chapters SET extra_json = ? WHERE project_id = ? AND id = ?')
  const unplanned = db.prepare<unknown[], Row>(UNPLANNED)
  function markSummary(projectId: string, id: unknown): void {
    const { content, extra_json } = read.get(projectId, id) ?? {}
    const summarySource = sourceMarkOf(getPlainTextFromEditorContent(content))
    write.run(JSON.stringify({ ...asRecord(parseJson(extra_json)), summarySource }), projectId, id)
  }
  for (const projectId of db.prepare<[], string>('SELECT id FROM projects').pluck().all()) {
    for (const { chapter, item, isWritten } of linkStoredChapters(db, projectId)) {
      const summary = writtenText(chapter.summary)
      if (isWritten && summary && summary !== item.summary.trim()) markSummary(projectId, chapter.id)
    }
    for (const { id, summary } of unplanned.all(projectId))
      if (writtenText(cellText(summary))) markSummary(projectId, id)
  }
}

export const ensurePlanLinks = (db: SqliteDatabase): void => repairOnce(db, 'plan-links', linkBooks)
