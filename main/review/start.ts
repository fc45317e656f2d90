/*
 * Connects the host's channels to the stores for reviews, batch reports, checkpoints and
 * screenplay artifacts. A request arrives untyped, readRequest splits it into a key and its raw
 * fields, and the store function does the checking and the work on the workspace database. The
 * answer carries `success: true` beside the outcome; a failure is not turned into an answer here
 * but rejects the handler's promise. Artifacts are listed and deleted over channels, but they are
 * created through the store that is returned.
 */
import type { ScreenplayArtifactStore } from '@main/ai/channels/screenplay-artifacts'
import type { HostChannels } from '@main/channels/types'
import { type SqliteDatabase, withDbOf } from '@main/support/sqlite'
import { asRecord, asText, trimmedText } from '@shared/values'
import * as artifacts from './artifacts'
import * as batches from './batches'
import * as checkpoints from './checkpoints'
import * as sessions from './sessions'

type Fields = ReturnType<typeof readRequest>

function readRequest(request: unknown) {
  const fields = asRecord(request)
  // Ids are trimmed, so a blank one becomes empty and fails the stores' checks for empty ids. The
  // stage is passed on as it came, because checkedKey judges it.
  const key = {
    projectId: trimmedText(fields.projectId),
    chapterId: trimmedText(fields.chapterId),
    batchId: trimmedText(fields.batchId),
    stage: fields.stage,
  }
  return { key, fields }
}

/** Keeps reviews, their reports and checkpoints, and answers the store in which the screenplay tasks leave their work. */
export function startReviewStore(
  channels: HostChannels,
  ensureWorkspaceDb: () => Promise<SqliteDatabase>,
): ScreenplayArtifactStore {
  const withDb = withDbOf(ensureWorkspaceDb)
  // The outcome is spread into the answer, so `work` has to return an object; a bare boolean or
  // number would vanish without an error.
  const answering =
    <Answer>(work: (db: SqliteDatabase, request: Fields) => Answer) =>
    async (request: unknown) => ({ success: true as const, ...(await withDb((db) => work(db, readRequest(request)))) })
  // Wraps outcomes that may be null, so that "nothing stored" reaches the caller as a result of
  // null.
  const withResult = <Result>(work: (db: SqliteDatabase, request: Fields) => Result) =>
    answering((db, request) => ({ result: work(db, request) }))

  channels.handle(
    'getLocalChapterReview',
    withResult((db, { key }) => sessions.getLocalChapterReview(db, key)),
  )
  const saveReview = withResult((db, { key, fields }) =>
    sessions.saveLocalChapterReview(db, key, fields.session, fields.replaces),
  )
  // The broadcast follows the awaited save, so a refused save announces nothing. It carries only
  // the address and the update time; a listener that wants the review has to fetch it.
  channels.handle('saveLocalChapterReview', async (request) => {
    const answer = await saveReview(request)
    const { projectId, chapterId, updatedAt } = answer.result
    channels.broadcast('onChapterReviewSaved', { projectId, chapterId, updatedAt })
    return answer
  })
  channels.handle(
    'deleteLocalChapterReview',
    answering((db, { key }) => ({ deleted: sessions.deleteLocalChapterReview(db, key) })),
  )

  // An unknown project answers null here, whereas the handlers below that search a project for its
  // latest, unfinished or undecided run throw.
  channels.handle(
    'getLocalChapterReviewBatch',
    withResult((db, { key }) => batches.getLocalChapterReviewBatch(db, key)),
  )
  channels.handle(
    'getLatestLocalChapterReviewBatch',
    withResult((db, { key }) => batches.getLatestLocalChapterReviewBatch(db, key.projectId)),
  )
  channels.handle(
    'getLatestLocalDeepChapterReviewBatch',
    withResult((db, { key }) => batches.getLatestLocalDeepChapterReviewBatch(db, key.projectId)),
  )
  channels.handle(
    'getUnfinishedLocalDeepChapterReviewBatch',
    withResult((db, { key }) => batches.getUnfinishedLocalDeepChapterReviewBatch(db, key.projectId)),
  )
  channels.handle(
    'getUndecidedLocalDeepChapterReviewBatch',
    withResult((db, { key }) => batches.getUndecidedLocalDeepChapterReviewBatch(db, key.projectId)),
  )
  // The batch id is taken from the report, not from the request's key.
  channels.handle(
    'saveLocalChapterReviewBatch',
    withResult((db, { key, fields }) =>
      batches.saveLocalChapterReviewBatch(db, key.projectId, fields.report, fields.stateBefore),
    ),
  )
  // All the fields are handed over, because the diagnostic's id, status, disposition and converted
  // findings are read from them.
  channels.handle(
    'updateLocalChapterReviewDiagnostic',
    withResult((db, { key, fields }) => batches.updateLocalChapterReviewDiagnostic(db, key, fields)),
  )

  channels.handle(
    'getLocalChapterReviewCheckpoint',
    withResult((db, { key }) => checkpoints.getLocalChapterReviewCheckpoint(db, key)),
  )
  channels.handle(
    'listLocalChapterReviewCheckpoints',
    withResult((db, { key }) => checkpoints.listLocalChapterReviewCheckpoints(db, key)),
  )
  // The payload is passed on unread; if it is absent, the save throws because it cannot be
  // serialized.
  channels.handle(
    'saveLocalChapterReviewCheckpoint',
    withResult((db, { key, fields }) =>
      checkpoints.saveLocalChapterReviewCheckpoint(db, key, asText(fields.sourceContentHash), fields.checkpointPayload),
    ),
  )
  channels.handle(
    'deleteLocalChapterReviewCheckpoint',
    answering((db, { key, fields }): { deleted: boolean } | { deletedCount: number } => {
      // The episode flag is tested first, so a request with both flags clears only that episode.
      // Either flag answers with a count, while a single checkpoint answers with a boolean.
      if (fields.allForChapter) return { deletedCount: checkpoints.deleteCheckpointsOfEpisode(db, key) }
      if (fields.allForBatch) return { deletedCount: checkpoints.deleteCheckpointsOfBatch(db, key) }
      return { deleted: checkpoints.deleteLocalChapterReviewCheckpoint(db, key) }
    }),
  )

  // The kind is not checked against the known ones; an unknown kind just finds no rows.
  channels.handle(
    'listScreenplayArtifacts',
    withResult((db, { key, fields }) => artifacts.listScreenplayArtifacts(db, key.projectId, asText(fields.kind))),
  )
  channels.handle(
    'deleteScreenplayArtifact',
    answering((db, { key, fields }) => ({
      deleted: artifacts.deleteScreenplayArtifact(db, key.projectId, asText(fields.artifactId)),
    })),
  )

  // These two bypass readRequest and the success wrapper: the screenplay tasks pass typed values
  // and get the artifact itself or a rejected promise.
  return {
    createScreenplayArtifact: (artifact) => withDb((db) => artifacts.createScreenplayArtifact(db, artifact)),
    createScreenplayArtifactVersion: (version) =>
      withDb((db) => artifacts.createScreenplayArtifactVersion(db, version)),
  }
}
