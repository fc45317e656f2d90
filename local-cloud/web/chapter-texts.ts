import { sha256Of } from '@main/support/file-digests'
import type { SqliteDatabase } from '@main/support/sqlite'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { Account } from '../state'

/** A browser that was closed before it heard of a save finds its text among these. */
const KEPT_TEXTS = 200

export type ChapterTexts = ReturnType<typeof createChapterTexts>

/** Numbers the texts that each chapter has had, as far as browsers have sent or read them. */
export function createChapterTexts(db: SqliteDatabase) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_chapter_texts (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, chapter_id TEXT NOT NULL,
      revision INTEGER NOT NULL, hash TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, chapter_id, revision)
    ) STRICT, WITHOUT ROWID`)
  type Chapter = [accountId: string, projectId: string, chapterId: string]
  const ofChapter = 'account_id = ? AND project_id = ? AND chapter_id = ?'
  const newest = db.prepare<Chapter, { revision: number; hash: string }>(
    `SELECT revision, hash FROM web_chapter_texts WHERE ${ofChapter} ORDER BY revision DESC LIMIT 1`,
  )
  const add = db.prepare<[...Chapter, number, string]>('INSERT INTO web_chapter_texts VALUES (?, ?, ?, ?, ?)')
  const prune = db.prepare<[...Chapter, number]>(`DELETE FROM web_chapter_texts WHERE ${ofChapter} AND revision <= ?`)
  const find = db.prepare<[...Chapter, string, number]>(
    `SELECT 1 FROM web_chapter_texts WHERE ${ofChapter} AND hash = ? AND revision > ?`,
  )
  const forget = db.prepare<[string, string]>('DELETE FROM web_chapter_texts WHERE account_id = ? AND project_id = ?')

  return {
    /** 0 while the chapter has had no text. */
    revisionOf: ({ id }: Account, projectId: string, chapterId: string): number =>
      newest.get(id, projectId, chapterId)?.revision ?? 0,
    /** Answers the revision of the text that the host holds now. */
    note({ id }: Account, projectId: string, chapterId: string, content: string): number {
      const hash = sha256Of(content)
      const last = newest.get(id, projectId, chapterId)
      if (last?.hash === hash) return last.revision
      if (!last && getChapterCharacterCount(content) === 0) return 0
      const revision = (last?.revision ?? 0) + 1
      add.run(id, projectId, chapterId, revision, hash)
      prune.run(id, projectId, chapterId, revision - KEPT_TEXTS)
      return revision
    },
    /** Whether the chapter has had this text since a revision. */
    hasSince: ({ id }: Account, projectId: string, chapterId: string, hash: string, revision: number): boolean =>
      find.get(id, projectId, chapterId, hash, revision) !== undefined,
    forgetProject: ({ id }: Account, projectId: string): void => void forget.run(id, projectId),
  }
}
