import { deferred } from '@shared/async/waits'
import { chapterKey } from '@shared/chapters/chapter-key'
import { chapterFieldsOf } from '@shared/mutations/apply'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { asRecord } from '@shared/values'
import type { WebContext } from '../core/context'
import type { DraftIdentity } from '../core/identity'
import { ChapterDraftStore, type DraftReconciliation } from './chapter-draft-store'
import { createPartingDrafts } from './parting-drafts'
import { type ChapterDraftRecord, type DraftScope, isRevision, type PublishedChapter } from './records'

type DraftWrite = Promise<ChapterDraftRecord>

/** Nothing for a record that does not say which revision it is. */
export function publishedChapter(record: unknown): PublishedChapter | undefined {
  const { publishedRevision, publishedContent, content } = asRecord(record)
  const text = publishedContent ?? content
  return isRevision(publishedRevision) && typeof text === 'string'
    ? { publishedRevision, publishedContent: text }
    : undefined
}

export const hasText = (content: unknown): content is string =>
  typeof content === 'string' && getChapterCharacterCount(content) > 0

/** Held by each tab that types in the chapter, for as long as it lives. All tabs of a browser share their locks. */
const typingLock = (key: string) => `vq-typing:${key}`

export type LocalDrafts = ReturnType<typeof createLocalDrafts>

/** Sets what the author has typed in this browser against what the backend holds. */
export function createLocalDrafts(context: WebContext) {
  const { identity: activeIdentity, isChanging, onSessionReset } = context
  const store = new ChapterDraftStore()
  const updateDraft = createPartingDrafts(store)
  /** The last text of each chapter that the backend is known to hold. */
  const published = new Map<string, PublishedChapter>()
  /**
   * The last change of each chapter whose text was put aside. Known by its id, since the copy that is sent says more than
   * the one that was queued.
   */
  const staged = new Map<string, { mutationId: string; write: DraftWrite }>()
  /** The chapters that this page has typed in, until its session ends. */
  const typed = new Set<string>()
  let session = deferred()

  onSessionReset(() => {
    published.clear()
    staged.clear()
    typed.clear()
    session.resolve()
    session = deferred()
  })

  const scopeOf = (identity: DraftIdentity, projectId: string, chapterId: string): DraftScope => ({
    ...identity,
    projectId,
    chapterId,
  })

  const isActive = (identity: DraftIdentity) => {
    const active = activeIdentity()
    return !isChanging() && active?.userId === identity.userId && active.tenantKey === identity.tenantKey
  }

  function notePublished(projectId: string, chapterId: string, chapter: PublishedChapter): void {
    const key = chapterKey(projectId, chapterId)
    const known = published.get(key)
    if (!known || known.publishedRevision <= chapter.publishedRevision) published.set(key, chapter)
  }

  function persistChapterDraft(
    identity: DraftIdentity | undefined,
    projectId: string,
    chapterId: string,
    content: unknown,
    baseRevision?: unknown,
  ): DraftWrite | undefined {
    // An emptied editor leaves markup behind. Storage refuses it, so it must not hide the stored text either.
    if (!identity || !projectId || !chapterId || !hasText(content)) return undefined
    const known = published.get(chapterKey(projectId, chapterId))
    return updateDraft({
      ...scopeOf(identity, projectId, chapterId),
      content,
      basePublishedRevision: known?.publishedRevision ?? (isRevision(baseRevision) ? baseRevision : 0),
      basePublishedContent: known?.publishedContent,
    })
  }

  function stageChapterMutation(
    identity: DraftIdentity | undefined,
    mutation: WorkspaceMutation,
  ): DraftWrite | undefined {
    const { mutationId, baseRevision } = mutation
    const projectId = mutation.projectId.trim()
    const chapterId = mutation.entityId.trim()
    const key = chapterKey(projectId, chapterId)
    const last = staged.get(key)
    if (last?.mutationId === mutationId) return last.write
    const write = persistChapterDraft(identity, projectId, chapterId, chapterFieldsOf(mutation).content, baseRevision)
    if (!write) return undefined
    const entry = { mutationId, write }
    if (!typed.has(key) && 'locks' in navigator) {
      typed.add(key)
      const { promise } = session
      void navigator.locks.request(typingLock(key), { mode: 'shared' }, () => promise)
    }
    staged.set(key, entry)
    write.catch(() => {
      if (staged.get(key) === entry) staged.delete(key)
    })
    return write
  }

  const reconcile = (scope: DraftScope, chapter: PublishedChapter) =>
    store.reconcileWithPublished(scope, chapter, { discardCleanDraft: true })

  /** The chapter as it is to be shown; `unsaved` tells of a draft that stands in place of the published text. */
  async function overlayChapter<Chapter extends object>(
    identity: DraftIdentity,
    projectId: string,
    chapterId: string,
    chapter: Chapter,
    current: PublishedChapter | undefined,
    draft: ChapterDraftRecord | undefined,
  ): Promise<{ chapter: Chapter; unsaved?: DraftReconciliation }> {
    if (current && isActive(identity)) notePublished(projectId, chapterId, current)
    if (!draft) return { chapter }
    if (!current) return { chapter: { ...chapter, content: draft.content } }
    const unsaved = await reconcile(draft, current)
    if (!unsaved.hasUnpublishedLocalEdits) return { chapter }
    return { chapter: { ...chapter, content: unsaved.effectiveContent }, unsaved }
  }

  /** After a publication: a draft that the published text has caught up with goes. */
  async function reconcilePublishedDraft(
    identity: DraftIdentity,
    projectId: string,
    chapterId: string,
    record: unknown,
  ): Promise<DraftReconciliation | undefined> {
    const chapter = publishedChapter(record)
    if (!chapter || !isActive(identity)) return undefined
    notePublished(projectId, chapterId, chapter)
    return reconcile(scopeOf(identity, projectId, chapterId), chapter)
  }

  /** Whether this page has typed it, and so will save it. */
  async function isTypedHere({ projectId, chapterId, draftHash }: ChapterDraftRecord): Promise<boolean> {
    return (await staged.get(chapterKey(projectId, chapterId))?.write)?.draftHash === draftHash
  }

  /** Whether another tab is open that has typed in the chapter, and so will save it. */
  async function isTypedElsewhere({ projectId, chapterId }: ChapterDraftRecord): Promise<boolean> {
    const key = chapterKey(projectId, chapterId)
    const { held = [] } = 'locks' in navigator ? await navigator.locks.query() : {}
    return held.filter(({ name }) => name === typingLock(key)).length > (typed.has(key) ? 1 : 0)
  }

  /** The backend has taken a text. What this page has typed since goes on from there. */
  async function settleSavedText(
    identity: DraftIdentity,
    projectId: string,
    chapterId: string,
    saved: PublishedChapter,
  ): Promise<void> {
    const result = await reconcilePublishedDraft(identity, projectId, chapterId, saved)
    // Another tab's draft was not written on from this text.
    if (!result?.hasRemoteDivergence || !result.localDraft || !(await isTypedHere(result.localDraft))) return
    await store.rebaseDraftToPublishedRevision(result.localDraft, saved)
  }

  return {
    store,
    scopeOf,
    persistChapterDraft,
    stageChapterMutation,
    overlayChapter,
    reconcilePublishedDraft,
    isTypedHere,
    isTypedElsewhere,
    settleSavedText,
  }
}
