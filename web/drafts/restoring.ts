import { chapterKey } from '@shared/chapters/chapter-key'
import { createChapterVersion } from '@shared/chapters/normalize'
import type { ChapterRecord } from '@shared/chapters/types'
import { type ChapterMutation, WORKSPACE_MUTATION_SCHEMA_VERSION } from '@shared/mutations/types'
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

/** A draft that is shown as its chapter's text. */
interface ShownDraft {
  draft: ChapterDraftRecord
  published: PublishedChapter
  /** The published text is not the one that the draft was written on from. */
  hasDiverged: boolean
}

/** Stores the versions of these projects, and answers whether they are stored. */
type KeepVersions = (workspaces: Record<string, Pick<ProjectWorkspace, 'chapterVersions'>>) => Promise<boolean>

/** Says once for each published text which one a version keeps. */
const keptTitle = (title: string, { publishedRevision }: PublishedChapter) =>
  `${title}（另一处的正文 · 修订 ${publishedRevision}）`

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
    chapter: ChapterRecord,
    draft: ChapterDraftRecord,
    fence: Fence,
  ): Promise<ShownDraft | undefined> {
    const { projectId, chapterId } = draft
    const { published, wasDraftPublished } = await readChapter(projectId, chapterId, draft, fence)
    // A chapter that cannot be read now is read again when it is opened, and gets its draft then.
    if (!published || !isFenceValid(fence)) return undefined
    if (wasDraftPublished) return void (await drafts.store.acceptPublishedAndDiscardDraft(draft))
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
      const chapter = byId.get(draft.chapterId)
      return chapter && showDraft(identity, chapter, draft, fence)
    })
    return (await Promise.all(shown)).filter((entry) => entry !== undefined)
  }

  /** The workspace with a version of every text that a diverged draft takes the place of. */
  function withKeptTexts(workspace: ProjectWorkspace, shown: ShownDraft[]): ProjectWorkspace {
    const kept = shown.flatMap(({ draft, published, hasDiverged }) => {
      const chapter = workspace.chapters.find(({ id }) => id === draft.chapterId)
      if (!chapter || !hasDiverged || !hasText(published.publishedContent)) return []
      const title = keptTitle(chapter.title, published)
      if (workspace.chapterVersions.some((version) => version.chapterId === chapter.id && version.title === title))
        return []
      return [{ ...createChapterVersion({ ...chapter, content: published.publishedContent }), title }]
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
    keepVersions: KeepVersions,
  ): Promise<{ payload: WorkspacePayload; batches: ChapterMutation[][] }> {
    const entries = Object.entries(payload.workspaces).filter(([, { chapters }]) => Array.isArray(chapters))
    const found = await Promise.all(
      entries.map(async ([projectId, workspace]) => ({
        projectId,
        workspace,
        shown: await showDraftsOf(identity, projectId, workspace.chapters, fence),
      })),
    )
    const restored = found.filter(({ shown }) => shown.length > 0)
    if (restored.length === 0 || !isFenceValid(fence)) return { payload, batches: [] }

    const withVersions = restored.map((entry) => ({ ...entry, kept: withKeptTexts(entry.workspace, entry.shown) }))
    const changed = withVersions.filter(({ workspace, kept }) => kept !== workspace)
    const versions = changed.map(({ projectId, kept }) => [projectId, { chapterVersions: kept.chapterVersions }])
    const areKept = versions.length === 0 || (await keepVersions(Object.fromEntries(versions)))

    const workspaces = { ...payload.workspaces }
    const cold = readColdChapterKeys(payload)
    const wordCounts = readChapterWordCounts(payload)
    for (const { projectId, kept, shown } of withVersions) {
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
      batches: restored.map(({ shown }) =>
        shown.map(({ draft, published, hasDiverged }) => restoringMutation(draft, published, areKept || !hasDiverged)),
      ),
    }
  }
}
