import type { RequestMember } from '@shared/channels'
import type { StoredChapter } from '@shared/channels/workspace'
import type { ChapterMutation } from '@shared/mutations/types'
import { asRecord, trimmedText } from '@shared/values'
import { answerTo } from './core/actions'
import type { WebContext } from './core/context'
import type { DraftIdentity } from './core/identity'
import { chapterPath, type ReadChapter } from './drafts/chapter-reads'
import { hasText, type LocalDrafts } from './drafts/local-drafts'
import type { ChapterDraftRecord, DraftScope } from './drafts/records'
import { isRevision } from './drafts/records'
import { restoringMutation } from './drafts/restoring'
import type { WebMembers } from './members'

const CHAPTERS = '/api/vq-web/chapters'

function logDraftFault(error: unknown): undefined {
  console.error('[web] a chapter draft cannot be kept:', error)
}

/** Chapters one by one, with what this browser has typed and the backend does not have yet. */
export function createChapterMembers(
  context: WebContext,
  drafts: LocalDrafts,
  readChapter: ReadChapter,
  sendDrafts: (mutations: ChapterMutation[]) => void,
) {
  const { request, captureFence, isFenceValid, identity: activeIdentity } = context
  const { dataOf, ok, failed, failure, required, staleResult, queryString } = context
  const { store } = drafts

  /** Runs a member with the ids that its request must name, and drops its answer when the account has changed. */
  async function withIds<Name extends string, Answer>(
    payload: unknown,
    names: readonly Name[],
    run: (ids: Record<Name, string>) => Promise<Answer>,
  ) {
    const fence = captureFence()
    if (!isFenceValid(fence)) return staleResult()
    const record = asRecord(payload)
    const missing = names.find((name) => !trimmedText(record[name]))
    if (missing) return required(missing)
    const ids = Object.fromEntries(names.map((name) => [name, trimmedText(record[name])])) as Record<Name, string>
    try {
      const answer = await run(ids)
      return isFenceValid(fence) ? answer : staleResult()
    } catch (error) {
      return isFenceValid(fence) ? failed(error) : staleResult()
    }
  }

  /** The host's own answer, for the project that it is billed to. */
  async function ask<Member extends RequestMember>(path: string, projectId: string, body?: object) {
    return answerTo<Member>(context, await request(path, body ? 'POST' : 'GET', body, projectId))
  }

  async function draftOf(scope: DraftScope | undefined): Promise<ChapterDraftRecord | undefined> {
    return scope && store.getDraft(scope).catch(logDraftFault)
  }

  /** The backend will not have this text, so it must not come back at the next load. */
  async function withdraw(scope: DraftScope, refused: ChapterDraftRecord, previous?: ChapterDraftRecord) {
    const current = await store.getDraft(scope)
    if (current?.draftHash !== refused.draftHash) return
    await (previous ? store.saveDraft(previous) : store.discardDraft(scope))
  }

  /** The author has cleared the chapter, and has typed nothing since. */
  async function acceptBlank(scope: DraftScope, previous?: ChapterDraftRecord): Promise<void> {
    const current = await store.getDraft(scope)
    if (current && current.updatedAt === previous?.updatedAt) await store.acceptPublishedAndDiscardDraft(scope)
  }

  async function reconcile(identity: DraftIdentity, projectId: string, chapterId: string): Promise<void> {
    const { published } = await readChapter(projectId, chapterId)
    await drafts.reconcilePublishedDraft(identity, projectId, chapterId, published)
  }

  return {
    async stageChapterDraft(mutation) {
      await drafts.stageChapterMutation(activeIdentity(), mutation)
    },

    readChapterFromDb: (payload) =>
      withIds(payload, ['projectId', 'chapterId'], async ({ projectId, chapterId }) => {
        const identity = activeIdentity()
        const draft = await draftOf(identity && drafts.scopeOf(identity, projectId, chapterId))
        const { answer, record, published, wasDraftPublished } = await readChapter(projectId, chapterId, draft)
        // Without a connection the page shows what it has, and keeps the chapter's other fields.
        if (!answer.ok && answer.status === 0 && draft)
          return ok({ id: chapterId, content: draft.content } as StoredChapter)
        if (!answer.ok) return failure(answer)
        const stored = record as unknown as StoredChapter
        if (!identity) return ok(stored)
        const isTypedHere = draft && (await drafts.isTypedHere(draft).catch(() => false))
        // Another open tab saves what it types, on top of what others have written.
        const isOthers = draft && !isTypedHere && (await drafts.isTypedElsewhere(draft))
        const shownDraft = wasDraftPublished || isOthers ? undefined : draft
        const shown = await drafts.overlayChapter(identity, projectId, chapterId, stored, published, shownDraft)
        const { unsaved } = shown
        // The page takes what it reads for saved.
        if (draft && published && unsaved && !isTypedHere)
          sendDrafts([restoringMutation(draft, published, !unsaved.hasRemoteDivergence)])
        return ok(shown.chapter)
      }),

    readChapterVersionFromDb: (payload) =>
      withIds(payload, ['projectId', 'versionId'], ({ projectId, versionId }) =>
        ask<'readChapterVersionFromDb'>(
          chapterPath(versionId, `?${queryString({ projectId, kind: 'version' })}`),
          projectId,
        ),
      ),

    commitChapterEdit: (payload) =>
      withIds(payload, ['projectId', 'chapterId'], async ({ projectId, chapterId }) => {
        const { oldContent, newContent } = payload
        const identity = activeIdentity()
        const scope = identity && drafts.scopeOf(identity, projectId, chapterId)
        const previous = await draftOf(scope)
        const draft = await drafts.persistChapterDraft(identity, projectId, chapterId, newContent)?.catch(logDraftFault)

        const body = { projectId, chapterId, oldContent, newContent }
        const answer = await request(chapterPath(chapterId), 'PUT', body, projectId)
        if (!answer.ok) {
          if (scope && draft && answer.status > 0) await withdraw(scope, draft, previous).catch(logDraftFault)
          return failure(answer)
        }
        const { publishedRevision, ...result } = asRecord(dataOf(answer.data))
        if (identity && scope && isRevision(publishedRevision)) {
          const saved = { publishedContent: newContent, publishedRevision }
          const settled = hasText(newContent)
            ? drafts.settleSavedText(identity, projectId, chapterId, saved)
            : acceptBlank(scope, previous)
          await settled.catch(logDraftFault)
        }
        return ok(result as { versionId: string })
      }),

    getCanonicalChapterSyncStatus: (payload) =>
      withIds(payload, ['projectId', 'chapterId'], ({ projectId, chapterId }) =>
        ask<'getCanonicalChapterSyncStatus'>(
          chapterPath(chapterId, `/sync-status?${queryString({ projectId })}`),
          projectId,
        ),
      ),
    listCanonicalChapterSyncStatuses: (payload) =>
      withIds(payload, ['projectId'], ({ projectId }) =>
        ask<'listCanonicalChapterSyncStatuses'>(`${CHAPTERS}/sync-statuses?${queryString({ projectId })}`, projectId),
      ),
    syncCanonicalChapterNow: (payload) =>
      withIds(payload, ['projectId', 'chapterId'], async (ids) => {
        const identity = activeIdentity()
        const { projectId, chapterId } = ids
        const path = chapterPath(chapterId, '/publish')
        const answer = await ask<'syncCanonicalChapterNow'>(path, projectId, { ...payload, ...ids })
        if (identity && answer.success && answer.result.state === 'synced')
          await reconcile(identity, projectId, chapterId).catch(logDraftFault)
        return answer
      }),
    previewCanonicalChapterPublication: (payload) =>
      withIds(payload, ['projectId'], (ids) =>
        ask<'previewCanonicalChapterPublication'>(`${CHAPTERS}/publish-preview`, ids.projectId, { ...payload, ...ids }),
      ),
    publishCanonicalChapters: (payload) =>
      withIds(payload, ['projectId', 'expectedPlanHash'], async (ids) => {
        const identity = activeIdentity()
        const { projectId } = ids
        const answer = await ask<'publishCanonicalChapters'>(`${CHAPTERS}/publish`, projectId, { ...payload, ...ids })
        if (identity && answer.success && answer.result.verified && answer.result.conflictCount === 0) {
          const waiting = await store.listProjectDrafts({ ...identity, projectId }).catch(() => [])
          await Promise.allSettled(waiting.map(({ chapterId }) => reconcile(identity, projectId, chapterId)))
        }
        return answer
      }),
  } satisfies WebMembers
}
