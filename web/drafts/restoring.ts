import { chapterKey } from '@shared/chapters/chapter-key'
import { createChapterVersion, normalizeChapterDraft } from '@shared/chapters/normalize'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { type ChapterMutation, WORKSPACE_MUTATION_SCHEMA_VERSION } from '@shared/mutations/types'
import type { ProjectKind } from '@shared/projects/types'
import { textFingerprint } from '@shared/text/fingerprint'
import { nowIso } from '@shared/values'
import { readChapterWordCounts, readColdChapterKeys } from '@shared/workspace/envelope'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import type { WebContext } from '../core/context'
import type { DraftIdentity } from '../core/identity'
import type { Fence } from '../core/session-scope'
import type { ReadChapter } from './chapter-reads'
import { hasText, type LocalDrafts } from './local-drafts'
import type { ChapterDraftRecord, PublishedChapter } from './records'
import { forgetReplacedDraft, replacedDraftsOf } from './replaced-drafts'

/** A draft that is shown as its chapter's text. */
interface ShownDraft {
  draft: ChapterDraftRecord
  published: PublishedChapter
  /** The published text is not the one that the draft was written on from. */
  hasDiverged: boolean
  /** The backend does not have the chapter: it was made while nothing could be saved, or deleted elsewhere. */
  lacksChapter?: boolean
}

/** Stores the chapters or versions of these projects, and answers whether they are stored. */
type KeepRecords = (workspaces: Record<string, Partial<ProjectWorkspace>>) => Promise<boolean>

/** Has the same id wherever a text of a chapter is kept, so that tabs that load at the same time make one version. */
const versionOf = (projectId: string, chapter: ChapterRecord, content: string): ChapterVersionRecord => ({
  ...createChapterVersion({ ...chapter, content }),
  id: ['chapter-version', projectId, chapter.id, textFingerprint(content)].join('-'),
})

/** Of a chapter whose own title never reached the backend. */
const FOUND_TITLE = '找回的正文'

/** Anything that is no fingerprint. */
const UNKNOWN_TEXT = 'unknown'

/**
 * Brings the draft to the backend. The text that it takes the place of becomes a version there, unless that is the
 * published one and `isKept`: it is one already, or the draft was written on from it.
 */
export function restoringMutation(
  draft: ChapterDraftRecord,
  published: PublishedChapter,
  isKept: boolean,
): ChapterMutation {
  return {
    schemaVersion: WORKSPACE_MUTATION_SCHEMA_VERSION,
    mutationId: crypto.randomUUID(),
    projectId: draft.projectId,
    entityType: 'chapter',
    entityId: draft.chapterId,
    op: 'upsert',
    payload: { content: draft.content },
    baseRevision: published.publishedRevision,
    createdAt: nowIso(),
    replaces: isKept ? textFingerprint(published.publishedContent) : UNKNOWN_TEXT,
  }
}

/** Lays what only this browser has over a workspace that was just loaded. */
export function createDraftRestoring(context: WebContext, drafts: LocalDrafts, readChapter: ReadChapter) {
  const { isFenceValid } = context

  async function showDraft(
    identity: DraftIdentity,
    chapter: ChapterRecord | undefined,
    draft: ChapterDraftRecord,
    fence: Fence,
  ): Promise<ShownDraft | undefined> {
    const { projectId, chapterId } = draft
    const read = await readChapter(projectId, chapterId, draft, fence)
    const { published, lastRevision, wasDraftPublished } = read
    if (!isFenceValid(fence)) return undefined
    const isUnchanged = !chapter && draft.draftHash === draft.basePublishedHash
    if (wasDraftPublished || isUnchanged) return void (await drafts.store.acceptPublishedAndDiscardDraft(draft))
    if (!chapter && lastRevision !== undefined) {
      const nothing = { publishedContent: '', publishedRevision: lastRevision }
      return { draft, published: nothing, hasDiverged: false, lacksChapter: true }
    }
    // A chapter that cannot be read now is read again when it is opened, and gets its draft then.
    if (!chapter || !published) return undefined
    const shown = await drafts.overlayChapter(identity, projectId, chapterId, chapter, published, draft)
    return shown.unsaved && { draft, published, hasDiverged: shown.unsaved.hasRemoteDivergence }
  }

  async function showDraftsOf(identity: DraftIdentity, projectId: string, chapters: ChapterRecord[], fence: Fence) {
    const found = await drafts.store.listProjectDrafts({ ...identity, projectId }).catch((error) => {
      console.error('[web] chapter drafts cannot be read:', error)
      return []
    })
    const byId = new Map(found.length ? chapters.map((chapter) => [chapter.id, chapter]) : [])
    const shown = found.map(async (draft) => {
      return showDraft(identity, byId.get(draft.chapterId), draft, fence)
    })
    return (await Promise.all(shown)).filter((entry) => entry !== undefined)
  }

  /** The workspace with a chapter for every draft that has none. Its text follows as that of any other draft. */
  function withLostChapters(
    workspace: ProjectWorkspace,
    kind: ProjectKind | undefined,
    shown: ShownDraft[],
  ): ProjectWorkspace {
    const { chapters } = workspace
    const lost = shown.flatMap(({ draft: { chapterId: id }, lacksChapter }) =>
      lacksChapter
        ? [normalizeChapterDraft({ id, volumeId: chapters.at(-1)?.volumeId, title: FOUND_TITLE }, kind)]
        : [],
    )
    return lost.length > 0 ? { ...workspace, chapters: [...chapters, ...lost] } : workspace
  }

  /** What other tabs typed into the chapters, as far as the backend never had it. */
  async function replacedTextsOf(identity: DraftIdentity, projectId: string, chapters: ChapterRecord[], fence: Fence) {
    const found = replacedDraftsOf(identity, projectId).filter(({ chapterId }) =>
      chapters.some(({ id }) => id === chapterId),
    )
    const reads = found.map(async (draft) => {
      const { published, wasDraftPublished } = await readChapter(projectId, draft.chapterId, draft, fence)
      if (wasDraftPublished) forgetReplacedDraft(draft, draft.draftHash)
      return published && !wasDraftPublished ? draft : undefined
    })
    return (await Promise.all(reads)).filter((draft) => draft !== undefined)
  }

  /** The workspace with a version of every text that a draft takes or took the place of. */
  function withKeptTexts(
    projectId: string,
    workspace: ProjectWorkspace,
    shown: ShownDraft[],
    replaced: ChapterDraftRecord[],
  ): ProjectWorkspace {
    const texts = [
      ...shown.flatMap(({ draft: { chapterId }, published, hasDiverged }) =>
        hasDiverged ? [{ chapterId, content: published.publishedContent }] : [],
      ),
      ...replaced,
    ]
    const kept = texts.flatMap(({ chapterId, content }) => {
      const chapter = workspace.chapters.find(({ id }) => id === chapterId)
      if (!chapter || !hasText(content)) return []
      const version = versionOf(projectId, chapter, content)
      return workspace.chapterVersions.some(({ id }) => id === version.id) ? [] : [version]
    })
    return kept.length > 0 ? { ...workspace, chapterVersions: [...kept, ...workspace.chapterVersions] } : workspace
  }

  /**
   * Answers the payload as it is to be shown, and by project the changes that bring the drafts to the backend. Texts that
   * they replace are stored as versions before.
   */
  return async function restoreDrafts(
    identity: DraftIdentity,
    payload: WorkspacePayload,
    fence: Fence,
    keepRecords: KeepRecords,
  ): Promise<{ payload: WorkspacePayload; batches: ChapterMutation[][] }> {
    const entries = Object.entries(payload.workspaces).filter(([, { chapters }]) => Array.isArray(chapters))
    const found = await Promise.all(
      entries.map(async ([projectId, workspace]) => ({
        projectId,
        workspace,
        shown: await showDraftsOf(identity, projectId, workspace.chapters, fence),
        replaced: await replacedTextsOf(identity, projectId, workspace.chapters, fence),
      })),
    )
    const restored = found.filter(({ shown, replaced }) => shown.length + replaced.length > 0)
    if (restored.length === 0 || !isFenceValid(fence)) return { payload, batches: [] }

    const kinds = new Map(payload.projects.map(({ id, projectKind }) => [id, projectKind]))
    const withRecords = restored.map((entry) => {
      const { projectId, workspace, shown, replaced } = entry
      const whole = withLostChapters(workspace, kinds.get(projectId), shown)
      return { ...entry, kept: withKeptTexts(projectId, whole, shown, replaced) }
    })
    const changed = withRecords.filter(({ workspace, kept }) => kept !== workspace)
    const records = changed.map(({ projectId, kept: { chapters, chapterVersions } }) => [
      projectId,
      { chapters, chapterVersions },
    ])
    const areKept = records.length === 0 || (await keepRecords(Object.fromEntries(records)))
    if (areKept)
      for (const draft of restored.flatMap(({ replaced }) => replaced)) forgetReplacedDraft(draft, draft.draftHash)

    const workspaces = { ...payload.workspaces }
    const cold = readColdChapterKeys(payload)
    const wordCounts = readChapterWordCounts(payload)
    for (const { projectId, kept, shown } of withRecords) {
      const texts = new Map(shown.map(({ draft }) => [draft.chapterId, draft.content]))
      const chapters = kept.chapters.map((chapter) => ({
        ...chapter,
        content: texts.get(chapter.id) ?? chapter.content,
      }))
      workspaces[projectId] = { ...kept, chapters }
      for (const chapterId of texts.keys()) {
        cold.delete(chapterKey(projectId, chapterId))
        delete wordCounts[chapterKey(projectId, chapterId)]
      }
    }
    return {
      payload: { ...payload, workspaces, __coldChapterIds: [...cold], __chapterWordCounts: wordCounts },
      batches: restored
        .filter(({ shown }) => shown.length > 0)
        .map(({ shown }) =>
          shown.map(({ draft, published, hasDiverged }) =>
            restoringMutation(draft, published, areKept || !hasDiverged),
          ),
        ),
    }
  }
}
