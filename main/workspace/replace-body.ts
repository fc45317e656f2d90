import { randomUUID } from 'node:crypto'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import { type ChapterMutationPayload, WORKSPACE_MUTATION_SCHEMA_VERSION } from '@shared/mutations/types'
import { nowIso } from '@shared/values'
import { keepChapterVersion, readStoredChapter } from './chapters'
import { applyWorkspaceMutationBatch } from './mutations/apply-batch'

/** A change that the host makes, as the batch that a page would send. */
export function chapterMutations(projectId: string, entityId: string, payload: ChapterMutationPayload) {
  const envelope = { schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION, entityType: 'chapter', op: 'upsert' }
  return parseWorkspaceMutationBatch([
    { ...envelope, mutationId: randomUUID(), projectId, entityId, payload, createdAt: nowIso() },
  ])
}

export function replaceBodyKeepingVersion(
  db: SqliteDatabase,
  projectId: string,
  chapterId: string,
  change: (stored: string) => string,
) {
  return inTransaction(db, () => {
    const chapter = readStoredChapter(db, projectId, chapterId)
    if (!chapter) throw new Error(`Chapter not found: ${chapterId}`)
    const mutations = chapterMutations(projectId, chapterId, { content: change(chapter.content) })
    const versionId = keepChapterVersion(db, projectId, chapter)
    return { versionId, mutations, receipt: applyWorkspaceMutationBatch(db, mutations) }
  })
}
