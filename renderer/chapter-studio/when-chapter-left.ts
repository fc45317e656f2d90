import { whileShown } from '@renderer/design/while-shown'
import { useAppStore } from '@renderer/store'
import { watch } from 'vue'

/** A dialog for the open chapter goes with it: left open, it would act on the next one. */
export function whenChapterLeft(close: () => void): void {
  const store = useAppStore()
  // At once, since whoever makes a chapter may open a dialog for it in the same breath.
  watch([() => store.selectedProjectId, () => store.selectedChapterId], close, { flush: 'sync' })
  whileShown((signal) => signal.addEventListener('abort', close))
}
