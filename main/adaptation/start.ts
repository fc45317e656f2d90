/*
 * Registers the host channels for adaptation runs and their checkpoints, then passes the same
 * dependencies on for the cloud channels. Each handler here loads its store module on demand,
 * calls the store function through `withDb` and wraps the outcome with `success: true`. Nothing is
 * caught here, so an error from a store rejects the handler's promise. Saving a run also tells
 * listeners about it.
 */
import { type SqliteDatabase, withDbOf } from '@main/support/sqlite'
import { asRecord, idText } from '@shared/values'
import { type AdaptationCloudDeps, registerAdaptationCloudChannels } from './cloud'

interface AdaptationDeps extends AdaptationCloudDeps {
  ensureWorkspaceDb: () => Promise<SqliteDatabase>
}

const readRunId = (request: unknown) => idText(asRecord(request).runId)

/** Keeps the runs of the adaptation studio, and what their AI passes have brought so far. */
export function startAdaptation(deps: AdaptationDeps): void {
  const { channels, ensureWorkspaceDb } = deps
  // A dynamic import runs the module on first use and gives the same instance afterwards, so
  // repeated calls do not load it again.
  const loadRuns = () => import('./run-store')
  const loadCheckpoints = () => import('./checkpoints')
  const withDb = withDbOf(ensureWorkspaceDb)

  channels.handle('listAdaptationRuns', async (request) => {
    const { listAdaptationRuns } = await loadRuns()
    const workId = idText(asRecord(request).referenceWorkId)
    return { success: true, result: await withDb((db) => listAdaptationRuns(db, workId)) }
  })
  channels.handle('listAdaptationRunSummaries', async () => {
    const { listAdaptationRunSummaries } = await loadRuns()
    return { success: true, result: await withDb(listAdaptationRunSummaries) }
  })
  channels.handle('getAdaptationRun', async (request) => {
    const { getAdaptationRun } = await loadRuns()
    return { success: true, result: await withDb((db) => getAdaptationRun(db, readRunId(request))) }
  })
  channels.handle('saveAdaptationRun', async (request) => {
    const { run, base } = asRecord(request)
    // Tests only for presence; the store checks the run's shape and, given a valid `base`, merges
    // with the stored version.
    if (!run) throw new Error('缺少改编拆书运行记录')
    const { saveAdaptationRun } = await loadRuns()
    const result = await withDb((db) => saveAdaptationRun(db, run, base))
    const { id, updatedAt } = result
    // Sent after the save has succeeded, with the stored time and not the whole run.
    channels.broadcast('onAdaptationRunSaved', { id, updatedAt })
    return { success: true, result }
  })
  channels.handle('deleteAdaptationRun', async (request) => {
    const { deleteAdaptationRun } = await loadRuns()
    // `success` stays true when a fusion board still names the run; `deleted: false` tells the
    // caller that it was kept.
    return { success: true, ...(await withDb((db) => deleteAdaptationRun(db, readRunId(request)))) }
  })

  channels.handle('listAdaptationCheckpoints', async (request) => {
    const { listAdaptationCheckpoints } = await loadCheckpoints()
    return { success: true, result: await withDb((db) => listAdaptationCheckpoints(db, readRunId(request))) }
  })
  channels.handle('saveAdaptationCheckpoint', async (request) => {
    const { saveAdaptationCheckpoint } = await loadCheckpoints()
    const { stage, chunkIndex, sourceContentHash, checkpointPayload } = asRecord(request)
    // A null or missing stage becomes 'index'. The chunk index goes on unconverted because the
    // store rounds and clamps it.
    const input = {
      runId: readRunId(request),
      stage: idText(stage ?? 'index'),
      chunkIndex,
      sourceContentHash,
      payload: checkpointPayload,
    }
    return { success: true, result: await withDb((db) => saveAdaptationCheckpoint(db, input)) }
  })
  channels.handle('deleteAdaptationCheckpoints', async (request) => {
    const { deleteAdaptationCheckpoints } = await loadCheckpoints()
    return { success: true, deletedCount: await withDb((db) => deleteAdaptationCheckpoints(db, readRunId(request))) }
  })

  registerAdaptationCloudChannels(deps)
}
