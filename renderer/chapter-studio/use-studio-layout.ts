import { computed, ref } from 'vue'
import { listenWhileShown, whileShown } from './while-shown'

const NARROW_BELOW = 1200

/** Whether the chapter list stands beside the page, slides over it, or is gone with everything else. */
export function useStudioLayout() {
  const narrow = ref(window.innerWidth < NARROW_BELOW)
  const focusMode = ref(false)
  const listSlidIn = ref(false)
  const listShown = computed(() => !focusMode.value && (!narrow.value || listSlidIn.value))

  function syncViewport(): void {
    narrow.value = window.innerWidth < NARROW_BELOW
    if (!narrow.value) listSlidIn.value = false
  }

  whileShown((signal) => {
    window.addEventListener('resize', syncViewport, { signal })
    syncViewport()
  })

  listenWhileShown('keydown', (event) => {
    // Escape belongs first to an input method and to a dialog; menus and the find bar do not let it through.
    const isInDialog = event.target instanceof Element && event.target.closest('.n-modal-container')
    if (event.key !== 'Escape' || event.isComposing || isInDialog) return
    listSlidIn.value = false
    focusMode.value = false
  })

  return { narrow, focusMode, listSlidIn, listShown }
}
