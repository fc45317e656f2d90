// The versions of chapters stay on the host until somebody opens the history of one.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { digestOf, isDigest } from '@shared/text/digest'
import { asRecord, asText } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import type { WorkspacePayload } from '@shared/workspace/types'
import { readStoredChapter } from './chapters'
import { chapterVersionCodec } from './rows/chapters'
import type { Row } from './rows/codec'
import { statement } from './rows/statements'
import { TABLES } from './rows/tables'
import { readTableRows } from './snapshot/read'
import { keepTextDigests } from './text-digests'

const table = TABLES.chapterVersions

const recordsOf = (rows: Row[]): ChapterVersionRecord[] =>
  (table.order?.(rows) ?? rows).map((row) => chapterVersionCodec.fromRow(row))

const readAll = (db: SqliteDatabase, projectId: string, textDigests: boolean) =>
  recordsOf(readTableRows(db, { projectId, tables: [table], textDigests }).get(table) ?? [])

/** Those of some chapters, or of the whole book, the newest first. In the place of long texts stand their digests. */
export function listChapterVersions(
  db: SqliteDatabase,
  projectId: string,
  chapterIds?: readonly string[],
): ChapterVersionRecord[] {
  if (!chapterIds) {
    keepTextDigests(db, table, [projectId])
    return readAll(db, projectId, true)
  }
  const ofChapter = statement(
    db,
    'SELECT * FROM chapter_versions WHERE project_id = ? AND chapter_id = ? ORDER BY rowid',
  )
  const rows = chapterIds.flatMap((chapterId) => ofChapter.all(projectId, chapterId))
  return recordsOf(rows).map((version) => ({ ...version, content: digestOf(version.content) }))
}

/**
 * The patch for pages that take digests, and order the versions that they hold by themselves. A de-AI text stays: somebody
 * may be writing the same one.
 */
export function withVersionDigests(patch: PagePatch): PagePatch {
  const changes = patch.changes.map((change) => {
    if (change.entityType !== 'chapter_version' || !change.payload) return change
    const version = asRecord(change.payload)
    return { ...change, payload: { ...version, content: digestOf(asText(version.content)) } }
  })
  const { chapterVersions: _, ...listOrder } = patch.listOrder ?? {}
  return { ...patch, changes, listOrder }
}

/** For a page of an older release, which would take a digest for the text, and what it is not told of for deleted. */
export function withStoredTexts(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  const workspaces = Object.entries(payload.workspaces).map(([projectId, workspace]) => {
    const chapters = workspace.chapters?.map((chapter) =>
      isDigest(chapter.humanizedContent)
        ? { ...chapter, humanizedContent: readStoredChapter(db, projectId, chapter.id)?.humanizedContent ?? '' }
        : chapter,
    )
    const stored = readAll(db, projectId, false)
    const storedIds = new Set(stored.map(({ id }) => id))
    const unsaved = workspace.chapterVersions?.filter(({ id, content }) => !storedIds.has(id) && !isDigest(content))
    return [projectId, { ...workspace, chapters, chapterVersions: [...(unsaved ?? []), ...stored] }]
  })
  return { ...payload, workspaces: Object.fromEntries(workspaces) }
}
