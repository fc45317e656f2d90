import type { SqliteDatabase } from '@main/support/sqlite'
import type { CoReadingTask } from '@shared/co-reading/types'
import { type AssetExtractionPayload, emptyExtractionPayload } from '@shared/extraction/candidates'
import type { AssetExtractionType } from '@shared/extraction/types'
import { isOneOf } from '@shared/values'
import type { Account } from '../state'

/** A task, and what only the backend knows of it. */
export interface StoredCoReading {
  task: CoReadingTask
  chapters: { id: string; title: string }[]
  target?: { name: string; aliases: string[]; excerpt?: string; scanAll: boolean }
  /** The host's run of each kind, as far as it has come. */
  runs: { [Kind in AssetExtractionType]?: { id: string; success: number; total: number } }
  /** The kinds whose findings are in `found`. */
  done: AssetExtractionType[]
  found: AssetExtractionPayload
}

type Content = Pick<StoredCoReading, 'task' | 'chapters' | 'target'>

export const isActive = ({ status }: CoReadingTask) => isOneOf(status, ['queued', 'pending', 'running'])

export const newCoReading = (content: Content): StoredCoReading => ({
  ...content,
  runs: {},
  done: [],
  found: emptyExtractionPayload(),
})

/** They outlive the cloud's process, but not the work in it. */
export function createCoReadingTasks(db: SqliteDatabase) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_co_reading_tasks (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, id TEXT NOT NULL, task_json TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, id)
    ) STRICT`)
  type Project = [accountId: string, projectId: string]
  const write = db.prepare<[...Project, string, string]>(
    'INSERT OR REPLACE INTO web_co_reading_tasks VALUES (?, ?, ?, ?)',
  )
  const one = db
    .prepare<[...Project, string], string>(
      'SELECT task_json FROM web_co_reading_tasks WHERE account_id = ? AND project_id = ? AND id = ?',
    )
    .pluck()
  const ofProject = db
    .prepare<Project, string>('SELECT task_json FROM web_co_reading_tasks WHERE account_id = ? AND project_id = ?')
    .pluck()
  const forget = db.prepare<Project>('DELETE FROM web_co_reading_tasks WHERE account_id = ? AND project_id = ?')

  // Whoever was reading has gone with the last process.
  db.prepare(`UPDATE web_co_reading_tasks SET task_json = json_set(task_json,
      '$.task.status', 'failed', '$.task.retryable', json('true'), '$.task.error', '后台重启，共读已中断，可以重试。')
    WHERE task_json ->> '$.task.status' IN ('queued', 'pending', 'running')`).run()

  return {
    list: ({ id }: Account, projectId: string): StoredCoReading[] =>
      ofProject.all(id, projectId).map((json) => JSON.parse(json)),
    find(account: Account, projectId: string, id: string): StoredCoReading | undefined {
      const json = one.get(account.id, projectId, id)
      return json === undefined ? undefined : JSON.parse(json)
    },
    save(account: Account, projectId: string, stored: StoredCoReading): StoredCoReading {
      write.run(account.id, projectId, stored.task.id, JSON.stringify(stored))
      return stored
    },
    forgetProject: ({ id }: Account, projectId: string): void => void forget.run(id, projectId),
  }
}
