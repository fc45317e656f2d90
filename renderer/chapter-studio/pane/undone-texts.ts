// An undo can take a whole draft back, and the story's state must not go on from it. A redo may bring it again, so
// nothing is withdrawn before the author has settled for a text.
import { isReplacedBy } from '@shared/chapters/replaced-text'
import { getPlainTextFromEditorContent as plainText } from '@shared/text/plain-text'

const SETTLED_AFTER_MS = 5000

export function createUndoneTexts(withdraw: (chapterId: string) => void) {
  /** By chapter, the text that an undo has replaced. */
  const undone = new Map<string, string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function settle(): void {
    clearTimeout(timer)
    const chapters = [...undone.keys()]
    undone.clear()
    for (const chapterId of chapters) withdraw(chapterId)
  }

  return {
    settle,
    noteStep(chapterId: string, before: string, after: string): void {
      const text = plainText(after)
      const gone = undone.get(chapterId) ?? plainText(before)
      if (isReplacedBy(gone, text)) undone.set(chapterId, gone)
      else undone.delete(chapterId)
      clearTimeout(timer)
      timer = setTimeout(settle, SETTLED_AFTER_MS)
    },
  }
}
