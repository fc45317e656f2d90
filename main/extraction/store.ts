import { inTransaction, runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { createGate } from '@shared/async/gate'
import { AssetExtractionEngine } from '@shared/extraction/run/engine'
import type { AssetExtractionRun } from '@shared/extraction/run/types'
import { assetExtractionTypes } from '@shared/extraction/types'
import { errorCode } from '@shared/values'

export type AssetExtractionStore = ReturnType<typeof createAssetExtractionStore>

const keyOf = (projectId: string, assetType: string) => `${projectId}:${assetType}`

/** The engine over the table of runs. Nobody else writes that, so a run is parsed once. */
export function createAssetExtractionStore(db: SqliteDatabase) {
  const parsed = new Map<string, AssetExtractionRun>()
  const turns = createGate(1)
  const newest = db
    .prepare<[string, string], string>(
      'SELECT run_json FROM asset_extraction_runs WHERE project_id = ? AND asset_type = ? ORDER BY rowid DESC LIMIT 1',
    )
    .pluck()
  const upsert = db.prepare(`INSERT INTO asset_extraction_runs (id, project_id, asset_type, run_json)
    SELECT @id, @projectId, @assetType, @json
    WHERE @projectId NOT IN (SELECT id FROM deleted_local_projects)
    ON CONFLICT (id) DO UPDATE SET run_json = excluded.run_json`)
  const pauseRunning = db.prepare(`UPDATE asset_extraction_runs SET run_json = json_set(run_json,
      '$.status', 'paused', '$.description', '应用已重开，可继续未完成的提取', '$.revision', (run_json ->> '$.revision') + 1)
    WHERE iif(json_valid(run_json), run_json ->> '$.status', NULL) = 'running'`)
  let isRecovered = false

  const engine = new AssetExtractionEngine({
    read(projectId, assetType) {
      const key = keyOf(projectId, assetType)
      const json = parsed.has(key) ? undefined : newest.get(projectId, assetType)
      if (json) parsed.set(key, JSON.parse(json))
      return parsed.get(key)
    },
    write(run) {
      const { id, projectId, assetType } = run
      if (!upsert.run({ id, projectId, assetType, json: JSON.stringify(run) }).changes) throw new Error('项目已删除')
      parsed.set(keyOf(projectId, assetType), run)
    },
  })

  /** One transaction, which only a failure of the database takes back: what a refusal has saved must stay. */
  function atomically<Result>(operation: () => Result): Result {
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

  function attempt<Result>(operation: () => Result): Result {
    try {
      if (!isRecovered) pauseRunning.run()
      isRecovered = true
      return operation()
    } catch (error) {
      parsed.clear()
      throw error
    }
  }

  const inTurn = <Result>(operation: () => Result) => turns.run(() => runWithSqliteBusyRetry(() => attempt(operation)))

  const writing =
    <Args extends unknown[], Result>(operation: (...args: Args) => Result) =>
    (...args: Args) =>
      inTurn(() => atomically(() => operation.apply(engine, args)))

  return {
    get: (...args: Parameters<typeof engine.get>) => inTurn(() => engine.get(...args)),
    start: writing(engine.start),
    resume: writing(engine.resume),
    pause: writing(engine.pause),
    acknowledge: writing(engine.acknowledge),
    next: writing(engine.next),
    accept: writing(engine.accept),
    /** The project's rows have been deleted. */
    forget(projectId: string): void {
      for (const assetType of assetExtractionTypes) parsed.delete(keyOf(projectId, assetType))
    },
  }
}
