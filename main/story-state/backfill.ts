import type { KnowledgePort } from '@main/ports/knowledge'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapterBody } from '@main/workspace/chapters'
import type { StateBackfillProgress } from '@shared/story-state/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { applyStateDelta } from './apply-delta'
import { type ExtractingModel, extractStateDelta } from './extraction'
import { findPlace, MIN_BODY_LENGTH } from './follow-chapters'
import { buildStoryStateContext } from './read'
import { type OpenDatabase, saveLateResult } from './save'

interface WrittenChapter {
  id: string
  title: string
}

interface Dependencies {
  openDatabase: OpenDatabase
  model: ExtractingModel
  flushMutations(): Promise<void>
}

function listWrittenChapters(db: SqliteDatabase, projectId: string): WrittenChapter[] {
  const sql = `SELECT id, title FROM chapters
    WHERE project_id = ? AND length(content) >= ? ORDER BY sort_order`
  return db.prepare<[string, number], WrittenChapter>(sql).all(projectId, MIN_BODY_LENGTH)
}

/** Builds the state from the chapters that are already written, one after the other. A chapter that fails is skipped. */
export function createStateBackfill({
  openDatabase,
  model,
  flushMutations,
}: Dependencies): KnowledgePort['backfillProjectStateFromChapters'] {
  return async (settings, projectId, onProgress, signal, fromChapterId) => {
    await flushMutations()
    const chapters = listWrittenChapters(await openDatabase(), projectId)
    const total = chapters.length
    const start = chapters.findIndex(({ id }) => id === fromChapterId)
    const wanted = [...chapters.entries()].slice(Math.max(0, start))
    let processedChapters = 0

    for (const [index, { id, title }] of wanted) {
      const current = index + 1
      const report = (phase: StateBackfillProgress['phase']) =>
        onProgress({ projectId, current, total, chapterId: id, chapterTitle: title || `第 ${current} 章`, phase })
      let label = 'STATE_DELTA_EXTRACT'
      try {
        report('extracting')
        const db = await openDatabase()
        // In a long book this goes on for hours, in which the author may delete and add chapters.
        const text = getPlainTextFromEditorContent(readStoredChapterBody(db, projectId, id))
        if (!text) continue
        const { delta, isPartial } = await extractStateDelta(
          model,
          { settings, text, signal },
          buildStoryStateContext(db, projectId, [], findPlace(db, projectId, id)),
        )
        if (isPartial) throw new Error('模型的回答不完整。')
        label = 'POST_GENERATION_APPLY_STATE'
        report('applying')
        await saveLateResult(openDatabase, projectId, (open) =>
          applyStateDelta(open, projectId, findPlace(open, projectId, id), delta, text.length),
        )
        processedChapters++
      } catch (error) {
        signal?.throwIfAborted()
        model.log.logError(label, settings, 'chapter-first-draft', error, 0)
      }
    }
    onProgress({ projectId, current: total, total, chapterId: '', chapterTitle: '', phase: 'done' })
    return { totalChapters: wanted.length, processedChapters, skipped: wanted.length - processedChapters }
  }
}
