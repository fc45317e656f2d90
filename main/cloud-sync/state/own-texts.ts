// What was published from here of a team's chapters. Whoever wrote it hears when somebody else's text takes its place, but
// not of every correction.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, parseJson, trimmedList } from '@shared/values'

const TABLE = { name: 'cloud_sync_own_texts', key: ['project_id', 'chapter_id'] }
/** Of the publications of one chapter. */
const KEPT = 20
/** A correction leaves more than this of what was written. */
const LEFT_BY_CORRECTION = 0.75

const clausesOf = (text: string) => text.split(/[\s\p{P}]+/u).filter(Boolean)
const plainClauses = (content: unknown) => clausesOf(getPlainTextFromEditorContent(content))
const lengthOf = (clauses: readonly string[]) => clauses.join('').length

function read(db: SqliteDatabase, projectId: string, chapterId: string): string[] {
  const row = selectRow(db, TABLE, { project_id: projectId, chapter_id: chapterId })
  return row ? trimmedList(parseJson(row.texts_json)) : []
}

/** `former` is what the team had until then. */
export function notePublishedText(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { content, former }: { content: unknown; former: unknown },
): void {
  const known = new Set(plainClauses(former))
  const written = plainClauses(content).filter((clause) => !known.has(clause))
  if (written.length === 0) return
  const texts = [written.join('\n'), ...read(db, projectId, chapterId)].slice(0, KEPT)
  upsertRow(db, TABLE, { project_id: projectId, chapter_id: chapterId, texts_json: JSON.stringify(texts) })
}

/** A whole book becomes a team's. */
export function notePublishedBook(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): void {
  inTransaction(db, () => {
    for (const { entityType, entityId, payload } of entities)
      if (entityType === 'chapter')
        notePublishedText(db, projectId, entityId, { content: asRecord(payload).content, former: '' })
  })
}

export const readPublishersChapters = (db: SqliteDatabase, projectId: string): Set<string> =>
  new Set(
    statement(db, 'SELECT chapter_id FROM cloud_sync_own_texts WHERE project_id = ?')
      .all(projectId)
      .map((row) => cellText(row.chapter_id)),
  )

/** Whether a text that was published from here, and still stands in the chapter, is gone from what takes its place. */
export function isOwnTextReplaced(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { held, next }: { held: unknown; next: unknown },
): boolean {
  const texts = read(db, projectId, chapterId)
  if (texts.length === 0) return false
  const [present, staying] = [new Set(plainClauses(held)), new Set(plainClauses(next))]
  return texts.some((text) => {
    const own = clausesOf(text).filter((clause) => present.has(clause))
    return lengthOf(own.filter((clause) => staying.has(clause))) < lengthOf(own) * LEFT_BY_CORRECTION
  })
}
