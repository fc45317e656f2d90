// What was published from here of a team's chapters, or by their author before they came here. Whoever wrote it hears when
// somebody else's text takes its place, but not of every correction.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement, upsertRow } from '@main/workspace/rows/statements'
import { withoutHeading } from '@shared/chapters/heading'
import { isWritten, textOrPlan } from '@shared/chapters/plan-text'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { writtenText } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { withoutSceneNumbers } from '@shared/text/scene-numbers'
import { asRecord, asText, parseJson, trimmedList } from '@shared/values'

const TABLE = { name: 'cloud_sync_own_texts', key: ['project_id', 'chapter_id'] }
const COLUMNS = { content: 'texts_json', humanizedContent: 'humanized_texts_json' }
export type ChapterText = keyof typeof COLUMNS
export const CHAPTER_TEXTS: readonly ChapterText[] = ['content', 'humanizedContent']
/** Of the publications of one chapter. */
const KEPT = 20
/** A correction leaves more than this of what was written. */
const LEFT_BY_CORRECTION = 0.75

type Sides = Record<'held' | 'next', unknown>

const clausesOf = (text: string) => text.split(/[\s\p{P}]+/u).filter(Boolean)
/** Without the episode's number: nobody has written that, and it moves with the others. */
const plainClauses = (content: unknown) =>
  clausesOf(withoutSceneNumbers(withoutHeading(getPlainTextFromEditorContent(content))))
const clausesIn = (chapter: unknown, text: ChapterText) =>
  plainClauses(text === 'content' ? textOrPlan(chapter) : asRecord(chapter)[text])
const lengthOf = (clauses: readonly string[]) => clauses.join('').length

/** Whether most of it still stands. */
function isCorrected(own: readonly string[], next: ReadonlySet<string>): boolean {
  return lengthOf(own.filter((clause) => next.has(clause))) >= lengthOf(own) * LEFT_BY_CORRECTION
}

const plotIn = (chapter: unknown) => plainClauses(writtenText(asText(asRecord(chapter).summary)))

/** A plot that is told anew, and not only corrected, is another one. Of a chapter or its item. */
export const isOtherPlot = (held: unknown, next: unknown): boolean => !isCorrected(plotIn(held), new Set(plotIn(next)))

function read(db: SqliteDatabase, projectId: string, chapterId: string): Record<ChapterText, string[]> {
  const row = selectRow(db, TABLE, { project_id: projectId, chapter_id: chapterId })
  const textsOf = (text: ChapterText) => trimmedList(parseJson(row?.[COLUMNS[text]]))
  return { content: textsOf('content'), humanizedContent: textsOf('humanizedContent') }
}

/** `chapter` is the published record, and `former` what the team had until then. */
export function notePublishedText(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { chapter, former }: { chapter: unknown; former?: unknown },
): void {
  const noted = read(db, projectId, chapterId)
  const written = CHAPTER_TEXTS.flatMap((text) => {
    const toldIn = (one: unknown) => [...clausesIn(one, text), ...(text === 'content' ? plotIn(one) : [])]
    const known = new Set(toldIn(former))
    const own = [...new Set(toldIn(chapter))].filter((clause) => !known.has(clause))
    return own.length > 0 ? { text, texts: [own.join('\n'), ...noted[text]].slice(0, KEPT) } : []
  })
  if (written.length === 0) return
  for (const { text, texts } of written) noted[text] = texts
  const columns = CHAPTER_TEXTS.map((text) => [COLUMNS[text], JSON.stringify(noted[text])])
  upsertRow(db, TABLE, { project_id: projectId, chapter_id: chapterId, ...Object.fromEntries(columns) })
}

/** A whole book becomes a team's. */
export function notePublishedBook(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): void {
  inTransaction(db, () => {
    for (const { entityType, entityId, payload } of entities)
      if (entityType === 'chapter') notePublishedText(db, projectId, entityId, { chapter: payload })
  })
}

export const readPublishersChapters = (db: SqliteDatabase, projectId: string): Set<string> =>
  new Set(
    statement(db, 'SELECT chapter_id FROM cloud_sync_own_texts WHERE project_id = ?')
      .all(projectId)
      .map((row) => cellText(row.chapter_id)),
  )

/** Whether a script tells another plot than the one, or most of it, that was published from here. */
export function losesOwnPlot(db: SqliteDatabase, projectId: string, chapterId: string, { held, next }: Sides): boolean {
  const isOwn = (published: string) => isCorrected(plotIn(held), new Set(clausesOf(published)))
  return isWritten(next) && isOtherPlot(held, next) && read(db, projectId, chapterId).content.some(isOwn)
}

/** Which texts of a chapter were published from here, still stand in it, and are gone from what takes its place. */
export function findReplacedOwnTexts(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  { held, next }: Sides,
): ChapterText[] {
  const noted = read(db, projectId, chapterId)
  return CHAPTER_TEXTS.filter((text) => {
    if (noted[text].length === 0) return false
    // A plan ends with the text, or with the chapter.
    if (text === 'content' && !isWritten(held) && (!next || isWritten(next))) return false
    const [present, staying] = [held, next].map((chapter) => new Set(clausesIn(chapter, text)))
    return noted[text].some((published) => {
      const own = clausesOf(published).filter((clause) => present!.has(clause))
      return !isCorrected(own, staying!)
    })
  })
}
