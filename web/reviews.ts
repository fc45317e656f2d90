import { trimmedText } from '@shared/values'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import { createReads } from './core/reads'
import type { WebMembers } from './members'

const path = '/reviews'
const OF_CHAPTER = { path, needs: ['projectId', 'chapterId'] }
const OF_RUN = { path, needs: ['runId'] }

/** Records of finished and half-finished work on texts. */
export function createReviewMembers(context: WebContext) {
  const { read, remove } = createReads(context)
  const orNull = { orNull: true }

  return {
    getLocalChapterReview: ({ projectId, chapterId }) =>
      read({ ...OF_CHAPTER, fields: { projectId, chapterId } }, orNull),
    async saveLocalChapterReview(payload) {
      const [projectId, chapterId] = [trimmedText(payload.projectId), trimmedText(payload.chapterId)]
      if (!projectId || !chapterId) return context.required(projectId ? 'chapterId' : 'projectId')
      const body = { ...payload, projectId, chapterId }
      return answerTo<'saveLocalChapterReview'>(
        context,
        await context.request(`/api/vq-web${path}`, 'PUT', body, projectId),
      )
    },
    deleteLocalChapterReview: ({ projectId, chapterId }) => remove({ ...OF_CHAPTER, fields: { projectId, chapterId } }),

    getLocalChapterReviewBatch: (batch) =>
      read({ path, fields: { kind: 'batch', ...batch }, needs: ['projectId', 'batchId'] }, orNull),
    getLatestLocalChapterReviewBatch: (project) =>
      read({ path, fields: { kind: 'latest-batch', ...project }, needs: ['projectId'] }, orNull),
    getLatestLocalDeepChapterReviewBatch: (project) =>
      read({ path, fields: { kind: 'latest-deep-batch', ...project }, needs: ['projectId'] }, orNull),
    getUnfinishedLocalDeepChapterReviewBatch: (project) =>
      read({ path, fields: { kind: 'unfinished-deep-batch', ...project }, needs: ['projectId'] }, orNull),
    getUndecidedLocalDeepChapterReviewBatch: (project) =>
      read({ path, fields: { kind: 'undecided-deep-batch', ...project }, needs: ['projectId'] }, orNull),
    getLocalChapterReviewCheckpoint(checkpoint) {
      const needs = ['projectId', 'batchId', 'stage']
      // Only the stage of an episode has a chapter.
      if (trimmedText(checkpoint.stage).startsWith('episode:')) needs.push('chapterId')
      return read({ path, fields: { kind: 'checkpoint', ...checkpoint }, needs }, orNull)
    },
    listLocalChapterReviewCheckpoints: (batch) =>
      read({ path, fields: { kind: 'checkpoints', ...batch }, needs: ['projectId', 'batchId'] }),

    listAdaptationRuns: ({ referenceWorkId }) => read({ path, fields: { kind: 'adaptation-runs', referenceWorkId } }),
    getAdaptationRun: ({ runId }) => read({ ...OF_RUN, fields: { kind: 'adaptation-run', runId } }, orNull),
    deleteAdaptationRun: ({ runId }) => remove({ ...OF_RUN, fields: { kind: 'adaptation-run', runId } }),
    listAdaptationCheckpoints: ({ runId }) => read({ ...OF_RUN, fields: { kind: 'adaptation-checkpoints', runId } }),
    deleteAdaptationCheckpoints: ({ runId }) =>
      remove({ ...OF_RUN, fields: { kind: 'adaptation-checkpoints', runId } }, { deletedCount: 0 }),
  } satisfies WebMembers
}
