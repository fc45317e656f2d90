import { uniqueId } from '@shared/values'
import type { StoreCore } from './core'
import type { ChapterInsertionRequest, ChapterTextSelection, SoughtText, WorkbenchPanel } from './places'

/** What the assistants, the editor and the panels hand to one another. None of it is saved. */
export function createHandOffs({ state }: StoreCore) {
  const { selectedChapterId, pendingChapterInsertion, assistantFocusTarget } = state
  let soughtText: SoughtText | undefined

  /** Asks the editor to insert text into the open chapter; false when there is none, or no text. */
  function insertIntoChapter(text: string, mode: ChapterInsertionRequest['mode'] = 'cursor'): boolean {
    const content = text.trim()
    if (!selectedChapterId.value || !content) return false
    pendingChapterInsertion.value = { id: uniqueId('insertion'), chapterId: selectedChapterId.value, content, mode }
    return true
  }

  function consumeChapterInsertion(requestId: string): void {
    if (pendingChapterInsertion.value?.id === requestId) pendingChapterInsertion.value = null
  }

  function updateChapterSelection(selection: ChapterTextSelection | null): void {
    const text = selection?.chapterId === selectedChapterId.value ? selection.text.trim() : ''
    if (!selection || !text) state.currentChapterSelection.value = null
    // The editor's report builds the texts around the selection only when they are read; a copy would read them.
    else state.currentChapterSelection.value = text === selection.text ? selection : { ...selection, text }
  }

  /** For the chapter that is opened next. */
  function seekInChapter(sought: SoughtText): void {
    soughtText = sought
  }

  /** Given once, and to no other chapter. */
  function takeSoughtText(chapterId: string): string | undefined {
    const sought = soughtText
    soughtText = undefined
    return sought?.chapterId === chapterId ? sought.text : undefined
  }

  function setAssistantFocusTarget(panel: WorkbenchPanel, entityId: string): void {
    assistantFocusTarget.value = { panel, entityId }
  }

  /** A panel that has shown its target clears it, unless a newer target has taken its place. */
  function clearAssistantFocusTarget(panel?: WorkbenchPanel, entityId?: string): void {
    const target = assistantFocusTarget.value
    if ((panel && panel !== target?.panel) || (entityId && entityId !== target?.entityId)) return
    assistantFocusTarget.value = null
  }

  return {
    insertIntoChapter,
    consumeChapterInsertion,
    updateChapterSelection,
    seekInChapter,
    takeSoughtText,
    setAssistantFocusTarget,
    clearAssistantFocusTarget,
  }
}
