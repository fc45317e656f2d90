import { bookOf } from '@shared/chapters/book'
import { chapterKey } from '@shared/chapters/chapter-key'
import { createChapterBatchDeletionPlan } from '@shared/chapters/deletion'
import { normalizeChapterDraft } from '@shared/chapters/normalize'
import { findNextItem, insertByOutline } from '@shared/chapters/outline-place'
import { plannedRange } from '@shared/chapters/outline-summary'
import {
  type ChapterSource,
  createChapterDraftFromOutlineItem,
  findBlankStarter,
  nextChapterOf,
} from '@shared/chapters/outline-sync'
import type { ChapterRecord } from '@shared/chapters/types'
import { asidesOf } from '@shared/episodes/asides'
import {
  insertIntoVolumeSection,
  inVolumeOrder,
  moveItemWithinVolume,
  type VolumePlacement,
} from '@shared/outline/items'
import { createUnitTitles, nextUnitNumber, unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import { nextWordTarget } from '@shared/outline/word-targets'
import { resolveShortDramaChapterFallbackTitle } from '@shared/text/episode-titles'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { withNumber } from '@shared/text/unit-titles'
import type { StoreCore } from '../core'
import { moveOnto, removeById, resolveVolumeId } from '../core/lists'
import type { Navigation } from '../navigation'
import type { ChapterEditing } from './editing'
import { keepFormerStoryboards } from './former-storyboards'

export type ChapterList = ReturnType<typeof createChapterList>

/** Making, ordering and deleting the chapters of the open project. */
export function createChapterList(core: StoreCore, navigation: Navigation, editing: ChapterEditing) {
  const { state, ledger, workspaces, bodies, persistence } = core
  const { selectedProjectId, selectedChapterId } = state
  const workspace = () => workspaces.getProjectWorkspace(selectedProjectId.value)
  const projectKind = () => workspaces.getProjectKind(selectedProjectId.value)

  function setChapters(chapters: ChapterRecord[]): boolean {
    return core.changeProject(selectedProjectId.value, (held) => ({ ...held, chapters }))
  }

  function addAndOpen(fields: Partial<ChapterRecord>, place: typeof insertByOutline = insertIntoVolumeSection) {
    core.editorFlushes.call()
    const chapter = normalizeChapterDraft(fields, projectKind())
    const { chapters, outlineItems, outlineVolumes } = workspace()
    const placed = place(removeById(chapters, chapter.id), chapter, outlineItems)
    if (!setChapters(inVolumeOrder(placed, outlineVolumes))) return ''
    // Selected first, so that leaving the old chapter does not force the save that was just scheduled.
    selectedChapterId.value = chapter.id
    navigation.focusChapter(chapter.id)
    return chapter.id
  }

  /** A notice by any other name was offered a plot as well. Its text shows what it is, and the next chapter gets that. */
  function chaptersOfStory(): ChapterRecord[] {
    core.editorFlushes.call()
    editing.tellSource(selectedChapterId.value)
    const { isNotice } = asidesOf(workspace())
    const isFound = (each: ChapterRecord) =>
      !isNotice(each) && isNotice(each, getPlainTextFromEditorContent(each.content))
    for (const { id } of workspace().chapters.filter(isFound)) editing.updateChapter(id, { outlineItemId: '' })
    return workspace().chapters.filter((each) => !isFound(each))
  }

  /** The chapter with which the volume goes on, as planned if it is. */
  function nextChapter(requestedVolumeId?: string): ChapterRecord {
    const chapters = chaptersOfStory()
    const { outlineItems, outlineVolumes } = workspace()
    const kind = projectKind()
    const selected = workspaces.findChapter(selectedProjectId.value, selectedChapterId.value)
    const volumeId = resolveVolumeId(outlineVolumes, requestedVolumeId ?? selected?.volumeId)
    const planned = findNextItem(volumeId, { chapters, outlineItems })
    // In a drama, an item and its episode have one number and one place.
    if (planned && kind === 'short-drama') return createChapterDraftFromOutlineItem(planned, kind)
    const next = nextUnitNumber(outlineVolumes, volumeId, chapters, kind)
    if (planned) {
      const source = nextChapterOf(planned, chapters)
      // Only the plan knows whether a new volume counts on.
      const isOpening = unitNumbers(chapters.filter((chapter) => chapter.volumeId === volumeId)).length === 0
      const title = withNumber(source.title, isOpening ? Math.max(unitNumberOf(source.title) ?? 0, next) : next)
      return createChapterDraftFromOutlineItem({ ...source, title }, kind)
    }
    const title =
      kind === 'novel'
        ? createUnitTitles(outlineVolumes, volumeId, chapters)('新章节')
        : resolveShortDramaChapterFallbackTitle(next, '新分集')
    // A first chapter may have had a length of its own.
    const wordTarget = nextWordTarget(chapters.length > 1 ? chapters : outlineItems, kind)
    return normalizeChapterDraft({ volumeId, title, wordTarget }, kind)
  }

  function addNextChapter(next: ChapterRecord): string {
    const item = bookOf(workspace()).itemOf(next)
    if (item && projectKind() === 'short-drama') return createChapterFromOutlineItem(item)
    return addAndOpen(next, item && insertByOutline)
  }

  function openChapter(chapterId: string): string {
    selectedChapterId.value = chapterId
    navigation.focusChapter(chapterId)
    navigation.showView('chapter-studio')
    return chapterId
  }

  function createChapterFromOutlineItem(item: ChapterSource): string {
    core.editorFlushes.call()
    const { chapters, outlineVolumes } = workspace()
    const volumeId = resolveVolumeId(outlineVolumes, item.volumeId)
    const context = workspaces.getChapterContext(selectedProjectId.value)
    const told = bookOf(workspace()).chapterOf(item.id)
    if (told && !plannedRange(item)) return openChapter(told.id)
    const present = bookOf(workspace()).presentItem(item.id) ?? item
    const source = nextChapterOf({ ...present, volumeId }, chapters)
    const draft = createChapterDraftFromOutlineItem(source, projectKind())
    const { id, assetAssociationOverrides } = findBlankStarter(chapters, context) ?? draft
    const chapterId = addAndOpen({ ...draft, id, assetAssociationOverrides }, insertByOutline)
    if (chapterId) navigation.showView('chapter-studio')
    return chapterId
  }

  function moveChapter(chapterId: string, targetChapterId: string): void {
    const moved = moveOnto(workspace().chapters, chapterId, targetChapterId)
    if (moved) setChapters(moved)
  }

  /** Answers whether the order changed. */
  function repositionChapter(chapterId: string, placement: VolumePlacement): boolean {
    const { chapters } = workspace()
    const moved = moveItemWithinVolume(chapters, chapterId, placement)
    return moved !== chapters && setChapters(moved)
  }

  /** Answers how many there were: none when the request would leave the project without a chapter. */
  function dropChapters(requestedIds: readonly string[]): number {
    core.editorFlushes.call()
    const projectId = selectedProjectId.value
    const plan = createChapterBatchDeletionPlan(workspace(), requestedIds, selectedChapterId.value, projectKind())
    if (!plan) return 0
    const { chapterIds, chapterParallelDocumentIds, fallbackChapterId, ...collections } = plan
    const deleted = { chapter: chapterIds, chapter_parallel_document: chapterParallelDocumentIds }
    for (const [entityType, ids] of Object.entries(deleted)) {
      for (const id of ids) persistence.queueExplicitCloudDelete(projectId, entityType, id)
    }
    for (const id of chapterIds) ledger.forget(chapterKey(projectId, id))
    keepFormerStoryboards(projectId, workspace(), collections)

    if (fallbackChapterId !== selectedChapterId.value) state.currentChapterSelection.value = null
    selectedChapterId.value = fallbackChapterId
    state.activeChapterDocumentSelection.value = { type: 'main', chapterId: fallbackChapterId }
    state.pendingChapterInsertion.value = null
    core.changeProject(projectId, (held) => ({ ...held, ...collections }))
    void bodies.ensureLoaded(projectId, fallbackChapterId)
    return chapterIds.length
  }

  return {
    nextChapter,
    addNextChapter,
    createChapterFromOutlineItem,
    moveChapter,
    repositionChapter,
    dropChapters,
  }
}
