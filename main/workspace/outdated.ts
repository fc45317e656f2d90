// What was made from a chapter's text, or read in it, and is older than the text by now.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { OutdatedChapters } from '@shared/channels/workspace'
import { markIn, type Renamed, storedMark } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { isOfToday } from '@shared/storyboard/script-changes'
import { latestSplitDocument } from '@shared/storyboard/source-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { isConflictCopy } from '@shared/text/title-marks'
import { groupBy } from '@shared/values'
import { readRenamed } from './cast'
import { hasOutgrown, isOfBody, judgedOnce, presentHumanized, readStoredChapterBody } from './chapters'
import { parallelDocumentCodec } from './rows/chapters'
import { cellText, type Row } from './rows/codec'
import { statement } from './rows/statements'
import { TABLES } from './rows/tables'

const HUMANIZED = `SELECT id, content, humanized_content, humanized_from FROM chapters
  WHERE project_id = ? AND humanized_content <> '' AND humanized_from <> ''`

const REVIEWS = `SELECT chapters.id, content, review_json ->> 'lastObservedContentHash' AS source
    FROM chapter_review_sessions AS review JOIN chapters ON chapters.id = review.chapter_id
  WHERE review.project_id = ?`

const SUMMARIES = `SELECT id, content, extra_json ->> 'summarySource' AS source FROM chapters
  WHERE project_id = ? AND extra_json ->> 'summarySource' <> ''`

const isOfStoredScript = judgedOnce(markIn, true, (document: ChapterParallelDocument, body, renamed) =>
  isOfToday(document, getPlainTextFromEditorContent(body), renamed),
)

/** Of each episode, the storyboard that counts. */
function chaptersOfOldStoryboards(db: SqliteDatabase, projectId: string, renamed: Renamed): string[] {
  const rows = statement(db, `SELECT * FROM ${TABLES.chapterParallelDocuments.name} WHERE project_id = ?`).all(
    projectId,
  )
  const documents = rows.map(parallelDocumentCodec.fromRow).filter((document) => !isConflictCopy(document))
  return [...groupBy(documents, ({ chapterId }) => chapterId)].flatMap(([chapterId, ofEpisode]) => {
    const latest = latestSplitDocument(ofEpisode)
    const body = latest && readStoredChapterBody(db, projectId, chapterId)
    return body === undefined || isOfStoredScript(latest!, body, renamed) ? [] : chapterId
  })
}

export function listOutdated(db: SqliteDatabase, projectId: string): OutdatedChapters {
  function chaptersOf(sql: string, isOutdated: (row: Row) => boolean): string[] {
    const outdated: string[] = []
    // One by one: together, the texts can be larger than the memory.
    for (const row of statement(db, sql).iterate(projectId) as Iterable<Row>)
      if (isOutdated(row)) outdated.push(cellText(row.id))
    return outdated
  }
  const renamed = readRenamed(db, projectId)
  const isOld = ({ source, content }: Row) => !isOfBody(storedMark(source), content, renamed)
  return {
    humanized: chaptersOf(HUMANIZED, (row) => !presentHumanized(row, renamed)),
    outgrown: chaptersOf(HUMANIZED, hasOutgrown),
    storyboards: chaptersOfOldStoryboards(db, projectId, renamed),
    reviews: chaptersOf(REVIEWS, isOld),
    summaries: chaptersOf(SUMMARIES, isOld),
  }
}
