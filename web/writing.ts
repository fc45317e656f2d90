/*
 * Carries the author's writing from the page to the backend, while drafts in the browser guard the
 * text on its way. A batch of mutations is first staged as drafts, then sent, and its drafts are
 * settled once a valid receipt arrives. Whole workspace saves go through the abridged saves to the
 * loading part, which also restores drafts and sends them through the same batch path. Fences and
 * load markers keep an answer that arrives late from acting on a session or a load that has since
 * been replaced.
 */
import { isServedHere } from '@renderer/platform/own-machine'
import { chapterFieldsOf } from '@shared/mutations/apply'
import type { ChapterMutation, WorkspaceMutation, WorkspaceMutationReceipt } from '@shared/mutations/types'
import { asRecord, asText, finiteNumber, isRecord } from '@shared/values'
import { readExplicitCloudDeletes } from '@shared/workspace/envelope'
import type { WorkspacePayload } from '@shared/workspace/types'
import { createAbridgedSaves } from './abridged-saves'
import { createChapterMembers } from './chapters'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import type { DraftIdentity } from './core/identity'
import { createChapterReads } from './drafts/chapter-reads'
import { createLocalDrafts, hasText } from './drafts/local-drafts'
import { isPutAside, notePutAside } from './drafts/put-aside'
import { isRevision } from './drafts/records'
import { createDraftRestoring } from './drafts/restoring'
import { stageRecords } from './drafts/unsaved-records'
import { createWorkspaceLoading, WORKSPACE } from './loading'
import type { WebMembers } from './members'
import { createRealtimeMembers } from './realtime/members'
import type { WebResult } from './transport/http-error'
import { LostConnectionError } from './transport/lost-connection'

function isReceipt(value: unknown): value is WorkspaceMutationReceipt {
  // The acknowledged ids may be an empty list, but one entry that is not a string makes the whole
  // receipt invalid.
  if (!isRecord(value) || !isRevision(value.durableSequence)) return false
  const { acknowledgedMutationIds: ids } = value
  return Array.isArray(ids) && ids.every((id) => typeof id === 'string')
}

export function createWritingMembers(context: WebContext) {
  const { request, dataOf, failed, failure, staleResult, captureFence, isFenceValid, isChanging } = context
  const drafts = createLocalDrafts(context)
  const readChapter = createChapterReads(context)
  // Nobody waits for this result. The batch code refers to the loading object created just below,
  // so these drafts must not be sent before that creation has returned.
  const sendDrafts = (mutations: ChapterMutation[]) => void sendBatch(mutations)
  const loading = createWorkspaceLoading(context, {
    restoreDrafts: createDraftRestoring(context, drafts, readChapter),
    sendDrafts,
  })
  const save = createAbridgedSaves(context, (payload) => loading.saveWorkspace(payload))
  // Batches the page has sent and that are still running, for the flush to wait on. A session
  // reset empties the set, so a later flush does not wait for work of the session before.
  const batches = new Set<ReturnType<typeof sendBatch>>()
  context.onSessionReset(() => batches.clear())

  /** The draft is the safety copy, the backend is the save: a full browser must not keep the text from it. */
  async function stage(identity: DraftIdentity | undefined, mutations: WorkspaceMutation[]): Promise<void> {
    // Waits for every write, failed or not, and does not throw on a rejected one, so the caller
    // goes on to send the text. The results keep the order of the mutations, which lets the index
    // below find the entity of each.
    const writes = await Promise.allSettled(mutations.map((entry) => drafts.stageChapterMutation(identity, entry)))
    for (const [index, { status }] of writes.entries()) notePutAside(mutations[index]!.entityId, status === 'fulfilled')
    const fault = writes.find(({ status }) => status === 'rejected')
    if (fault) console.error('[web] chapter drafts cannot be written:', fault)
  }

  /** While the studio is stopped, its author has to know whether he may close the page. */
  function unsaved(answer: WebResult & { ok: false }) {
    const { error, ...failed } = failure(answer)
    // The added sentence is for a studio served from this machine whose connection was lost; other
    // failures keep their plain message. Which sentence it is depends on whether the drafts could
    // be written.
    if (!isServedHere() || !(answer.error.details instanceof LostConnectionError)) return { ...failed, error }
    const place = isPutAside()
      ? '还没保存的内容已放在这个浏览器里，启动后会接着保存'
      : '还没保存的内容放不进这个浏览器，启动之前请不要关闭或刷新这一页'
    return { ...failed, error: `${error}。${place}` }
  }

  /** A draft that is never looked at again would hide what is written elsewhere from now on. */
  async function settle(identity: DraftIdentity, mutations: WorkspaceMutation[], revisions: unknown): Promise<void> {
    for (const mutation of mutations) {
      const { projectId, entityId } = mutation
      const { content } = chapterFieldsOf(mutation)
      const publishedRevision = asRecord(revisions)[entityId]
      // A mutation without text, or without a published revision, keeps its draft. With revisions
      // { c1: 7 }, c1 is settled at 7 with the text just sent, while c2 is left alone.
      if (!hasText(content) || !isRevision(publishedRevision)) continue
      await drafts
        .settleSavedText(identity, projectId, entityId, { publishedContent: content, publishedRevision })
        .catch((error) => console.error('[web] a saved draft cannot be settled:', error))
    }
  }

  /** What the author has deleted must not come back out of this browser. */
  async function dropDraftsOfDeleted(payload: WorkspacePayload): Promise<void> {
    const identity = context.identity()
    if (!identity) return
    for (const { projectId, entityType, entityId: chapterId } of readExplicitCloudDeletes(payload)) {
      if (entityType !== 'chapter') continue
      await drafts.store
        .discardDraft(drafts.scopeOf(identity, projectId, chapterId))
        .catch((error) => console.error('[web] the draft of a deleted chapter cannot be dropped:', error))
    }
  }

  async function sendBatch(mutations: WorkspaceMutation[]) {
    const fence = captureFence()
    const identity = context.identity()
    const projectIds = new Set(mutations.map(({ projectId }) => projectId.trim()))
    // The request names a project if all mutations share one: 'p1' and ' p1 ' count as one and
    // give 'p1', while 'p1' and 'p2' give an empty text.
    const [projectId = ''] = projectIds.size === 1 ? projectIds : []
    // Must come before the request, so that the attempt to keep a draft has been made by the time
    // the connection can fail.
    await stage(identity, mutations)
    if (!isFenceValid(fence)) return staleResult()
    const answer = await request(WORKSPACE, 'POST', { action: 'mutateWorkspaceBatch', mutations }, projectId, fence)
    // The session may have changed during the request as well. Without this second check, an old
    // answer would mark and settle drafts in the new session.
    if (!isFenceValid(fence)) return staleResult()
    const data = asRecord(answer.data)
    const body = asRecord(dataOf(answer.data))
    // Either false or an object with the flag. Spreading false adds nothing, so the flag shows up
    // in the answers below, refusals included, just when the backend set it.
    const fallback = (body.fallbackToSnapshot ?? data.fallbackToSnapshot) === true && { fallbackToSnapshot: true }
    if (answer.ok && isReceipt(body.receipt)) {
      loading.noteSavedBatch()
      for (const { entityId } of mutations) notePutAside(entityId, true)
      // Settling runs on its own, so the page has its receipt without waiting for the browser's
      // storage. The identity is the one under which the drafts were staged.
      if (identity) void settle(identity, mutations, body.publishedRevisions)
      return { success: true as const, receipt: body.receipt, ...fallback }
    }
    if (!answer.ok) return { ...unsaved(answer), ...fallback }
    // A request that went through without a valid receipt is still a failure, and its drafts stay
    // unsettled.
    return { ...failed(asText(body.error ?? data.error, 'Invalid workspace mutation receipt')), ...fallback }
  }

  return {
    ...createRealtimeMembers(context, loading),
    ...createChapterMembers(context, drafts, readChapter, sendDrafts),
    loadWorkspace: loading.loadWorkspace,
    stageRecords: (change) => stageRecords(context.identity(), change),

    async saveWorkspace(payload) {
      if (isChanging()) return staleResult()
      // Noted before the save, to tell afterwards whether another load has begun meanwhile; in
      // that case a skipped save starts no further one.
      const load = loading.currentLoad()
      const answer = await save(payload)
      if (!answer.ok) return unsaved(answer)
      const body = dataOf(answer.data)
      if (!isRecord(body) || body.success !== true) return failed('Invalid workspace save response')
      const { skipped, cloudSyncGeneration, teamPublished, warning } = body
      // After a skipped save the backend has not confirmed the deletions, so the drafts of those
      // chapters stay.
      if (skipped !== true) await dropDraftsOfDeleted(payload)
      // The page goes on from what the backend has now, and saves its changes again.
      if (skipped === true && load === loading.currentLoad()) await loading.loadAnew()
      return {
        success: true,
        skipped: skipped === true,
        cloudSyncGeneration: finiteNumber(cloudSyncGeneration) ?? 0,
        ...(typeof teamPublished === 'boolean' && { teamPublished }),
        ...(typeof warning === 'string' && { warning }),
      }
    },

    async deleteLocalProject({ projectId }) {
      // Taken before the request, so the drafts dropped afterwards are those of the identity that
      // asked for the deletion.
      const identity = context.identity()
      const answer = await request(WORKSPACE, 'POST', { action: 'deleteProject', projectId }, projectId)
      const deleted = answerTo<'deleteLocalProject'>(context, answer)
      if (deleted.success && identity)
        await drafts.store
          .discardProjectDrafts({ ...identity, projectId })
          .catch((error) => console.error('[web] the drafts of a deleted work cannot be dropped:', error))
      return deleted
    },

    mutateWorkspaceBatch({ mutations }) {
      // An empty batch needs no request and is answered with a receipt that acknowledges nothing.
      if (!mutations.length)
        return Promise.resolve({ success: true, receipt: { durableSequence: 0, acknowledgedMutationIds: [] } })
      // The promise put into the set is the one finally returns, and its callback removes that
      // same promise. By the time the callback runs, the constant has been assigned.
      const sending = sendBatch(mutations).finally(() => batches.delete(sending))
      batches.add(sending)
      return sending
    },
    async flushWorkspaceMutations() {
      // Covers the batches in flight at this moment, not those added while it waits. The first
      // unsuccessful answer, in the order of sending, stands for all of them; with nothing in
      // flight the flush succeeds at once.
      const answers = await Promise.all(batches)
      return answers.find(({ success }) => !success) ?? { success: true }
    },
    // It runs at every edit; the works travel with their saves.
    publishWorkspaceSync: async () => ({ success: true }),
  } satisfies WebMembers
}
