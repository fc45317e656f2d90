import { inTransaction, runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { createGate } from '@shared/async/gate'
import { AssetExtractionEngine } from '@shared/extraction/run/engine'
import type { AssetExtractionRun } from '@shared/extraction/run/types'
import { assetExtractionTypes } from '@shared/extraction/types'
import { errorCode } from '@shared/values'

export type AssetExtractionStore = ReturnType<typeof createAssetExtractionStore>

interface RunRow {
  run_json: string
}

const NEWEST =
  'SELECT run_json FROM asset_extraction_runs WHERE project_id = ? AND asset_type = ? ORDER BY rowid DESC LIMIT 1'
const UPSERT = `INSERT INTO asset_extraction_runs (id, project_id, asset_type, run_json)
  SELECT @id, @projectId, @assetType, @json
  WHERE @projectId NOT IN (SELECT id FROM deleted_local_projects)
  ON CONFLICT (id) DO UPDATE SET run_json = excluded.run_json`
const PAUSE_RUNNING = `UPDATE asset_extraction_runs SET run_json = json_set(run_json,
    '$.status', 'paused', '$.description', '应用已重开，可继续未完成的提取', '$.revision', (run_json ->> '$.revision') + 1)
  WHERE iif(json_valid(run_json), run_json ->> '$.status', NULL) = 'running'`

const keyOf = (projectId: string, assetType: string) => `${projectId}:${assetType}`

/** The engine over the table of runs. Nobody else writes that, so a run is parsed once. */
export function createAssetExtractionStore(connected: <Result>(work: (db: SqliteDatabase) => Result) => Result) {
  const parsed = new Map<string, AssetExtractionRun>()
  const turns = createGate(1)
  let isRecovered = false

  function engineOver(db: SqliteDatabase): AssetExtractionEngine {
    return new AssetExtractionEngine({
      read(projectId, assetType) {
        const key = keyOf(projectId, assetType)
        const row = parsed.has(key) ? undefined : db.prepare<string[], RunRow>(NEWEST).get(projectId, assetType)
        if (row) parsed.set(key, JSON.parse(row.run_json))
        return parsed.get(key)
      },
      write(run) {
        const { id, projectId, assetType } = run
        const { changes } = db.prepare(UPSERT).run({ id, projectId, assetType, json: JSON.stringify(run) })
        if (!changes) throw new Error('项目已删除')
        parsed.set(keyOf(projectId, assetType), run)
      },
    })
  }

  /** One transaction, which only a failure of the database takes back: what a refusal has saved must stay. */
  function atomically<Result>(db: SqliteDatabase, operation: () => Result): Result {
    const outcome = inTransaction(db, () => {
      try {
        return { result: operation() }
      } catch (refusal) {
        if (errorCode(refusal).startsWith('SQLITE_')) throw refusal
        return { refusal }
      }
    })
    if ('refusal' in outcome) throw outcome.refusal
    return outcome.result
  }

  function attempt<Result>(db: SqliteDatabase, operation: (db: SqliteDatabase) => Result): Result {
    try {
      if (!isRecovered) db.exec(PAUSE_RUNNING)
      isRecovered = true
      return operation(db)
    } catch (error) {
      parsed.clear()
      throw error
    }
  }

  const inTurn = <Result>(operation: (db: SqliteDatabase) => Result) =>
    turns.run(() => runWithSqliteBusyRetry(() => connected((db) => attempt(db, operation))))

  const writing =
    <Args extends unknown[], Result>(operation: (...args: Args) => Result) =>
    (...args: Args) =>
      inTurn((db) => atomically(db, () => operation.apply(engineOver(db), args)))

  const { get, start, resume, pause, acknowledge, next, accept } = AssetExtractionEngine.prototype
  return {
    get: (...args: Parameters<typeof get>) => inTurn((db) => engineOver(db).get(...args)),
    start: writing(start),
    resume: writing(resume),
    pause: writing(pause),
    acknowledge: writing(acknowledge),
    next: writing(next),
    accept: writing(accept),
    /** The project's rows have been deleted. */
    forget(projectId: string): void {
      for (const assetType of assetExtractionTypes) parsed.delete(keyOf(projectId, assetType))
    },
  }
}
