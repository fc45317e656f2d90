// Which skills the agents of a project have loaded.
import { inTransaction, runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import type { AgentToolCall } from '@shared/ai/tools'
import type { SkillUsage } from '@shared/skills/agent-blocks'
import { calledSkillId, isSkillLoad } from '@shared/skills/tool-calls'
import { nowIso } from '@shared/values'

export type OpenWorkspaceDatabase = () => SqliteDatabase | Promise<SqliteDatabase>

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS skill_usage_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    project_id TEXT NOT NULL,
    skill_id TEXT NOT NULL,
    task TEXT NOT NULL,
    used_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_skill_usage_project ON skill_usage_log (project_id, task, used_at);`

const INSERT = 'INSERT INTO skill_usage_log (project_id, skill_id, task, used_at) VALUES (?, ?, ?, ?)'

const MOST_USED = `
  SELECT skill_id AS skillId, COUNT(*) AS usageCount FROM skill_usage_log
  WHERE project_id = ? AND task = 'chapter-first-draft'
  GROUP BY skill_id ORDER BY usageCount DESC, skill_id LIMIT ?`

export function createSkillUsageLog(database: OpenWorkspaceDatabase) {
  // By connection, since a restored backup brings another database.
  const prepared = new WeakSet<SqliteDatabase>()

  async function withLog<T>(work: (db: SqliteDatabase) => T): Promise<T> {
    const db = await database()
    return runWithSqliteBusyRetry(() => {
      if (!prepared.has(db)) prepared.add(db.exec(SCHEMA))
      return work(db)
    })
  }

  return {
    async recordSkillUsage(projectId: string, task: string, toolCalls: AgentToolCall[]): Promise<void> {
      const skillIds = toolCalls.filter(isSkillLoad).map(calledSkillId).filter(Boolean)
      if (!projectId || !skillIds.length) return
      const usedAt = nowIso()
      await withLog((db) => {
        const insert = db.prepare(INSERT)
        inTransaction(db, () => {
          for (const skillId of skillIds) insert.run(projectId, skillId, task, usedAt)
        })
      })
    },

    async getRecentSkillUsage(projectId: string, limit = 10): Promise<SkillUsage[]> {
      return projectId ? withLog((db) => db.prepare<[string, number], SkillUsage>(MOST_USED).all(projectId, limit)) : []
    },
  }
}
