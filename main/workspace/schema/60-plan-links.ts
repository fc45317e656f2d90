import type { SqliteDatabase } from '@main/support/sqlite'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { writtenText } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, parseJson } from '@shared/values'
import { linkStoredChapters } from '../plan-links'
import type { Row } from '../rows/codec'
import { repairOnce } from './repair-once'

/**
 * Which item a chapter tells was once guessed at each reading. What the guess would have been is written down; only what
 * an author cuts from now on stays cut. A written chapter's own summary went before the plan, and still does.
 */
export function linkBooks(db: SqliteDatabase): void {
  const read = db.prepare<unknown[], Row>('SELECT content, extra_json FROM chapters WHERE project_id = ? AND id = ?')
  const note = db.prepare('UPDATE chapters SET extra_json = ? WHERE project_id = ? AND id = ?')
  for (const projectId of db.prepare<[], string>('SELECT id FROM projects').pluck().all()) {
    for (const { chapter, item, isWritten } of linkStoredChapters(db, projectId)) {
      const summary = writtenText(chapter.summary)
      if (!isWritten || !summary || summary === item.summary.trim()) continue
      const { content, extra_json } = read.get(projectId, chapter.id) ?? {}
      const summarySource = sourceMarkOf(getPlainTextFromEditorContent(content))
      note.run(JSON.stringify({ ...asRecord(parseJson(extra_json)), summarySource }), projectId, chapter.id)
    }
  }
}

export const ensurePlanLinks = (db: SqliteDatabase): void => repairOnce(db, 'plan-links', linkBooks)
