import { asText } from '@shared/values'
import type { Account } from '../state'
import type { WebBackend } from './backend'

export interface TaskPlace {
  account: Account
  projectId: string
  taskId: string
}

interface Stored {
  task: { id: string; status: string }
}

/**
 * The tasks of one service, each with what only the backend knows of it. They outlive the cloud's process, but not the
 * work in it: `interrupted` is what a task says that was running when the process ended.
 */
export function createServiceTasks<Task extends Stored>(
  { db, projectEnds }: Pick<WebBackend, 'db' | 'projectEnds'>,
  service: string,
  interrupted: string,
) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_tasks (
      service TEXT NOT NULL, account_id TEXT NOT NULL, project_id TEXT NOT NULL, id TEXT NOT NULL,
      task_json TEXT NOT NULL, PRIMARY KEY (service, account_id, project_id, id)
    ) STRICT`)
  const ofProject = 'service = ? AND account_id = ? AND project_id = ?'
  const write = db.prepare('INSERT OR REPLACE INTO web_tasks VALUES (?, ?, ?, ?, ?)')
  const one = db.prepare(`SELECT task_json FROM web_tasks WHERE ${ofProject} AND id = ?`).pluck()
  const all = db.prepare(`SELECT task_json FROM web_tasks WHERE ${ofProject}`).pluck()
  const forget = db.prepare(`DELETE FROM web_tasks WHERE ${ofProject}`)
  const read = (json: unknown): Task => JSON.parse(asText(json))

  db.prepare(`
    UPDATE web_tasks SET task_json = json_set(task_json,
      '$.task.status', 'failed', '$.task.retryable', json('true'), '$.task.error', ?)
    WHERE service = ? AND task_json ->> '$.task.status' IN ('queued', 'pending', 'running')`).run(interrupted, service)
  projectEnds.push(({ id }, projectId) => forget.run(service, id, projectId))

  return {
    /** In no order. */
    list: ({ id }: Account, projectId: string): Task[] => all.all(service, id, projectId).map(read),
    find(account: Account, projectId: string, id: string): Task | undefined {
      const json = one.get(service, account.id, projectId, id)
      return json === undefined ? undefined : read(json)
    },
    save(account: Account, projectId: string, stored: Task): Task {
      write.run(service, account.id, projectId, stored.task.id, JSON.stringify(stored))
      return stored
    },
  }
}
