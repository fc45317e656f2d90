import { join, sep } from 'node:path'
import type { SqliteDatabase } from '@main/support/sqlite'
import {
  ACTIVE_TASK_STATUSES,
  type JimengTaskOutput,
  type JimengTaskOwner,
  type JimengTaskStatus,
  type JimengTaskType,
} from '@shared/jimeng/tasks'
import { asList, asText, parseJson, recordList } from '@shared/values'

/** Project deletion, the storage overview and backups read this table too. Every column holds text or null. */
const COLUMNS = [
  'submit_id',
  'idempotency_key',
  'upstream_history_id',
  'model',
  'task_type',
  'status',
  'output_paths',
  'output_urls',
  'outputs_json',
  'output_dir',
  'canvas_output_root',
  'project_id',
  'chapter_id',
  'node_id',
  'target_clip_id',
  'error',
  'created_at',
  'updated_at',
] as const

type Row = Record<(typeof COLUMNS)[number], string | null>

export interface JimengLocalTaskRecord extends JimengTaskOwner {
  submitId: string
  idempotencyKey?: string
  upstreamHistoryId?: string
  model: string
  taskType: JimengTaskType
  status: JimengTaskStatus
  outputs: JimengTaskOutput[]
  outputDir?: string
  error?: string
  createdAt: string
  updatedAt: string
}

interface TaskStatusUpdate {
  status: JimengTaskStatus
  outputs?: JimengTaskOutput[]
  /** Null clears it; without it the column stays. */
  error?: string | null
  upstreamHistoryId?: string
}

const REQUIRED_COLUMNS = COLUMNS.filter((column) => column !== 'submit_id')
const UPDATED_COLUMNS = REQUIRED_COLUMNS.filter((column) => column !== 'created_at')

const SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS jimeng_local_tasks (
  submit_id TEXT PRIMARY KEY, ${REQUIRED_COLUMNS.map((column) => `${column} TEXT`).join(', ')}
)`

const UPSERT_SQL = `INSERT INTO jimeng_local_tasks (${COLUMNS.join(', ')})
  VALUES (${COLUMNS.map((column) => `@${column}`).join(', ')})
  ON CONFLICT(submit_id) DO UPDATE SET ${UPDATED_COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')}`

const ACTIVE = ACTIVE_TASK_STATUSES.map((status) => `'${status}'`).join(', ')

export function ensureJimengLocalSchema(db: SqliteDatabase): void {
  db.exec(SCHEMA_SQL)
  const present = db.prepare<[], { name: string }>('PRAGMA table_info(jimeng_local_tasks)').all()
  for (const column of REQUIRED_COLUMNS) {
    if (present.some(({ name }) => name === column)) continue
    db.exec(`ALTER TABLE jimeng_local_tasks ADD COLUMN ${column} TEXT`)
  }
}

function outputColumns(outputs: readonly JimengTaskOutput[]) {
  return {
    output_paths: JSON.stringify(outputs.map(({ localPath }) => localPath).filter(Boolean)),
    output_urls: JSON.stringify(outputs.map(({ url }) => url).filter(Boolean)),
    outputs_json: JSON.stringify(outputs),
  }
}

/** Writes the whole row. One that exists keeps its `created_at`. */
export function insertTask(db: SqliteDatabase, record: JimengLocalTaskRecord): void {
  const row: Row = {
    submit_id: record.submitId,
    idempotency_key: record.idempotencyKey || null,
    upstream_history_id: record.upstreamHistoryId || null,
    model: record.model,
    task_type: record.taskType,
    status: record.status,
    ...outputColumns(record.outputs),
    output_dir: record.outputDir || null,
    canvas_output_root: record.canvasOutputRoot || null,
    project_id: record.projectId || null,
    chapter_id: record.chapterId || null,
    node_id: record.nodeId || null,
    target_clip_id: record.targetClipId || null,
    error: record.error || null,
    created_at: record.createdAt,
    updated_at: record.updatedAt,
  }
  db.prepare(UPSERT_SQL).run(row)
}

/** False when there is no such row. */
export function updateTaskStatus(db: SqliteDatabase, submitId: string, update: TaskStatusUpdate): boolean {
  const { status, outputs, error, upstreamHistoryId } = update
  const values: Partial<Row> = {
    status,
    ...(outputs && outputColumns(outputs)),
    ...(error !== undefined && { error }),
    ...(upstreamHistoryId && { upstream_history_id: upstreamHistoryId }),
    updated_at: new Date().toISOString(),
  }
  const assignments = Object.keys(values).map((column) => `${column} = @${column}`)
  const sql = `UPDATE jimeng_local_tasks SET ${assignments.join(', ')} WHERE submit_id = @submit_id`
  return db.prepare(sql).run({ ...values, submit_id: submitId }).changes > 0
}

const parseJsonArray = (text: string | null) => asList(parseJson(text))

/** Rows of earlier versions have only the two lists. */
function legacyOutputs(row: Row, taskType: JimengTaskType): JimengTaskOutput[] {
  const paths = parseJsonArray(row.output_paths)
  const urls = parseJsonArray(row.output_urls)
  return Array.from({ length: Math.max(paths.length, urls.length) }, (_, index) => ({
    ...(asText(paths[index]) && { localPath: asText(paths[index]) }),
    ...(asText(urls[index]) && { url: asText(urls[index]) }),
    mimeType: taskType === 'video' ? 'video/mp4' : 'image/png',
  }))
}

function rowToRecord(row: Row): JimengLocalTaskRecord {
  const taskType = row.task_type?.includes('video') ? 'video' : 'image'
  const outputs: JimengTaskOutput[] = recordList(parseJsonArray(row.outputs_json))
  return {
    submitId: row.submit_id ?? '',
    idempotencyKey: row.idempotency_key || undefined,
    upstreamHistoryId: row.upstream_history_id || undefined,
    model: row.model ?? '',
    taskType,
    status: row.status as JimengTaskStatus,
    outputs: outputs.length ? outputs : legacyOutputs(row, taskType),
    outputDir: row.output_dir || undefined,
    canvasOutputRoot: row.canvas_output_root || undefined,
    projectId: row.project_id || undefined,
    chapterId: row.chapter_id || undefined,
    nodeId: row.node_id || undefined,
    targetClipId: row.target_clip_id || undefined,
    error: row.error || undefined,
    createdAt: row.created_at ?? '',
    updatedAt: row.updated_at ?? '',
  }
}

const select = <Parameters extends unknown[]>(db: SqliteDatabase, rest: string, ...parameters: Parameters) =>
  db
    .prepare<Parameters, Row>(`SELECT * FROM jimeng_local_tasks ${rest}`)
    .all(...parameters)
    .map(rowToRecord)

/** The folder of the user's data, its separator, and what lies in it. */
const OUTPUT_PATH = /^(.+?)([/\\])((?:data\2tidewren-canvas|jimeng-local)\2outputs(?:\2.*)?)$/s

function pathIn(userDataDir: string, path: string): string {
  const [, , separator = '', inside = ''] = OUTPUT_PATH.exec(path) ?? []
  return inside ? join(userDataDir, ...inside.split(separator)) : path
}

/** The rows name their folders in full. After the data folder was moved, also to another system, these are in the new place. */
export function followDataFolder(db: SqliteDatabase, userDataDir: string): void {
  const place = userDataDir + sep
  const follow = (path?: string) => path && pathIn(userDataDir, path)
  const moved = select(db, "WHERE output_dir != '' AND substr(output_dir, 1, length(?)) != ?", place, place).filter(
    ({ outputDir }) => outputDir !== follow(outputDir),
  )
  const move = db.transaction(() => {
    for (const task of moved) {
      const outputs = task.outputs.map((output) => ({ ...output, localPath: follow(output.localPath) }))
      const canvasOutputRoot = follow(task.canvasOutputRoot)
      insertTask(db, { ...task, outputs, outputDir: follow(task.outputDir), canvasOutputRoot })
    }
  })
  move()
}

/** Failed videos of which the service has a record: some of them only broke off while they were fetched. */
export const listInterruptedVideoTasks = (db: SqliteDatabase, createdAfter: string) =>
  select(
    db,
    `WHERE status = 'failed' AND task_type = 'video' AND upstream_history_id IS NOT NULL AND output_dir IS NOT NULL
     AND created_at >= ? ORDER BY created_at`,
    createdAfter,
  )

export const listActiveTasks = (db: SqliteDatabase) => select(db, `WHERE status IN (${ACTIVE}) ORDER BY created_at`)

export const getTask = (db: SqliteDatabase, submitId: string) => select(db, 'WHERE submit_id = ?', submitId).at(0)

export const getTaskByIdempotencyKey = (db: SqliteDatabase, key: string) =>
  select(db, 'WHERE idempotency_key = ? ORDER BY created_at LIMIT 1', key).at(0)

/** The newest. */
export const listAllTasks = (db: SqliteDatabase, limit: number) => select(db, 'ORDER BY created_at DESC LIMIT ?', limit)
