import { type TrackedRun, trackAi } from '@renderer/ai/tracked'
import { findUnrenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { findOutdated } from '@renderer/store/outdated'
import type { ChapterTextSelection } from '@renderer/store/places'
import { abortable } from '@shared/async/waits'
import { isOfText, isStoryMark, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { followerOfNames } from '@shared/humanize/present-names'
import { fingerprintOf, isSameText } from '@shared/text/digest'
import { getPlainTextFromEditorContent, LAYOUT } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { hasHumanizedContent } from '@shared/transfer/book-text'
import { errorMessage } from '@shared/values'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { logHumanizedText, type Outcome, refused, rewriteInCloud, storeHumanizedText } from './rewrite'
import { unrenewedId } from './use-humanize-batch'

const TASK_KEY = 'chapter-humanize'
const SOURCE_CHANGED = '原文或选区已变化，请重新选择文本并再次降低 AI 感'

interface HumanizeReview {
  chapterId: string
  scope: 'chapter' | 'selection'
  originalText: string
  revisedText: string
  /** The body at the time of the rewrite. */
  chapterContentAtRun: string
  /** The chapter's text around the selection. */
  prefixText: string
  suffixText: string
  /** The revised text as it was last saved. */
  persistedText: string
  saved: boolean
  /** The chapter's de-AI version as this review has shown or saved it. */
  version?: string
  /** The text was changed after this version. */
  isOutdated?: boolean
}

/** Nothing when the selection was made in an older text and its place in the present one is not certain. */
function textsAround({ text, prefixText, suffixText }: ChapterTextSelection, body: string) {
  const whole = getPlainTextFromEditorContent(body)
  if (prefixText !== undefined && suffixText !== undefined) {
    const isCurrent = (prefixText + text + suffixText).replace(LAYOUT, '') === whole.replace(LAYOUT, '')
    if (isCurrent) return { prefixText, suffixText }
  }
  const at = whole.indexOf(text)
  if (at < 0 || whole.includes(text, at + 1)) return undefined
  return { prefixText: whole.slice(0, at), suffixText: whole.slice(at + text.length) }
}

/** Rewrites a selection into the chapter's de-AI version. The chapter's own text is never touched. */
export const useChapterHumanize = defineStore('chapter-humanize', () => {
  const store = useAppStore()
  const review = shallowRef<HumanizeReview | null>(null)
  const isSaving = ref(false)
  const isRunning = computed(() => store.isAiTaskRunning(TASK_KEY))
  const selection = computed(() =>
    store.currentChapterSelection?.chapterId === store.selectedChapterId ? store.currentChapterSelection : null,
  )
  const hasSavedVersion = computed(() => !!store.selectedChapter && hasHumanizedContent(store.selectedChapter))
  /** A version that was there before a new review, or that a batch or another window has written since. */
  const replacesOther = computed(
    () =>
      hasSavedVersion.value && !isSameText(store.selectedChapter?.humanizedContent ?? '', review.value?.version ?? ''),
  )
  /** By another window or the team, as the author cannot type while the review is open. */
  const isSourceChanged = computed(() => {
    const mark = sourceMarkOf(getPlainTextFromEditorContent(review.value?.chapterContentAtRun))
    return !!review.value && !isOfText(mark, getPlainTextFromEditorContent(store.selectedChapter?.content))
  })
  const unit = () => unitWordsOf(store.currentProject?.projectKind).unit

  /** The chapter's de-AI version, its `text` with the names of today, and the text that it is of. */
  async function readVersion({ id: chapterId, content }: ChapterRecord, projectId: string) {
    const version = await store.readHumanizedText(chapterId, projectId)
    const stored = await platformApi.readChapterFromDb({ projectId, chapterId })
    const from = (stored.success && stored.result?.humanizedFrom) || content
    const text = getPlainTextFromEditorContent(version)
    const [before, now] = [getPlainTextFromEditorContent(from), getPlainTextFromEditorContent(content)]
    const follow = followerOfNames(before, now, renamedIn(store.getProjectWorkspace(projectId)))
    // Beside the present text, what the author has written since would look like changes of the version's.
    return { version, text: follow?.(text) ?? text, source: follow || isStoryMark(from) ? now : before }
  }

  async function run(): Promise<Outcome> {
    store.flushEditorContent()
    const [chapter, source] = [store.selectedChapter, selection.value]
    if (store.selectedChapterParallelDocument) return refused('拆分稿不能去 AI，请回到正文后重试')
    if (!chapter || !source) return refused('请先选择要处理的正文')
    const around = textsAround(source, chapter.content)
    if (!around) return refused(SOURCE_CHANGED)
    const task = { key: TASK_KEY, kind: 'chapter-assistant', label: '去 AI', panel: 'chapters', timeoutMs: 0 }
    const projectKind = store.currentProject?.projectKind
    const context = { projectId: store.selectedProjectId, projectKind, chapterId: chapter.id }
    const rewriting = async (run: TrackedRun) => {
      const text = await rewriteInCloud(source.text, context, '雾刃短剧去 AI 接口未返回可用结果', run)
      logHumanizedText(store, context.projectId, context.chapterId, text)
      return text
    }
    let stopped: AbortSignal | undefined
    try {
      const revisedText = await trackAi(task, (run) => abortable(rewriting(run), (stopped = run.signal)))
      // What was rewritten before stays, where this passage still stands beside it.
      const isOutdated = (await findOutdated(store)).humanized.includes(chapter.id)
      const { version, text } = isOutdated ? { version: '', text: '' } : await readVersion(chapter, context.projectId)
      const beside = textsAround(source, text)
      review.value = {
        ...(beside ? { ...beside, version } : around),
        chapterId: chapter.id,
        scope: 'selection',
        originalText: source.text,
        revisedText,
        chapterContentAtRun: chapter.content,
        persistedText: '',
        saved: false,
      }
      return { ok: true }
    } catch (error) {
      return stopped?.aborted ? { ok: false } : refused(errorMessage(error))
    }
  }

  async function applyReview(): Promise<Outcome> {
    const open = review.value
    if (!open) return refused('没有待使用的降低 AI 感结果')
    if (isSaving.value) return refused('正在保存去 AI 版本，请稍候')
    if (store.selectedChapterId !== open.chapterId) return refused(`当前${unit()}已切换，请回到原${unit()}后重试`)
    if (!open.revisedText.trim()) return refused('去 AI 版正文不能为空')
    store.flushEditorContent()
    const matchesSource = selection.value?.text === open.originalText && !isSourceChanged.value
    if (!open.saved && !matchesSource) return refused(SOURCE_CHANGED)

    isSaving.value = true
    const projectId = store.selectedProjectId
    try {
      const whole = open.prefixText + open.revisedText + open.suffixText
      const error = await storeHumanizedText(store, { projectId, chapterId: open.chapterId }, whole, open.version)
      if (error) return refused(`保存去 AI 版本失败：${error}`)
      const version = store.selectedChapter?.humanizedContent ?? ''
      const id = unrenewedId(projectId, open.chapterId)
      // Passages alone make no chapter: a batch takes it all the same.
      if (!open.version || findUnrenewed()(id, fingerprintOf(open.version)))
        noteUnrenewed(projectId, [[id, fingerprintOf(version)]])
      if (review.value === open)
        review.value = { ...open, saved: true, persistedText: open.revisedText, version, isOutdated: false }
      return { ok: true }
    } catch (error) {
      return refused(`保存去 AI 版本失败：${errorMessage(error)}`)
    } finally {
      isSaving.value = false
    }
  }

  async function openSavedReview(): Promise<Outcome> {
    store.flushEditorContent()
    const chapter = await store.readChapterWithBody(store.selectedChapterId)
    if (!chapter) return refused(`请先选择一个${unit()}`)
    if (!hasHumanizedContent(chapter)) return refused(`当前${unit()}还没有已保存的去 AI 版本`)
    const { humanized } = await findOutdated(store)
    const { version, text: revisedText, source: originalText } = await readVersion(chapter, store.selectedProjectId)
    review.value = {
      chapterId: chapter.id,
      scope: 'chapter',
      originalText,
      revisedText,
      chapterContentAtRun: chapter.content,
      prefixText: '',
      suffixText: '',
      persistedText: revisedText,
      saved: true,
      version,
      isOutdated: humanized.includes(chapter.id),
    }
    return { ok: true }
  }

  return {
    review,
    isSaving,
    isRunning,
    selection,
    hasSelection: computed(() => !!selection.value),
    hasSavedVersion,
    replacesOther,
    isSourceChanged,
    isReviewDirty: computed(() => !!review.value && review.value.revisedText !== review.value.persistedText),
    run,
    stop: () => store.cancelAiTask(TASK_KEY),
    applyReview,
    openSavedReview,
    updateReviewText(revisedText: string) {
      if (review.value && !isSaving.value) review.value = { ...review.value, revisedText }
    },
    clearReview() {
      review.value = null
    },
  }
})
