import { isInText } from '@renderer/design/unasked'
import { useAppStore } from '@renderer/store'
import type { Editor } from '@tiptap/core'
import { nextTick, watch } from 'vue'

/** Who has the keyboard while texts come and go. `showSoughtText` may put the cursor elsewhere than where it was. */
export function useTextFocus({ view }: Editor, hasText: () => boolean, showSoughtText: () => boolean) {
  const store = useAppStore()
  /** What had the keyboard when the text was asked for that is still on its way. */
  let wantedFrom: Element | null = null

  /** Puts the cursor into the text, at once or as soon as the body has arrived. */
  async function focusText(): Promise<void> {
    await nextTick()
    wantedFrom = hasText() ? null : document.activeElement
    if (!wantedFrom && !showSoughtText()) view.focus()
  }

  /** For a text that has just come. Whoever has begun with the title goes on there. */
  function focusWanted(): void {
    if (wantedFrom && (!isInText() || document.activeElement === wantedFrom)) void focusText()
  }

  // While the next body is read the editor cannot hold the keyboard; it gets it back, as after a click in the list.
  watch(
    () => !hasText(),
    (isWaiting) => {
      if (isWaiting && view.hasFocus()) wantedFrom ??= view.dom
    },
    { flush: 'sync' },
  )
  // Deleted elsewhere. What the author goes on typing must not get into the text that is shown instead.
  watch(
    [() => store.isOpenDocumentGone, () => store.selectedProjectId],
    ([isGone, projectId], [, formerId]) => {
      // On the way to another work, the text is gone for a moment, too.
      if (!isGone || projectId !== formerId) return
      wantedFrom = null
      if (!view.hasFocus()) return
      view.dom.blur()
      // Where the caret stays, the browser goes on typing.
      getSelection()?.removeAllRanges()
    },
    { flush: 'sync' },
  )
  return { focusText, focusWanted }
}
