/*
 * Turns a run into the view that the engine's callers receive. Chunks and visuals become one list
 * of units, and the success, failure and pending counts are taken from that list, so they agree
 * with it. The candidates shown are those not yet acknowledged, while the processed chapters are
 * worked out from all chunks.
 */
import { buildAssetExtractionRecord } from '../state'
import type { AssetExtractionUnit, AssetExtractionView } from '../view'
import { hasCandidates, joinPasses, payloadOf, unreviewedPasses } from './payload'
import { failedChapterCount } from './skip'
import { chunkStepId, visualStepId } from './step-ids'
import type { AssetExtractionChunk, AssetExtractionRun } from './types'

function stateOf(run: AssetExtractionRun, stepId: string, done: boolean, ownError?: string) {
  // An error of the unit itself comes first; the run's error is shown only on the unit whose step
  // failed.
  const error = ownError || (run.failedStep === stepId ? run.error : undefined)
  const isActive = run.status === 'running' && run.activeStep === stepId
  const unfinished = error ? 'failed' : isActive ? 'running' : 'pending'
  // `done` outranks an error, so a finished unit counts as completed even if an error text is
  // still returned with it.
  return { status: done ? 'completed' : unfinished, error } as const
}

function unitsOf(run: AssetExtractionRun): AssetExtractionUnit[] {
  const titles = new Map(run.chapters.map(({ id, title }) => [id, title]))
  // The skipped status is spread last so that it replaces the one from `stateOf`.
  const scans = run.chunks.map((chunk, index): AssetExtractionUnit => {
    const chapterIds = [...new Set(chunk.chapterIds)]
    return {
      id: chunk.id,
      kind: 'scan',
      title: `扫描 ${index + 1} · ${chapterIds.map((id) => titles.get(id) || id).join('、')}`,
      chapterIds,
      passes: chunk.passes.length,
      ...stateOf(run, chunkStepId(chunk), chunk.done, chunk.propError),
      ...(chunk.skipped && { status: 'skipped' }),
    }
  })
  // Scenes hold chapter titles rather than ids, so chapters that share a title are all listed.
  const descriptions = run.visuals.map(
    (visual): AssetExtractionUnit => ({
      id: visualStepId(visual),
      kind: 'description',
      title: `场景描述 · ${visual.scene.name}`,
      chapterIds: run.chapters.filter(({ title }) => visual.scene.chapterTitles.includes(title)).map(({ id }) => id),
      passes: visual.done ? 1 : 0,
      ...stateOf(run, visualStepId(visual), visual.done),
    }),
  )
  return [...scans, ...descriptions]
}

function processedChapters({ chapters, chunks }: AssetExtractionRun) {
  const isRead = ({ done, skipped }: AssetExtractionChunk) => done && !skipped
  // A chapter may be spread over several chunks. With one read and another still open, its id
  // lands in both sets and it does not count as processed.
  const idsOf = (read: boolean) => new Set(chunks.flatMap((chunk) => (isRead(chunk) === read ? chunk.chapterIds : [])))
  const [read, unread] = [idsOf(true), idsOf(false)]
  return chapters
    .filter(({ id }) => read.has(id) && !unread.has(id))
    .map((chapter) => buildAssetExtractionRecord(chapter))
}

export function viewOf(run: AssetExtractionRun): AssetExtractionView {
  const { id, projectId, assetType, mode, status, revision, description, error, chunks } = run
  const units = unitsOf(run)
  const count = (wanted: AssetExtractionUnit['status']) => units.filter((unit) => unit.status === wanted).length
  // Pending is what remains, the running unit included: of 10 units with 4 completed, 1 failed and
  // 2 skipped, 3 are pending.
  const [success, failed] = [count('completed'), count('failed')]
  const payload = payloadOf(run, true)
  // `rawPropCount` is taken before props are merged, so it can exceed the props in `payload`. A
  // review is also pending when a chunk finished without giving any candidate.
  return {
    id,
    projectId,
    assetType,
    mode,
    status,
    revision,
    success,
    failed,
    pending: units.length - success - failed - count('skipped'),
    total: units.length,
    description,
    error,
    payload,
    rawPropCount: joinPasses(chunks.flatMap(unreviewedPasses)).props.length,
    startedAt: run.startedAt,
    reviewPending:
      run.reviewedRevision === undefined ||
      chunks.some(({ done, reviewedComplete }) => done && !reviewedComplete) ||
      hasCandidates(payload),
    processedChapters: processedChapters(run),
    blocked: run.blocked,
    failedChapters: failedChapterCount(run),
    autoDescriptionMode: run.autoDescriptionMode,
    units,
  }
}
