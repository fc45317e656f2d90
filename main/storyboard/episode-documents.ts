import { isOfBody, readStoredChapterBody } from '@main/workspace/chapters'
import { parallelDocumentCodec } from '@main/workspace/rows/chapters'
import { deleteRow, statement, upsertRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { WorkspaceStore } from '@main/workspace/store'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { serializeStoryboardMarkdown } from '@shared/storyboard/editor-html'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import {
  assertHasSegments,
  copyOfChanged,
  isCopyFor,
  keptTextNote,
  recoveryCopyOf,
  type SplitAuthor,
  type SplitFacts,
  splitDocumentFields,
} from '@shared/storyboard/split-document'
import { unfinishedTitle } from '@shared/storyboard/split-notices'
import { resolveSplitTarget } from '@shared/storyboard/split-target'
import { createFinalStaticReport } from '@shared/storyboard/static-report'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { nowIso, uniqueId } from '@shared/values'

const TABLE = TABLES.chapterParallelDocuments

interface DocumentChange {
  stored: ChapterParallelDocument
  copy?: ChapterParallelDocument
  /** Ids. */
  removed?: string[]
}

/** Writes an automatic storyboard among the documents of its episode, where open pages see it at once. */
export function createEpisodeDocuments(
  workspace: Pick<WorkspaceStore, 'writeRecords'>,
  projectId: string,
  facts: SplitFacts & { options: StoryboardOptions },
  /** As they were when the run began. */
  before: readonly ChapterParallelDocument[],
) {
  const { source, skill, options } = facts
  const chapterId = source.chapter.id

  const documentOf = (author: SplitAuthor, own: Partial<ChapterParallelDocument>) =>
    normalizeChapterParallelDocument({
      ...splitDocumentFields(facts, author),
      aiRunId: author.meta?.id,
      generatedAt: nowIso(),
      ...own,
    })

  const targetOf = (documents: ChapterParallelDocument[], modelKey: string) =>
    resolveSplitTarget(documents, { chapterId, skill, modelKey, duration: options.duration })

  function change(choose: (held: ChapterParallelDocument[]) => DocumentChange) {
    return workspace.writeRecords((db) => {
      const body = readStoredChapterBody(db, projectId, chapterId)
      if (body === undefined) throw new Error('源分集已不存在，拆分结果没有写入项目。')
      const ofEpisode = `SELECT * FROM ${TABLE.name} WHERE project_id = ? AND chapter_id = ?`
      const held = statement(db, ofEpisode).all(projectId, chapterId).map(parallelDocumentCodec.fromRow)
      const { stored, copy, removed = [] } = choose(held)
      const written = copy ? [copy, stored] : [stored]
      for (const each of written) upsertRow(db, TABLE, { ...parallelDocumentCodec.toRow(each), project_id: projectId })
      for (const id of removed) deleteRow(db, TABLE, { project_id: projectId, id })

      const record = { entityType: 'chapter_parallel_document', updatedAt: stored.updatedAt }
      const changes = [
        ...written.map((payload) => ({ ...record, op: 'upsert' as const, entityId: payload.id, payload })),
        ...removed.map((entityId) => ({ ...record, op: 'delete' as const, entityId })),
      ]
      const isOutdated = !isOfBody(sourceMarkOf(source.text), body)
      return { stored, isOutdated, patches: [{ projectId, changes }] }
    })
  }

  return {
    async saveFinished(output: string, author: SplitAuthor) {
      const { modelKey } = author
      const content = serializeStoryboardMarkdown(output)
      const storyboardSoftCheck = createFinalStaticReport({ source: source.text, output, options, modelKey })
      const { stored, isOutdated } = await change((held) => {
        const { documentId: id, title, replaced } = targetOf(held, modelKey)
        assertHasSegments(skill, output, replaced !== undefined)
        const createdAt = replaced?.createdAt
        const stored = documentOf(author, { id, title, content, storyboardSoftCheck, createdAt })
        const copies = held.filter((document) => document.id !== id && isCopyFor(document, stored))
        return { stored, copy: copyOfChanged(replaced, before), removed: copies.map((copy) => copy.id) }
      })
      return { documentId: stored.id, isOutdated }
    },

    /** Keeps text of a run that has failed. Answers the reason with the place where the author finds it. */
    async keepReceived(reason: string, text: string, author: SplitAuthor): Promise<string> {
      const { stored } = await change((held) => {
        const title = unfinishedTitle(targetOf(held, author.modelKey).title)
        const content = serializeStoryboardMarkdown(recoveryCopyOf(text, true))
        return { stored: documentOf(author, { id: uniqueId('parallel'), title, content }) }
      })
      return keptTextNote(reason, text, stored.title)
    },
  }
}
