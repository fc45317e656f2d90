import { useAppStore } from '@renderer/store'
import { useMoveQuestion } from '@renderer/workbench/outline/moved-episodes'
import { carryHeading } from '@shared/chapters/heading'
import { unitNumberOf } from '@shared/outline/next-number'
import { episodeOfScenes } from '@shared/text/scene-numbers'
import { withNumber } from '@shared/text/unit-titles'
import { computed, onScopeDispose, type Ref, ref, watch } from 'vue'
import { createChapterEditor, type EditorDocument } from '../editor/chapter-editor'
import { type DocumentKey, mainDocumentKey, parallelDocumentKey, parseDocumentKey } from '../editor/document-key'
import type { ReviewStatusUpdate } from '../editor/review-anchors'
import { carryEditToItem, giveBack } from '../episode-item'
import { createUndoneTexts } from './undone-texts'

/** An editor that shows the store's open document and writes its edits back. */
export function useStoreEditor(
  readOnly: Readonly<Ref<boolean>>,
  onReviewStatusChange?: (updates: ReviewStatusUpdate[]) => void,
) {
  const store = useAppStore()
  const mayMove = useMoveQuestion()
  const unreported = ref(false)

  const documentKey = computed(() => {
    const beside = store.selectedChapterParallelDocument
    if (beside) return parallelDocumentKey(beside.id)
    return store.selectedChapter && mainDocumentKey(store.selectedChapter.id)
  })
  const loadState = computed(() =>
    store.selectedChapterParallelDocument ? 'loaded' : store.getChapterBodyLoadState(store.selectedChapterId),
  )
  // A body that is not loaded is never shown: typing into its empty placeholder would replace the stored text.
  const openDocument = computed<EditorDocument | undefined>(() => {
    const record = store.activeChapterDocument
    if (!record || !documentKey.value || loadState.value !== 'loaded') return undefined
    return {
      key: documentKey.value,
      chapterId: store.selectedChapterId,
      html: record.content,
      readOnly: readOnly.value,
    }
  })

  const undoneTexts = createUndoneTexts((chapterId) => void store.withdrawUndoneText(chapterId))
  let textBefore = ''
  /** The numbers that episodes have had since they were opened here. */
  const heldNumbers = new Set<string>()
  watch(
    () => `${store.selectedChapterId}:${unitNumberOf(store.selectedChapter?.title ?? '')}`,
    (number) => heldNumbers.add(number),
    { immediate: true },
  )

  function noteHistoryStep(key: DocumentKey): void {
    const { type, id } = parseDocumentKey(key)
    if (type !== 'main' || key !== documentKey.value) return
    const { title = '', content = '' } = store.activeChapterDocument ?? {}
    undoneTexts.noteStep(id, textBefore, content)
    // What was written before the episode got its number follows that. Scenes of a first one may be counted anew in each.
    const former = episodeOfScenes(content, textBefore) ?? 1
    if (former > 1 && heldNumbers.has(`${id}:${former}`))
      store.updateChapterContent(carryHeading(content, withNumber(title, former), title), id)
  }

  function updateActiveDocumentContent(key: DocumentKey, content: string): void {
    const { type, id } = parseDocumentKey(key)
    if (key === documentKey.value) textBefore = store.activeChapterDocument?.content ?? ''
    if (type === 'main') store.updateChapterContent(content, id)
    else store.updateChapterParallelDocument(id, { content })
  }

  function updateActiveDocumentTitle(key: DocumentKey, title: string): void {
    if (key !== documentKey.value || !title.trim()) return
    const { type, id } = parseDocumentKey(key)
    if (type === 'main') {
      store.updateChapterTitle(title)
      carryEditToItem(store, id)
    } else store.updateChapterParallelDocument(id, { title: title.trim() })
  }

  /** Only once the author is done: a heading that changed with every letter would fill the editor's undo history. */
  async function followTitle(key: DocumentKey, formerTitle: string): Promise<void> {
    const { type, id } = parseDocumentKey(key)
    if (type !== 'main') return
    await giveBack(store, id, mayMove)
    void store.followTitle(id, formerTitle)
    store.tellNamesake(id, formerTitle)
  }

  const chapterEditor = createChapterEditor({
    isProse: () => store.currentProject?.projectKind !== 'short-drama',
    onContentChange: updateActiveDocumentContent,
    onHistoryStep: noteHistoryStep,
    onUnreportedChange: (value) => (unreported.value = value),
    onSelectionChange: store.updateChapterSelection,
    onConsumeInsertion: store.consumeChapterInsertion,
    onReviewStatusChange,
  })

  function flushEditorContent(): void {
    // A body that was replaced in this same turn has not reached the editor yet, and must not be written over.
    if (openDocument.value?.key === chapterEditor.getReviewDocumentKey()) chapterEditor.show(openDocument.value)
    chapterEditor.flushEditorContent()
  }

  watch(
    [openDocument, () => store.pendingChapterInsertion],
    ([document, insertion]) => {
      chapterEditor.show(document)
      if (insertion) chapterEditor.insert(insertion)
    },
    { immediate: true },
  )
  watch(
    [documentKey, loadState, () => store.currentView],
    ([key, state, view]) => {
      if (key && state === 'unloaded' && view === 'chapter-studio')
        void store.ensureChapterBodyLoaded(store.selectedChapterId)
    },
    { immediate: true },
  )
  watch(documentKey, undoneTexts.settle)
  onScopeDispose(undoneTexts.settle)
  onScopeDispose(store.registerEditorFlush(flushEditorContent))
  onScopeDispose(chapterEditor.destroy)

  return { chapterEditor, documentKey, loadState, openDocument, unreported, updateActiveDocumentTitle, followTitle }
}
