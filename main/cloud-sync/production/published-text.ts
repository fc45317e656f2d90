// A version that was published becomes the text of this machine's copy.
import type { SqliteDatabase } from '@main/support/sqlite'
import { keepChapterVersion, readStoredChapter } from '@main/workspace/chapters'
import { applyWorkspaceMutationBatch } from '@main/workspace/mutations/apply-batch'
import { chapterMutations } from '@main/workspace/replace-body'
import { selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { assertChapterContentDoesNotBecomeEmpty } from '@shared/chapters/body-guards'
import type { TeamProductionRevision } from '@shared/cloud-sync/production'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord, asText, nowIso, trimmedText } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { upsertWorkspaceEntityRow } from '../entities/rows'
import { createPagePatch } from '../pull/page-patch'

/**
 * Just enough of a revision to place its text, so a stored local revision and one returned by the
 * cloud both fit.
 */
type Version = Pick<TeamProductionRevision, 'targetType' | 'targetId' | 'payload'>
/** Writes what was tested, and answers what the pages must know. */
type Write = () => PagePatch[]

/**
 * Builds one change entry stamped with the current time. The same shape feeds the page patch and,
 * for documents, the row upsert, so both carry the same `updatedAt`.
 */
const upserted = (entityType: string, entityId: string) => {
  return { op: 'upsert', entityType, entityId, updatedAt: nowIso() } as const
}

/**
 * Works in two phases. Reading, fallback and refusal happen at once, and the returned closure does
 * the writing later, so a caller can run this purely as a check by dropping the result.
 */
function chapterWrite(db: SqliteDatabase, projectId: string, { targetId, payload }: Version): Write {
  const chapter = readStoredChapter(db, projectId, targetId)
  if (!chapter) throw new Error('本地分集已不存在，候选版本仍然保留')
  const published = asRecord(payload)
  // A blank title falls back to the stored one, so publishing cannot clear a chapter's title.
  const title = trimmedText(published.title) || chapter.title
  const content = asText(published.content, chapter.content)
  // Identical text gives a write that does nothing and reports no patches, so no chapter version
  // is kept for it.
  if (title === chapter.title && content === chapter.content) return () => []
  assertChapterContentDoesNotBecomeEmpty(() => chapter.content, projectId, targetId, content)
  const mutations = chapterMutations(projectId, targetId, { title, content })
  return () => {
    const isReplaced = content !== chapter.content
    const written = [upserted('chapter', targetId)]
    // The old body is kept as a version only when it is being replaced and holds characters. A
    // change of title alone keeps none.
    if (isReplaced && getChapterCharacterCount(chapter.content) > 0) {
      written.push(upserted('chapter_version', keepChapterVersion(db, projectId, chapter)))
    }
    applyWorkspaceMutationBatch(db, mutations)
    return [createPagePatch(db, projectId, written, { writtenBodies: isReplaced ? [targetId] : [] })]
  }
}

function documentWrite(db: SqliteDatabase, projectId: string, { targetId, payload }: Version): Write {
  const document = asRecord(payload)
  // The payload of a split document carries its own id, which must equal the target, or the row
  // would be written under an id the revision does not name.
  if (document.id !== targetId) throw new Error('拆分稿候选身份无效，云端候选仍然保留')
  if (!readStoredChapter(db, projectId, asText(document.chapterId))) {
    throw new Error('本地分集已不存在，拆分稿候选仍然保留')
  }
  return () => {
    const change = upserted('chapter_parallel_document', targetId)
    // A false answer means the row was not accepted. Throwing here stops the caller from reporting
    // a patch for a document that was not stored.
    if (!upsertWorkspaceEntityRow(db, { ...change, projectId, payload: document, payloadHash: '' })) {
      throw new Error('拆分稿候选身份无效，云端候选仍然保留')
    }
    return [createPagePatch(db, projectId, [change])]
  }
}

/** Throws when the version has no place here; nothing is written before the answer is called. */
export function writeOfPublishedRevision(db: SqliteDatabase, projectId: string, version: Version): Write {
  const isDocument = version.targetType === 'chapter_parallel_document'
  // Other target types have no text to place here, so they get an empty write, not an error, and
  // publication can go on.
  if (!isDocument && version.targetType !== 'chapter') return () => []
  if (!selectRow(db, TABLES.projects, { id: projectId })) {
    throw new Error(`本地作品已不存在，${isDocument ? '拆分稿候选' : '候选版本'}仍然保留`)
  }
  return (isDocument ? documentWrite : chapterWrite)(db, projectId, version)
}
