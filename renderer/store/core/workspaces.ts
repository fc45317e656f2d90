import { chapterKey } from '@shared/chapters/chapter-key'
import {
  type ChapterContext,
  syncOutlineItemsToChapters,
  withStarterOfPlan,
  withValuesOfItems,
} from '@shared/chapters/outline-sync'
import { linkNewcomers } from '@shared/chapters/plan-links'
import type { ChapterRecord } from '@shared/chapters/types'
import { inVolumeOrder } from '@shared/outline/items'
import type { InVolume } from '@shared/outline/volumes'
import { formatProjectWordCount } from '@shared/projects/display'
import type { ProjectKind, ProjectRecord } from '@shared/projects/types'
import { nowIso } from '@shared/values'
import { normalizeProjectWorkspaceData } from '@shared/workspace/normalize'
import { withTiedCards } from '@shared/workspace/titled-chapters'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { BodyLedger } from './body-ledger'
import { renumbered, updateById } from './lists'
import { lastOpenChapter } from './open-chapters'
import type { StoreState } from './state'

export type WorkspaceUpdater = (workspace: ProjectWorkspace) => ProjectWorkspace

type Placed = InVolume & { id: string }

/** Typing moves none. */
const hasSamePlaces = (held: readonly Placed[], next: readonly Placed[]) =>
  held === next ||
  (held.length === next.length &&
    held.every(({ id, volumeId }, at) => id === next[at]?.id && volumeId === next[at].volumeId))

export type Workspaces = ReturnType<typeof createWorkspaces>

/** Reads and replaces the projects' workspaces in memory. Nothing here saves. */
export function createWorkspaces(state: StoreState, ledger: BodyLedger) {
  const { projects, projectWorkspaces, selectedProjectId, selectedChapterId } = state
  let emptyWorkspace: ProjectWorkspace | undefined

  function findProject(projectId: string): ProjectRecord | undefined {
    return projects.value.find(({ id }) => id === projectId)
  }

  function findWorkspace(projectId: string): ProjectWorkspace | undefined {
    return Object.hasOwn(projectWorkspaces.value, projectId) ? projectWorkspaces.value[projectId] : undefined
  }

  function findChapter(projectId: string, chapterId: string): ChapterRecord | undefined {
    return findWorkspace(projectId)?.chapters.find(({ id }) => id === chapterId)
  }

  /**
   * Of a project that is gone, nothing is left. One that is there must have its book in memory
   * (`ensureProjectWorkspace`), since nobody may take a book that was not read for an empty one.
   */
  function getProjectWorkspace(projectId: string): ProjectWorkspace {
    const held = findWorkspace(projectId)
    if (held) return held
    if (findProject(projectId)) throw new Error(`这部作品还在读取，请稍后再试`)
    return (emptyWorkspace ??= normalizeProjectWorkspaceData(undefined))
  }

  function getProjectKind(projectId: string): ProjectKind {
    return findProject(projectId)?.projectKind ?? 'novel'
  }

  /** What rules about chapters need to know, since a body that is not loaded looks empty. */
  function getChapterContext(projectId: string): ChapterContext {
    return {
      projectKind: getProjectKind(projectId),
      storedCharacterCount: (chapterId) => ledger.storedCounts.get(chapterKey(projectId, chapterId)) ?? 0,
    }
  }

  /** In a short drama every outline item stands for one episode; a novel is left as it is. */
  function withEpisodesOf(projectId: string, book: ProjectWorkspace, items = book.outlineItems, former = items) {
    const context = getChapterContext(projectId)
    return context.projectKind === 'novel' ? book : syncOutlineItemsToChapters(book, items, context, former)
  }

  /** After a change of the plan. Of a novel only the blank first chapter is tied to it by itself. */
  function withChaptersOfPlan(projectId: string, workspace: ProjectWorkspace, items = workspace.outlineItems) {
    const held = getProjectWorkspace(projectId)
    const context = getChapterContext(projectId)
    if (context.projectKind === 'novel')
      return withStarterOfPlan(withValuesOfItems(workspace, held.outlineItems, context), context)
    return withEpisodesOf(projectId, withLinks(projectId, held, workspace, true), items, held.outlineItems)
  }

  function normalizeWorkspaceForProject(projectId: string, stored?: unknown): ProjectWorkspace {
    return withEpisodesOf(projectId, normalizeProjectWorkspaceData(stored, { projectKind: getProjectKind(projectId) }))
  }

  /**
   * Whatever door a chapter or an item has come through. Both stand volume by volume, as they are listed: the one before
   * it is what the AI goes on from.
   */
  function withLinks(projectId: string, held: ProjectWorkspace, changed: ProjectWorkspace, isTyped = false) {
    const hasMoved = (list: 'chapters' | 'outlineItems') => !hasSamePlaces(held[list], changed[list])
    if (!hasMoved('chapters') && !hasMoved('outlineItems')) return changed
    const next = {
      ...changed,
      chapters: inVolumeOrder(changed.chapters, changed.outlineVolumes),
      outlineItems: renumbered(inVolumeOrder(changed.outlineItems, changed.outlineVolumes)),
    }
    const known = new Set([...held.chapters, ...held.outlineItems].map(({ id }) => id))
    // A chapter whose item was deleted may tell a new one. An item whose chapter was deleted waits for a new chapter.
    const items = new Set(next.outlineItems.map(({ id }) => id))
    for (const { id, outlineItemId } of held.chapters)
      if (known.has(outlineItemId) && !items.has(outlineItemId)) known.delete(id)
    return linkNewcomers(next, getChapterContext(projectId), (id) => !known.has(id), isTyped)
  }

  /** False when the project is not listed, for instance because it was deleted while an answer was on its way. */
  function updateProjectWorkspace(projectId: string, updater: WorkspaceUpdater): boolean {
    if (!findProject(projectId)) return false
    const held = getProjectWorkspace(projectId)
    const next = withTiedCards(held, withLinks(projectId, held, updater(held), true))
    if (next !== held) projectWorkspaces.value = { ...projectWorkspaces.value, [projectId]: next }
    return true
  }

  function replaceChapter(projectId: string, next: ChapterRecord): void {
    updateProjectWorkspace(projectId, (workspace) => ({
      ...workspace,
      chapters: workspace.chapters.map((chapter) => (chapter.id === next.id ? next : chapter)),
    }))
  }

  function syncProjectWordCount(projectId: string): void {
    const chapters = findWorkspace(projectId)?.chapters
    const project = findProject(projectId)
    if (!chapters || !project) return
    const total = chapters.reduce((sum, chapter) => sum + ledger.wordCount(projectId, chapter), 0)
    const wordCount = formatProjectWordCount(total)
    if (wordCount === project.wordCount) return
    projects.value = projects.value.map((entry) => (entry === project ? { ...project, wordCount } : entry))
  }

  function markEdited(projectId: string): void {
    projects.value = updateById(projects.value, projectId, (project) => ({ ...project, lastEdited: nowIso() }))
  }

  /** Keeps the open chapter and document among those that the project has. */
  function syncSelectedChapter(projectId = selectedProjectId.value): void {
    const workspace = findWorkspace(projectId)
    const open = findChapter(projectId, selectedChapterId.value) ?? findChapter(projectId, lastOpenChapter(projectId))
    const chapterId = (open ?? workspace?.chapters[0])?.id ?? ''
    selectedChapterId.value = chapterId

    const shown = state.activeChapterDocumentSelection.value
    const exists =
      shown.type === 'main' ||
      workspace?.chapterParallelDocuments.some(
        (entry) => entry.id === shown.documentId && entry.chapterId === chapterId,
      )
    if (shown.chapterId !== chapterId || !exists)
      state.activeChapterDocumentSelection.value = { type: 'main', chapterId }
  }

  return {
    findProject,
    findWorkspace,
    findChapter,
    getProjectWorkspace,
    getProjectKind,
    getChapterContext,
    withChaptersOfPlan,
    normalizeWorkspaceForProject,
    withLinks,
    updateProjectWorkspace,
    replaceChapter,
    syncProjectWordCount,
    markEdited,
    syncSelectedChapter,
  }
}
