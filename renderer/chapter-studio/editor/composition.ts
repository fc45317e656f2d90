import type { EditorState } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

interface CompositionEvents {
  /** The input method has put its text in place. */
  onSettled(): void
  onAbandoned(): void
}

/** The letters that an input method is still working on are not the author's text, and never become it unasked. */
export function watchComposition(view: EditorView, { onSettled, onAbandoned }: CompositionEvents) {
  let before: EditorState | undefined
  let isAbandoning = false
  const listeners = new AbortController()
  const early = { capture: true, signal: listeners.signal }

  /** Back to the text from before the first letter, with whatever the letters were typed over. */
  function abandon(): void {
    if (!before) return
    isAbandoning = true
    // Leaving the field is the only way to end the input method's work. It settles the bare letters.
    view.dom.blur()
    view.updateState(before)
    view.focus()
    before = undefined
    isAbandoning = false
    onAbandoned()
  }

  function settle(): void {
    if (isAbandoning || !before) return
    before = undefined
    onSettled()
  }

  // Ahead of the editor, which clears a selection when the composition starts.
  view.dom.addEventListener('compositionstart', () => (before ??= view.state), early)
  view.dom.addEventListener('compositionend', settle, { signal: listeners.signal })
  // A click elsewhere, on another chapter for one, would settle them before anybody could ask.
  document.addEventListener(
    'pointerdown',
    ({ target }) => target instanceof Node && !view.dom.contains(target) && abandon(),
    early,
  )

  // So would the browser, when it asks about closing the window.
  addEventListener('beforeunload', abandon, early)

  return { isComposing: () => before !== undefined, abandon, stop: () => listeners.abort() }
}
