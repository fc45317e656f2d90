import type { AppStore } from '@renderer/store'
import { type Book, bookOf } from '@shared/chapters/book'
import { tieTo } from '@shared/chapters/plan-links'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { knownChapterStatus } from '@shared/chapters/status'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem } from '@shared/outline/types'
import { normalizeOutlineWordTarget } from '@shared/outline/word-targets'
import type { ProjectRecord } from '@shared/projects/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { carryEditToItem } from '../episode-item'

interface ChapterInfoForm
  extends Pick<ChapterRecord, 'volumeId' | 'outlineItemId' | 'title' | 'summary' | 'status' | 'wordTarget'> {
  /** The author has written in the summary field; otherwise it holds what was filled in. */
  summaryTyped: boolean
}

export function readChapterInfo(store: AppStore, chapter: ChapterRecord, book: Book = store): ChapterInfoForm {
  const { itemOf, summaryOf } = bookOf(book)
  const summary = summaryOf(chapter)
  return {
    volumeId: chapter.volumeId,
    outlineItemId: itemOf(chapter)?.id ?? '',
    title: chapter.title,
    // The author would have to delete the stand-in before he writes.
    summary: isStandIn(summary) ? '' : summary,
    summaryTyped: false,
    status: knownChapterStatus(chapter.status),
    wordTarget: normalizeOutlineWordTarget(chapter.wordTarget, store.currentProject?.projectKind),
  }
}

export const UNBOUND = { value: '', label: '不绑定大纲节点' }

export type TiedChapter = Pick<ChapterRecord, 'id' | 'volumeId' | 'outlineItemId'>

/** An opened list begins with what is chosen, so the way to undo that stands right behind it. */
export function outlineBindingOptions(store: AppStore, { id, volumeId, outlineItemId }: TiedChapter) {
  const { counter } = unitWordsOf(store.currentProject?.projectKind)
  const options = store.outlineItems
    .filter((item) => !volumeId || item.volumeId === volumeId || item.id === outlineItemId)
    .map((item) => {
      const bound = bookOf(store).tellersOf(item.id, id).length
      return { value: item.id, label: bound ? `${item.title} · 已关联 ${bound} ${counter}，可继续绑定` : item.title }
    })
  return options.toSpliced(options.findIndex(({ value }) => value === outlineItemId) + 1, 0, UNBOUND)
}

/** The book as it will be once the chapter tells this item, or none. */
export function bookTelling(store: AppStore, chapter: ChapterRecord, itemId = chapter.outlineItemId) {
  const { currentWorkspace: book, selectedProjectId } = store
  const isSame = itemId === chapter.outlineItemId
  const chapters = isSame ? book.chapters : tieTo(book, chapter, itemId, store.getChapterContext(selectedProjectId))
  return { ...book, chapters, chapter: chapters.find(({ id }) => id === chapter.id) ?? chapter }
}

/** At once, without the form. */
export function tellItem(store: AppStore, chapter: ChapterRecord, itemId: string): void {
  store.retie(chapter.id, itemId)
  void store.followTitle(chapter.id, chapter.title)
}

/** The fields show what the chapter will tell. What the author has written there is never replaced. */
export function bindOutlineItem(store: AppStore, chapter: ChapterRecord, form: ChapterInfoForm, itemId: string): void {
  const placed = { ...chapter, volumeId: form.volumeId }
  const book = bookTelling(store, placed, itemId)
  if (form.title === bookTelling(store, placed, form.outlineItemId).chapter.title) form.title = book.chapter.title
  form.outlineItemId = itemId
  if (!form.summaryTyped) form.summary = readChapterInfo(store, book.chapter, book).summary
}

/** An item left behind in the old volume would seem unwritten and soon get a second chapter, or take its episode back. */
function itemThatMovesAlong(store: AppStore, held: ChapterRecord, form: ChapterInfoForm): OutlineItem | undefined {
  const { itemOf, tellersOf } = bookOf(store)
  const item = itemOf(held)
  const isMoved = held.volumeId !== form.volumeId && item?.id === form.outlineItemId
  return isMoved && tellersOf(item.id, held.id).length === 0 ? item : undefined
}

/** What somebody says of a written chapter tells its text, whatever was planned. */
async function noteSourceOfSummary(store: AppStore, chapterId: string, summary: string): Promise<void> {
  const projectId = store.selectedProjectId
  const chapter = store.chapters.find(({ id }) => id === chapterId)
  const text = getPlainTextFromEditorContent(chapter && (await store.peekChapterBody(chapter, projectId)))
  const now = store.projectWorkspaces[projectId]?.chapters.find(({ id }) => id === chapterId)
  if (text && now?.summary === summary)
    store.updateChapter(chapterId, { summarySource: sourceMarkOf(text) }, { projectId })
}

export function saveChapterInfo(store: AppStore, chapterId: string, form: ChapterInfoForm): void {
  const held = store.chapters.find(({ id }) => id === chapterId)
  if (!held) return
  const moved = itemThatMovesAlong(store, held, form)
  // A teammate's outline stays on his machine, so the field may be empty although the chapter is bound.
  const isBoundAnew = form.outlineItemId !== readChapterInfo(store, held).outlineItemId
  const { summaryTyped, summary, outlineItemId, ...fields } = form
  const wordTarget = normalizeOutlineWordTarget(fields.wordTarget, store.currentProject?.projectKind)
  // The field may show the item's summary, which is no reason to put it over the chapter's.
  const isNewSummary = summaryTyped && summary !== readChapterInfo(store, held).summary
  // Only within its volume does a blank chapter go along to another plot.
  if (held.volumeId !== form.volumeId) store.updateChapter(chapterId, { volumeId: form.volumeId, title: form.title })
  if (isBoundAnew) store.retie(chapterId, outlineItemId)
  store.updateChapter(chapterId, { ...fields, wordTarget, ...(isNewSummary && { summary }) })
  void store.followTitle(chapterId, held.title)
  if (!isBoundAnew) store.tellNamesake(chapterId, held.title)
  if (isNewSummary) void noteSourceOfSummary(store, chapterId, summary.trim())
  const saved = store.chapters.find(({ id }) => id === chapterId)
  if (store.currentProject?.projectKind === 'short-drama') carryEditToItem(store, chapterId, moved)
  // Its new title may say that it tells something else.
  else if (moved && saved?.outlineItemId === moved.id) store.updateOutlineItem(moved.id, { volumeId: saved.volumeId })
  const item = isNewSummary && saved && bookOf(store).ownItemOf(saved)
  if (item) store.updateOutlineItem(item.id, { summary })
}

export function chapterInfoExamples(project: ProjectRecord | undefined) {
  if (project?.projectKind !== 'short-drama') {
    return { title: '例如：第4章：夜城回响', summary: '用 1 到 2 句话概括这一章的核心事件和推进点...' }
  }
  if (project.dramaMode === 'overseas') {
    return {
      title: '例如：Episode 4: Night Echoes',
      summary: 'Summarize this episode’s key turns, relationship shifts, reversals, and ending pressure...',
    }
  }
  return { title: '例如：第4集：夜城回响', summary: '概括这一集的核心事件、爆点、反转和结尾状态...' }
}
