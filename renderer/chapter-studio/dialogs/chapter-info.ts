import type { AppStore } from '@renderer/store'
import {
  isPlaceholderSummary,
  resolveChapterOutlineItem,
  resolveChapterOutlineSummary,
} from '@shared/chapters/outline-summary'
import { knownChapterStatus } from '@shared/chapters/status'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineItem } from '@shared/outline/types'
import { normalizeOutlineWordTarget } from '@shared/outline/word-targets'
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/projects/unit-words'
import { carryEditToItem, itemBehindEpisode } from '../episode-item'

export interface ChapterInfoForm
  extends Pick<ChapterRecord, 'volumeId' | 'outlineItemId' | 'title' | 'summary' | 'status' | 'wordTarget'> {
  /** The author has written in the summary field; otherwise it holds what was filled in. */
  summaryTyped: boolean
}

function otherChaptersBoundTo(store: AppStore, item: OutlineItem, chapterId: string): number {
  return store.chapters.filter(({ id, outlineItemId }) => outlineItemId === item.id && id !== chapterId).length
}

export function readChapterInfo(store: AppStore, chapter: ChapterRecord): ChapterInfoForm {
  const item = resolveChapterOutlineItem(chapter, store.outlineItems)
  // An item that is split over several chapters tells all of them; each keeps a summary of its own.
  const hasOwn = item && otherChaptersBoundTo(store, item, chapter.id) > 0 && !isPlaceholderSummary(chapter.summary)
  const { volumeId, outlineItemId, title } = chapter
  return {
    volumeId,
    outlineItemId: store.outlineItems.some(({ id }) => id === outlineItemId) ? outlineItemId : '',
    title,
    summary: hasOwn ? chapter.summary : resolveChapterOutlineSummary(chapter, item),
    summaryTyped: false,
    status: knownChapterStatus(chapter.status),
    wordTarget: normalizeOutlineWordTarget(chapter.wordTarget, store.currentProject?.projectKind),
  }
}

export function outlineBindingOptions(store: AppStore, chapterId: string, volumeId: string) {
  const { counter } = unitWordsOf(store.currentProject?.projectKind)
  const options = store.outlineItems
    .filter((item) => !volumeId || item.volumeId === volumeId)
    .map((item) => {
      const bound = otherChaptersBoundTo(store, item, chapterId)
      return { value: item.id, label: bound ? `${item.title} · 已关联 ${bound} ${counter}，可继续绑定` : item.title }
    })
  return [{ value: '', label: '不绑定大纲节点' }, ...options]
}

/** A written summary is never replaced. */
export function bindOutlineItem(form: ChapterInfoForm, item: OutlineItem | undefined): void {
  form.outlineItemId = item?.id ?? ''
  if (!item?.summary.trim() || !isPlaceholderSummary(form.summary)) return
  form.summary = item.summary.trim()
  form.summaryTyped = false
}

/** An item left behind in the old group would take its episode back, or get a blank one. */
function itemThatMovesAlong(store: AppStore, chapterId: string, form: ChapterInfoForm): OutlineItem | undefined {
  const item = itemBehindEpisode(store, chapterId)
  const isLeftBehind = item && !form.outlineItemId && item.volumeId !== form.volumeId
  return isLeftBehind && otherChaptersBoundTo(store, item, chapterId) === 0 ? item : undefined
}

export function saveChapterInfo(store: AppStore, chapterId: string, form: ChapterInfoForm): void {
  const moved = itemThatMovesAlong(store, chapterId, form)
  const { summaryTyped, ...fields } = { ...form, outlineItemId: moved?.id ?? form.outlineItemId }
  const wordTarget = normalizeOutlineWordTarget(fields.wordTarget, store.currentProject?.projectKind)
  const item = moved ?? resolveChapterOutlineItem(fields, store.outlineItems)
  store.updateChapter(chapterId, { ...fields, wordTarget })
  carryEditToItem(store, chapterId, moved)
  if (!item || !summaryTyped || !fields.summary.trim() || otherChaptersBoundTo(store, item, chapterId) > 0) return
  // The item's summary is the one that is shown and that AI tasks read.
  store.updateOutlineItem(item.id, { summary: fields.summary })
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
