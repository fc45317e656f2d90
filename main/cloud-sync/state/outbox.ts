// A push is kept until the cloud has answered it. After a cut connection or a kill the same operation goes out again, and
// the cloud, which knows its id, applies it once.
import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import type { WorkspaceCloudEntity, WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import type { TeamWorkspaceWriteScope } from '@shared/cloud-sync/scopes'
import type { CloudListOrder } from '@shared/cloud-sync/wire'
import { asList, asRecord, errorCode, errorMessage, isRecord, nowIso, parseJson } from '@shared/values'
import { patchToCloudEntity } from '../entities/model'
import { newestOnly } from './logs'

export interface OutboxInput {
  projectId: string
  cloudProjectId: string
  baseRevision: number
  changes: WorkspaceEntityChange[]
  /** Sent beside the changes, and again with every repetition. */
  listOrder?: CloudListOrder
  writeScope?: TeamWorkspaceWriteScope
}

export interface CloudWorkspaceOutboxOperation extends OutboxInput {
  id: string
  operationId: string
  status: string
  attemptCount: number
  /** '' when none is scheduled. */
  nextAttemptAt: string
  lastError: string
  createdAt: string
  updatedAt: string
}

const ACTIVE = "status IN ('pending', 'in_flight', 'retry')"

export function mapCloudWorkspaceOutboxRow(row: Row | undefined): CloudWorkspaceOutboxOperation | null {
  if (!row) return null
  const listOrder = parseJson(row.list_order_json)
  return {
    id: cellText(row.id),
    operationId: cellText(row.operation_id),
    projectId: cellText(row.project_id),
    cloudProjectId: cellText(row.cloud_project_id),
    baseRevision: Number(row.base_revision ?? 0),
    changes: asList(parseJson(row.changes_json)) as WorkspaceEntityChange[],
    ...(isRecord(listOrder) && { listOrder: listOrder as CloudListOrder }),
    ...(row.write_scope && { writeScope: row.write_scope as TeamWorkspaceWriteScope }),
    status: cellText(row.status),
    attemptCount: Number(row.attempt_count ?? 0),
    nextAttemptAt: cellText(row.next_attempt_at),
    lastError: cellText(row.last_error),
    createdAt: cellText(row.created_at),
    updatedAt: cellText(row.updated_at),
  }
}

/**
 * The oldest that the cloud has not answered; with `readyOnly`, only when its next attempt is due. One whose last
 * attempt lies ahead is due too: the clock has been set back since.
 */
export function readActiveCloudWorkspaceOutboxOperation(
  db: SqliteDatabase,
  projectId: string,
  { readyOnly = false } = {},
): CloudWorkspaceOutboxOperation | null {
  const sql = `SELECT * FROM cloud_sync_outbox WHERE project_id = @projectId AND ${ACTIVE}
    AND (next_attempt_at <= @now OR updated_at > @now) ORDER BY created_at, rowid LIMIT 1`
  return mapCloudWorkspaceOutboxRow(statement(db, sql).get({ projectId, now: readyOnly ? nowIso() : '~' }))
}

/** While one is active, that one is answered, with its own changes: the new ones stay dirty and follow later. */
export function createCloudWorkspaceOutboxOperation(
  db: SqliteDatabase,
  input: OutboxInput,
): CloudWorkspaceOutboxOperation {
  const active = readActiveCloudWorkspaceOutboxOperation(db, input.projectId)
  if (active) return active
  const operationId = randomUUID()
  const now = nowIso()
  const row = {
    id: `outbox-${operationId}`,
    operation_id: operationId,
    project_id: input.projectId,
    cloud_project_id: input.cloudProjectId,
    base_revision: input.baseRevision,
    changes_json: JSON.stringify(input.changes),
    list_order_json: JSON.stringify(input.listOrder ?? null),
    write_scope: input.writeScope ?? '',
    status: 'pending',
    attempt_count: 0,
    next_attempt_at: '',
    last_error: '',
    created_at: now,
    updated_at: now,
  }
  insertRow(db, { name: 'cloud_sync_outbox', key: ['id'] }, row)
  return mapCloudWorkspaceOutboxRow(row)!
}

export function markCloudWorkspaceOutboxAttempt(db: SqliteDatabase, operationId: string): void {
  const sql = `UPDATE cloud_sync_outbox SET status = 'in_flight', attempt_count = attempt_count + 1, last_error = '',
    updated_at = ? WHERE operation_id = ?`
  statement(db, sql).run(nowIso(), operationId)
}

export function markCloudWorkspaceOutboxSucceeded(db: SqliteDatabase, operationId: string, status = 'done'): void {
  const sql = `UPDATE cloud_sync_outbox SET status = ?, next_attempt_at = '', last_error = '', updated_at = ?
    WHERE operation_id = ? RETURNING project_id`
  const row = statement(db, sql).get(status, nowIso(), operationId)
  if (row) newestOnly(db, 'cloud_sync_outbox', row.project_id, 'updated_at', "AND status IN ('done', 'conflict')")
}

/** 2 s, doubled with every failed attempt up to 5 minutes, and up to 30 % more. */
export function cloudRetryDelay(attemptCount: number): number {
  const base = Math.min(300_000, 2000 * 2 ** Math.min(8, attemptCount - 1))
  return base + Math.floor(base * 0.3 * Math.random())
}

export function markCloudWorkspaceOutboxRetry(db: SqliteDatabase, operationId: string, error: string) {
  const row = statement(db, 'SELECT attempt_count FROM cloud_sync_outbox WHERE operation_id = ?').get(operationId)
  const delayMs = cloudRetryDelay(Math.max(1, Number(row?.attempt_count ?? 1)))
  const nextAttemptAt = new Date(Date.now() + delayMs).toISOString()
  const sql = `UPDATE cloud_sync_outbox SET status = 'retry', next_attempt_at = ?, last_error = ?, updated_at = ?
    WHERE operation_id = ?`
  statement(db, sql).run(nextAttemptAt, error.slice(0, 2000), nowIso(), operationId)
  return { nextAttemptAt, delayMs }
}

/** It is set aside: the next push makes a new operation. */
export function markCloudWorkspaceOutboxBlocked(db: SqliteDatabase, operationId: string, error: string): void {
  const sql = `UPDATE cloud_sync_outbox SET status = 'blocked', next_attempt_at = '', last_error = ?, updated_at = ?
    WHERE operation_id = ?`
  statement(db, sql).run(error.slice(0, 2000), nowIso(), operationId)
}

/** Before all that is marked goes out anew, what was refused included. The log keeps its error. */
export function retireBlockedCloudWorkspaceOutboxOperations(db: SqliteDatabase, projectId: string): void {
  const sql = "UPDATE cloud_sync_outbox SET status = 'done', updated_at = ? WHERE project_id = ? AND status = 'blocked'"
  if (statement(db, sql).run(nowIso(), projectId).changes === 0) return
  newestOnly(db, 'cloud_sync_outbox', projectId, 'updated_at', "AND status IN ('done', 'conflict')")
}

const PERMANENT_STATUSES = [400, 401, 403, 404, 413, 415, 422]
const PERMANENT_CODES = [
  'AUTH_SESSION_EXPIRED',
  'FORBIDDEN',
  'NOT_FOUND',
  'INVALID_PARAMS',
  'PROTOCOL_MISMATCH',
  'PAYLOAD_TOO_LARGE',
]
const PERMANENT_MESSAGE =
  /协议(?:尚未升级|不兼容)|接口不存在|服务端版本过旧|没有权限|不属于该团队|缺少.*(?:团队|组织)作用域|payload.*(?:too large|过大)|超过.*(?:上限|限制)/is

/** Of a cloud that is busy or in trouble only the code tells: "超过频率限制" passes. */
const isPassing = (status: unknown) => typeof status === 'number' && (status === 429 || status >= 500)

/** No repetition can mend it. */
export function isPermanentCloudWorkspaceOutboxError(error: unknown): boolean {
  const { status } = asRecord(error)
  return (
    PERMANENT_STATUSES.some((permanent) => permanent === status) ||
    PERMANENT_CODES.includes(errorCode(error).toUpperCase()) ||
    (!isPassing(status) && PERMANENT_MESSAGE.test(errorMessage(error)))
  )
}

/** The records that an answered operation has sent, for the marks of the push. */
export function cloudWorkspaceOutboxChangesToEntities(
  projectId: string,
  changes: readonly WorkspaceEntityChange[],
): WorkspaceCloudEntity[] {
  return changes.map((change) => patchToCloudEntity({ ...change, projectId }))
}
