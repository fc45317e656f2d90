// The chapter assistant's conversations. Those of the global assistant travel with the workspace.
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import { statement } from '@main/workspace/rows/statements'
import {
  type AssistantSessionRecord,
  type AssistantSessionRow,
  SESSION_OUTDATED,
} from '@shared/assistant/chapter-sessions'
import { asList, asRecord, asText, isRecord, nowIso, parseJson, type UnknownRecord } from '@shared/values'

function sessionRow({ id, title, created_at, updated_at }: UnknownRecord, scope: unknown): AssistantSessionRow {
  return {
    id: asText(id),
    title: asText(title),
    created_at: asText(created_at),
    updated_at: asText(updated_at),
    ...(isRecord(scope) && { scope }),
  }
}

export function listSessions(db: SqliteDatabase, projectId: string): AssistantSessionRow[] {
  const rows = statement(
    db,
    `SELECT id, title, created_at, updated_at, iif(json_valid(messages_json), messages_json -> '$.scope', NULL) AS scope
    FROM assistant_sessions WHERE project_id = ? ORDER BY updated_at DESC, rowid DESC`,
  ).all(projectId)
  return rows.map((row) => sessionRow(row, parseJson(row.scope)))
}

/** Throws for a document that does not parse: it must not pass for an empty conversation. */
export function loadSession(db: SqliteDatabase, id: string): AssistantSessionRecord | undefined {
  const row = statement(db, 'SELECT * FROM assistant_sessions WHERE id = ?').get(id)
  if (!row) return undefined
  const stored: unknown = JSON.parse(asText(row.messages_json))
  const { scope, messages, ...fields } = asRecord(stored)
  const columns = { ...sessionRow(row, scope), project_id: asText(row.project_id) }
  return { ...fields, ...columns, messages: asList(Array.isArray(stored) ? stored : messages) }
}

/** Answers the time by which the next save names this one. */
export function saveSession(db: SqliteDatabase, session: UnknownRecord): string {
  const { messages, scope, model, replaces } = session
  const id = asText(session.id)
  const projectId = asText(session.projectId)
  if (!id) throw new Error('缺少会话 ID')
  // An answer may arrive after the project was deleted, which nothing of it outlives.
  if (readProjectTitle(db, projectId) === undefined) throw new Error('当前项目不存在')
  const held = statement(db, 'SELECT updated_at FROM assistant_sessions WHERE id = ?').get(id)
  if (typeof replaces === 'string' && held && held.updated_at !== replaces)
    throw Object.assign(new Error('会话已在别处更新'), { code: SESSION_OUTDATED })
  const document = JSON.stringify({
    messages,
    scope,
    model,
    modelPinned: session.modelPinned === true,
    proposal: session.proposal ?? null,
    lastProposalPrompt: asText(session.lastProposalPrompt),
    lastAssistantReply: asText(session.lastAssistantReply),
  })
  const now = nowIso()
  statement(
    db,
    `INSERT INTO assistant_sessions (id, project_id, title, messages_json, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (id) DO UPDATE
    SET title = excluded.title, messages_json = excluded.messages_json, updated_at = excluded.updated_at`,
  ).run(id, projectId, asText(session.title), document, now, now)
  return now
}

export function deleteSession(db: SqliteDatabase, id: string): void {
  statement(db, 'DELETE FROM assistant_sessions WHERE id = ?').run(id)
}
