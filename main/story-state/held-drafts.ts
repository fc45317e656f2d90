import type { FinishedDraft } from '@main/ports/knowledge'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapterBody } from '@main/workspace/chapters'
import type { WorkspaceStore } from '@main/workspace/store'
import { deferred } from '@shared/async/waits'
import { chapterKey } from '@shared/chapters/chapter-key'
import { editsBetween } from '@shared/chapters/source-mark'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'

/** Answers what waits until a draft stands in its chapter. Of several for one chapter, only the last can still get there. */
export function createHeldDrafts({ ensureWorkspaceDb, steps }: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'steps'>) {
  const looks = new Map<string, (db: SqliteDatabase) => void>()
  steps.add('story-state', {
    afterMutations(db, mutations) {
      for (const { projectId, entityId } of mutations) looks.get(chapterKey(projectId, entityId))?.(db)
    },
  })

  return async ({ projectId, chapterId, text }: Pick<FinishedDraft, 'projectId' | 'chapterId' | 'text'>) => {
    const key = chapterKey(projectId, chapterId)
    const held = deferred()
    function look(db: SqliteDatabase): void {
      const body = readStoredChapterBody(db, projectId, chapterId) ?? ''
      if (!editsBetween(text, getPlainTextFromEditorContent(body))) return
      looks.delete(key)
      held.resolve()
    }
    looks.set(key, look)
    look(await ensureWorkspaceDb())
    return held.promise
  }
}
