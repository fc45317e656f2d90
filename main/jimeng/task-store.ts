import { dirname } from 'node:path'
import { keepOpen } from '@main/support/kept-database'
import { logWarning } from '@main/support/log-error'
import { ensurePrivateFolder } from '@main/support/private-folder'
import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import { JIMENG_VIDEO_MAX_WAIT_MS, type JimengLocalTask } from '@shared/jimeng/tasks'
import { changeTask } from './task-status'
import * as table from './task-table'

/** A fetch that broke off, as far as its error text tells. */
const INTERRUPTED = /视频下载失败|fetch failed|\b(?:ECONNRESET|ETIMEDOUT|EPIPE)\b|terminated|aborted|timed?\s*out/i
const NOT_RESUMABLE = '应用退出前尚未取得可恢复的即梦记录 ID；为避免重复扣点，没有自动重新提交'
/** Only what was admitted can have left. */
const NEVER_SUBMITTED = '应用退出时还在排队，没有提交，也没有扣点；需要时请重新生成'

const warn = (heading: string, error: unknown) => logWarning(`[jimeng-local] ${heading}:`, error)

function openTaskDatabase(path: string): SqliteDatabase {
  // The rows hold the addresses of the results, which open to whoever knows them.
  ensurePrivateFolder(dirname(path))
  const db = openDatabase(path)
  try {
    db.pragma('journal_mode = WAL')
    table.ensureJimengLocalSchema(db)
    table.followDataFolder(db, dirname(dirname(path)))
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** The prompt and the materials are not stored: nothing is ever submitted from a row. */
function taskFromRecord(record: table.JimengLocalTaskRecord): JimengLocalTask {
  const { submitId, taskType, upstreamHistoryId, status, outputs, error, createdAt } = record
  const { model, idempotencyKey = submitId, outputDir = '' } = record
  const { canvasOutputRoot, projectId, chapterId, nodeId, targetClipId } = record
  const owner = { canvasOutputRoot, projectId, chapterId, nodeId, targetClipId }
  const params = { model, prompt: '', idempotencyKey, outputDir, ...owner }
  return { submitId, type: taskType, params, upstreamHistoryId, status, outputs, error, createdAt }
}

function recordOf(task: JimengLocalTask): table.JimengLocalTaskRecord {
  const { submitId, type, params, upstreamHistoryId, status, outputs = [], error, createdAt } = task
  const updatedAt = new Date().toISOString()
  return { ...params, submitId, taskType: type, upstreamHistoryId, status, outputs, error, createdAt, updatedAt }
}

/** The tasks of this run in memory, and all of them in the table. A database that fails costs only the storing. */
export function createTaskStore(databasePath: string | undefined) {
  const tasks = new Map<string, JimengLocalTask>()
  const database = databasePath ? keepOpen(databasePath, () => openTaskDatabase(databasePath)) : undefined

  function attempt<Result>(heading: string, work: (db: SqliteDatabase) => Result): Result | undefined {
    try {
      return database?.use(work)
    } catch (error) {
      warn(heading, error)
      return undefined
    }
  }
  const read = <Result>(work: (db: SqliteDatabase) => Result) => attempt('读取任务失败', work)

  function keep(record: table.JimengLocalTaskRecord | undefined): JimengLocalTask | null {
    if (!record) return null
    const task = taskFromRecord(record)
    tasks.set(task.submitId, task)
    return task
  }

  function persistTaskStatus(task: JimengLocalTask): void {
    const { submitId, status, outputs, error, upstreamHistoryId } = task
    const given = outputs?.length ? outputs : undefined
    const update = { status, outputs: given, error: error ?? null, upstreamHistoryId }
    attempt('更新任务失败', (db) => {
      const isStored = table.updateTaskStatus(db, submitId, update)
      // The disk was full when it was ordered. What a project's deletion has taken does not come back.
      if (!isStored && tasks.has(submitId)) table.insertTask(db, recordOf(task))
    })
  }

  return {
    tasks,
    persistTaskStatus,
    persistTask: (task: JimengLocalTask) => attempt('保存任务失败', (db) => table.insertTask(db, recordOf(task))),
    /** Settles what an earlier run has left, and answers the videos that can be fetched now. */
    loadPersistedTasks(): JimengLocalTask[] {
      const since = new Date(Date.now() - JIMENG_VIDEO_MAX_WAIT_MS).toISOString()
      const interrupted = read((db) => table.listInterruptedVideoTasks(db, since)) ?? []
      const left = [
        ...(read(table.listActiveTasks) ?? []),
        ...interrupted.filter(({ error = '' }) => INTERRUPTED.test(error)),
      ]
      return left.map(taskFromRecord).filter((task) => {
        const isResumable = Boolean(task.type === 'video' && task.upstreamHistoryId && task.params.outputDir)
        const error = task.status === 'queued' ? NEVER_SUBMITTED : NOT_RESUMABLE
        changeTask(task, 'recovery', isResumable ? { status: 'generating' } : { status: 'failed', error })
        tasks.set(task.submitId, task)
        persistTaskStatus(task)
        return isResumable
      })
    },
    queryTask: (submitId: string) => tasks.get(submitId) ?? keep(read((db) => table.getTask(db, submitId))),
    findTaskByIdempotencyKey(key: string): JimengLocalTask | null {
      const known = [...tasks.values()].find(({ params }) => params.idempotencyKey === key)
      return known ?? keep(read((db) => table.getTaskByIdempotencyKey(db, key)))
    },
    /** The newest rows, and every task of this run in its present state. */
    newestTasks(limit: number): JimengLocalTask[] {
      const stored = read((db) => table.listAllTasks(db, limit)) ?? []
      const others = stored.filter(({ submitId }) => !tasks.has(submitId))
      return [...tasks.values(), ...others.map(taskFromRecord)]
    },
  }
}
