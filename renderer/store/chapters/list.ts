import { chapterKey } from '@shared/chapters/chapter-key'
import { createChapterBatchDeletionPlan } from '@shared/chapters/deletion'
import { normalizeChapterDraft } from '@shared/chapters/normalize'
import { findNextItem, insertByOutline } from '@shared/chapters/outline-place'
import { chapterTelling, plannedRange } from '@shared/chapters/outline-summary'
import {
  type ChapterSource,
  createChapterDraftFromOutlineItem,
  findBlankStarter,
  nextChapterOf,
} from '@shared/chapters/outline-sync'
import { numberedOn } from '@shared/chapters/plan-links'
import { isBlankChapter } from '@shared/chapters/reimport'
import type { ChapterRecord } from '@shared/chapters/types'
import { inVolumeOrder, moveItemWithinVolume, type VolumePlacement } from '@shared/outline/items'
import { createUnitTitles, nextUnitNumber, unitNumberOf } from '@shared/outline/next-number'
import { nextWordTarget } from '@shared/outline/word-targets'
import { resolveShortDramaChapterFallbackTitle } from '@shared/text/episode-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { moveOnto, removeById, resolveVolumeId } from '../core/lists'
import type { Navigation } from '../navigation'

export type ChapterList = ReturnType<typeof createChapterList>

/** Making, ordering and deleting the chapters of the open project. */
export function createChapterList(core: StoreCore, navigation: Navigation) {
  const { state, ledger, workspaces, bodies, persistence } = core
  const { selectedProjectId, selectedChapterId } = state
  const workspace = () => workspaces.getProjectWorkspace(selectedProjectId.value)
  const projectKind = () => workspaces.getProjectKind(selectedProjectId.value)

  function setChapters(chapters: ChapterRecord[]): boolean {
    return core.changeProject(selectedProjectId.value, (held) => ({ ...held, chapters }))
  }

  function addAndOpen(fields: Partial<ChapterRecord>): string {
    core.editorFlushes.call()
    const chapter = normalizeChapterDraft(fields, projectKind())
    const { chapters, outlineItems, outlineVolumes } = workspace()
    const placed = insertByOutline(removeById(chapters, chapter.id), chapter, outlineItems)
    if (!setChapters(inVolumeOrder(placed, outlineVolumes))) return ''
    // Selected first, so that leaving the old chapter does not force the save that was just scheduled.
    selectedChapterId.value = chapter.id
    navigation.focusChapter(chapter.id)
    return chapter.id
  }

  /** Each chapter of a range has a number of its own already. */
  const nextChapterFor = (item: ChapterSource, book: ProjectWorkspace) =>
    plannedRange(item) ? nextChapterOf(item, book.chapters) : numberedOn(item, book)

  /** The chapter with which the volume goes on, as planned if it is. Answers its id. */
  function createChapter(requestedVolumeId?: string): string {
    const book = workspace()
    const { chapters, outlineItems, outlineVolumes } = book
    const selected = workspaces.findChapter(selectedProjectId.value, selectedChapterId.value)
    const volumeId = resolveVolumeId(outlineVolumes, requestedVolumeId ?? selected?.volumeId)
    const planned = findNextItem(volumeId, outlineItems, chapters)
    if (planned) return addAndOpen(createChapterDraftFromOutlineItem(nextChapterFor(planned, book), projectKind()))
    const title =
      projectKind() === 'novel'
        ? createUnitTitles(outlineVolumes, volumeId, chapters)('新章节')
        : resolveShortDramaChapterFallbackTitle(
            nextUnitNumber(outlineVolumes, volumeId, chapters, 'short-drama'),
            '新分集',
          )
    // A first chapter may have had a length of its own.
    const before = chapters.length > 1 ? chapters : outlineItems
    return addAndOpen({ volumeId, title, wordTarget: nextWordTarget(before, projectKind()) })
  }

  function openChapter(chapterId: string): string {
    selectedChapterId.value = chapterId
    navigation.focusChapter(chapterId)
    navigation.showView('chapter-studio')
    return chapterId
  }

  function createChapterFromOutlineItem(item: ChapterSource): string {
    core.editorFlushes.call()
    const book = workspace()
    const { chapters, outlineVolumes } = book
    const volumeId = resolveVolumeId(outlineVolumes, item.volumeId)
    const context = workspaces.getChapterContext(selectedProjectId.value)
    const told = chapterTelling(item.id, chapters)
    if (told && !plannedRange(item)) return openChapter(told.id)
    const source = nextChapterFor({ ...item, volumeId }, book)
    const number = unitNumberOf(source.title)
    const isSameUnit = (chapter: ChapterRecord) =>
      chapter.volumeId === volumeId && number !== undefined && unitNumberOf(chapter.title) === number
    // Otherwise an empty chapter that was made before its plan would stand beside the planned one.
    const blank =
      findBlankStarter(chapters, context) ??
      chapters.find((chapter) => isSameUnit(chapter) && isBlankChapter(chapter, book, context))
    const draft = createChapterDraftFromOutlineItem(source, projectKind())
    const { id, assetAssociationOverrides } = blank ?? draft
    const chapterId = addAndOpen({ ...draft, id, assetAssociationOverrides })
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
    const plan = createChapterBatchDeletionPlan(workspace(), requestedIds, selectedChapterId.value)
    if (!plan) return 0
    const { chapterIds, chapterParallelDocumentIds, fallbackChapterId, ...collections } = plan
    const deleted = { chapter: chapterIds, chapter_parallel_document: chapterParallelDocumentIds }
    for (const [entityType, ids] of Object.entries(deleted)) {
      for (const id of ids) persistence.queueExplicitCloudDelete(projectId, entityType, id)
    }
    for (const id of chapterIds) ledger.forget(chapterKey(projectId, id))

    if (fallbackChapterId !== selectedChapterId.value) state.currentChapterSelection.value = null
    selectedChapterId.value = fallbackChapterId
    state.activeChapterDocumentSelection.value = { type: 'main', chapterId: fallbackChapterId }
    state.pendingChapterInsertion.value = null
    core.changeProject(projectId, (held) => ({ ...held, ...collections }))
    void bodies.ensureLoaded(projectId, fallbackChapterId)
    return chapterIds.length
  }

  return {
    createChapter,
    createChapterFromOutlineItem,
    moveChapter,
    repositionChapter,
    dropChapters,
  }
}
