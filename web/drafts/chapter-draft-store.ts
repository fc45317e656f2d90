/*
 * Stores one draft per tenant, project, chapter and user, in a browser database or, where none
 * opens, in memory. A draft carries the hash of its own text and the revision and hash of the
 * published text it was started from; comparing these with the chapter as published tells whether
 * it is clean, ahead or in conflict. Work on the shelf runs in turn within a project, so a read
 * and the write that depends on it are not split by another call on the same store. Other tabs
 * have stores of their own, so an update that would overwrite a draft this page does not follow
 * puts that draft aside first. After close, calls for drafts are rejected.
 */
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { nowIso } from '@shared/values'
import { type ChapterDraftRecord, type DraftScope, draftDigest, draftKey, type PublishedChapter } from './records'
import { forgetReplacedDraft, keepReplacedDraft, replacedDraftsOf } from './replaced-drafts'
import { createMemoryShelf, type DraftShelf, openDatabaseShelf } from './shelves'

/**
 * A type of its own lets callers tell blank text from a failure of storage.
 */
export class EmptyChapterDraftError extends Error {
  override readonly name = 'EmptyChapterDraftError'

  constructor() {
    super('A chapter draft must have text')
  }
}

/**
 * If basePublishedContent is given, its hash is used and basePublishedHash is ignored. With
 * neither, the base is known by its revision alone.
 */
export interface DraftInput extends DraftScope {
  content: string
  basePublishedRevision: number
  basePublishedContent?: string
  basePublishedHash?: string
}

/**
 * The three flags follow from the status: only unpublished-local-edits can be published without
 * conflict, and diverged counts as both local edits and remote divergence. A clean result can
 * still carry a localDraft, namely the one moved forward to the published text.
 */
export interface DraftReconciliation {
  status: 'clean-fast-forward' | 'unpublished-local-edits' | 'diverged'
  hasUnpublishedLocalEdits: boolean
  hasRemoteDivergence: boolean
  canPublishWithoutConflict: boolean
  /** What the chapter should show. */
  effectiveContent: string
  localDraft?: ChapterDraftRecord
  publishedHash: string
}

type ProjectScope = Pick<DraftScope, 'tenantKey' | 'projectId'>

/**
 * Callers may pass whole records or inputs. Their other fields must go before assertScope, which
 * would report a basePublishedRevision of 0 as missing.
 */
const scopeOf = ({ tenantKey, projectId, chapterId, userId }: DraftScope): DraftScope => ({
  tenantKey,
  projectId,
  chapterId,
  userId,
})

const chapterOf = (scope: DraftScope) => JSON.stringify(draftKey(scope))

/**
 * Checks only the keys that are present, so a project scope passes without a chapterId, while a
 * key set to undefined or an empty string throws.
 */
function assertScope(scope: Partial<DraftScope>): void {
  const missing = Object.entries(scope).find(([, value]) => !value)
  if (missing) throw new Error(`Chapter draft scope lacks ${missing[0]}`)
}

/**
 * Leaves the field out when there is no hash, so that spreading it never stores an undefined one.
 */
const hashField = (basePublishedHash: string | undefined) => (basePublishedHash ? { basePublishedHash } : {})

/** Keeps in the browser what the author has typed and the backend does not have yet. */
export class ChapterDraftStore {
  readonly #queue = createKeyedSerialQueue()
  readonly #shelf: Promise<DraftShelf>
  /** By chapter the draft that this page goes on from, by its hash. Any other is that of another tab. */
  readonly #followed = new Map<string, string>()
  #closed = false

  constructor({ databaseName = 'vq_vessa_web_drafts_v1' } = {}) {
    this.#shelf = openDatabaseShelf(databaseName).then((shelf) => shelf ?? createMemoryShelf())
  }

  /**
   * Takes the base from the input even if a draft is stored, and overwrites that draft without
   * putting it aside.
   */
  saveDraft(input: DraftInput): Promise<ChapterDraftRecord> {
    return this.#save(input, false)
  }

  /** Like `saveDraft`, but an edited draft goes on from the text that it was started from. */
  updateDraft(input: DraftInput): Promise<ChapterDraftRecord> {
    return this.#save(input, true)
  }

  /**
   * Only looks: the page does not follow the draft it gets, so a later update with other text may
   * still put that draft aside.
   */
  getDraft(scope: DraftScope): Promise<ChapterDraftRecord | undefined> {
    return this.#inTurn(scopeOf(scope), (shelf) => shelf.get(scope))
  }

  /** Like `getDraft`, for a page that goes on from that text. */
  resumeDraft(scope: DraftScope): Promise<ChapterDraftRecord | undefined> {
    return this.#inTurn(scopeOf(scope), async (shelf) => {
      const draft = await shelf.get(scope)
      if (draft) this.#follow(draft)
      return draft
    })
  }

  /** In no defined order. */
  listProjectDrafts({ tenantKey, projectId, userId }: Omit<DraftScope, 'chapterId'>): Promise<ChapterDraftRecord[]> {
    return this.#inTurn({ tenantKey, projectId, userId }, (shelf) =>
      shelf.ofProject(tenantKey, projectId, (draft) => draft.userId === userId),
    )
  }

  discardDraft(scope: DraftScope): Promise<void> {
    return this.#inTurn(scopeOf(scope), (shelf) => this.#delete(shelf, scope, () => true))
  }

  /**
   * Nothing is compared here; the caller must already have settled on the published text.
   */
  acceptPublishedAndDiscardDraft(scope: DraftScope): Promise<void> {
    return this.discardDraft(scope)
  }

  /** Without `userId` those of every user. */
  discardProjectDrafts({ tenantKey, projectId, userId }: ProjectScope & { userId?: string }): Promise<void> {
    // An absent userId is left out and means every user. An empty one stays in and is refused,
    // instead of clearing the drafts of all.
    return this.#inTurn({ tenantKey, projectId, ...(userId !== undefined && { userId }) }, async (shelf) => {
      for (const draft of replacedDraftsOf({ tenantKey, userId }, projectId))
        forgetReplacedDraft(draft, draft.draftHash)
      await shelf.deleteOfProject(tenantKey, projectId, (draft) => userId === undefined || draft.userId === userId)
    })
  }

  /** What has become of a draft now that the published chapter is known. */
  reconcileWithPublished(
    scope: DraftScope & Partial<PublishedChapter>,
    published: Partial<PublishedChapter> = scope,
    { discardCleanDraft = false } = {},
  ): Promise<DraftReconciliation> {
    // A chapter without a publication counts as empty text at revision 0.
    const { publishedContent = '', publishedRevision = 0 } = published
    return this.#inTurn(scopeOf(scope), async (shelf) => {
      const publishedHash = await draftDigest(publishedContent)
      // Done before the look-up, so a copy put aside is dropped once its text is published, even
      // if no draft is stored now.
      forgetReplacedDraft(scope, publishedHash)
      const draft = await shelf.get(scope)
      const answer = (status: DraftReconciliation['status'], localDraft?: ChapterDraftRecord): DraftReconciliation => ({
        status,
        hasUnpublishedLocalEdits: status !== 'clean-fast-forward',
        hasRemoteDivergence: status === 'diverged',
        canPublishWithoutConflict: status === 'unpublished-local-edits',
        effectiveContent: localDraft ? localDraft.content : publishedContent,
        ...(localDraft && { localDraft }),
        publishedHash,
      })
      if (!draft) return answer('clean-fast-forward')

      const { draftHash, basePublishedHash, basePublishedRevision } = draft
      // The published side is older than the draft's base, so it cannot settle anything. Even
      // equal text at revision 1 against a base of 2 is diverged.
      if (publishedRevision < basePublishedRevision) return answer('diverged', draft)
      // The author changed nothing and a newer text came out: a draft 旧 on 旧 at revision 2 gives
      // way to 别 at revision 3. At an equal revision a different text is a conflict instead.
      const isUntouched = draftHash === basePublishedHash && publishedRevision > basePublishedRevision
      if (draftHash === publishedHash || isUntouched) {
        if (discardCleanDraft || !publishedContent.trim()) {
          // Another tab may have written on since.
          await this.#delete(
            shelf,
            scope,
            (current) => current.draftHash === draftHash && current.updatedAt === draft.updatedAt,
          )
          return answer('clean-fast-forward')
        }
        // Its own hash is also its base hash, so it counts as untouched when the next revision
        // arrives.
        const forwarded: ChapterDraftRecord = {
          ...scopeOf(scope),
          content: publishedContent,
          draftHash: publishedHash,
          basePublishedRevision: publishedRevision,
          basePublishedHash: publishedHash,
          updatedAt: nowIso(),
        }
        await shelf.put(forwarded)
        return answer('clean-fast-forward', forwarded)
      }
      // Typed 新 on 旧 at revision 2: with 旧 published at 2 it can be published, with 别 at 2 or 3 it
      // has diverged. Without a base hash the equal revision is enough.
      const isOfPublished =
        publishedRevision === basePublishedRevision && (!basePublishedHash || basePublishedHash === publishedHash)
      return answer(isOfPublished ? 'unpublished-local-edits' : 'diverged', draft)
    })
  }

  /** For a draft that was written on from a text which has been published since. */
  rebaseDraftToPublishedRevision(
    scope: DraftScope,
    { publishedContent, publishedRevision }: Partial<PublishedChapter> & Pick<PublishedChapter, 'publishedRevision'>,
  ): Promise<ChapterDraftRecord | undefined> {
    return this.#inTurn(scopeOf(scope), async (shelf) => {
      const draft = await shelf.get(scope)
      if (!draft) return undefined
      const { basePublishedHash, ...rest } = draft
      // The old hash belongs to the old revision. If the revision moves and no text is given, the
      // draft goes without a hash rather than with a wrong one.
      const kept = publishedRevision === draft.basePublishedRevision ? basePublishedHash : undefined
      const rebased: ChapterDraftRecord = {
        ...rest,
        basePublishedRevision: publishedRevision,
        ...hashField(publishedContent === undefined ? kept : await draftDigest(publishedContent)),
        updatedAt: nowIso(),
      }
      await shelf.put(rebased)
      return rebased
    })
  }

  async close(): Promise<void> {
    if (this.#closed) return
    // Set before waiting for the shelf, so that calls still in the queue are refused.
    this.#closed = true
    const shelf = await this.#shelf
    shelf.close()
  }

  async #save(input: DraftInput, keepsBase: boolean): Promise<ChapterDraftRecord> {
    const { content, basePublishedContent, ...given } = { ...input }
    return this.#inTurn(scopeOf(given), async (shelf) => {
      // Refused before anything is written, so blank text leaves the stored draft as it was.
      if (!content.trim()) throw new EmptyChapterDraftError()
      const previous = keepsBase ? await shelf.get(given) : undefined
      // Equal text keeps its base and time and is not written again, but this page now follows it,
      // whichever tab wrote it.
      if (previous?.content === content) {
        this.#follow(previous)
        return previous
      }
      const givenHash =
        basePublishedContent === undefined ? given.basePublishedHash : await draftDigest(basePublishedContent)
      // Revision and hash come from the same source, since they describe one text. A draft begun
      // on 旧 at 2 keeps both, even if the input now names 别 at 5.
      const draft: ChapterDraftRecord = {
        ...scopeOf(given),
        content,
        draftHash: await draftDigest(content),
        basePublishedRevision: previous ? previous.basePublishedRevision : given.basePublishedRevision,
        ...hashField(previous ? previous.basePublishedHash : givenHash),
        updatedAt: nowIso(),
      }
      const followed = this.#followed.get(chapterOf(given))
      // Put aside before the write below replaces it. If one tab stored 甲甲 and another, following
      // nothing yet, saves 乙, then 甲甲 is kept.
      if (previous && previous.draftHash !== followed) keepReplacedDraft(previous)
      await shelf.put(draft)
      this.#follow(draft)
      // The one stands here again, and the other has gone into it.
      for (const hash of [draft.draftHash, followed]) if (hash) forgetReplacedDraft(given, hash)
      return draft
    })
  }

  #follow(draft: ChapterDraftRecord): void {
    this.#followed.set(chapterOf(draft), draft.draftHash)
  }

  /**
   * The condition goes to the shelf with the deletion, so it judges the record found then and not
   * one read earlier.
   */
  #delete(shelf: DraftShelf, scope: DraftScope, matches: (draft: ChapterDraftRecord) => boolean): Promise<void> {
    return shelf.deleteOfProject(
      scope.tenantKey,
      scope.projectId,
      (draft) => draft.chapterId === scope.chapterId && draft.userId === scope.userId && matches(draft),
    )
  }

  /** One after the other within a project. */
  async #inTurn<T>(scope: ProjectScope & Partial<DraftScope>, work: (shelf: DraftShelf) => T | Promise<T>): Promise<T> {
    assertScope(scope)
    // The key is the project and not the chapter, because listing and discarding cover the whole
    // project.
    return this.#queue.run(JSON.stringify([scope.tenantKey, scope.projectId]), async () => {
      this.#assertOpen()
      const shelf = await this.#shelf
      // Asked again, as the store may have been closed while the shelf was opening.
      this.#assertOpen()
      return work(shelf)
    })
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error('Chapter draft store is closed.')
  }
}
