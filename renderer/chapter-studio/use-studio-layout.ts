import { listenWhileShown, whileShown } from '@renderer/design/while-shown'
import { NARROW_BELOW } from '@renderer/store/right-rail'
import { computed, ref } from 'vue'

const LIST_WIDTH = 256

/** Whether the chapter list stands beside the page, slides over it, or is gone with everything else. */
export function useStudioLayout() {
  const windowWidth = ref(window.innerWidth)
  const narrow = computed(() => windowWidth.value < NARROW_BELOW)
  /** What the manuscript and the right rail share. */
  const deskWidth = computed(() => windowWidth.value - (narrow.value ? 0 : LIST_WIDTH))
  const focusMode = ref(false)
  const listSlidIn = ref(false)
  const listShown = computed(() => !focusMode.value && (!narrow.value || listSlidIn.value))

  function syncViewport(): void {
    windowWidth.value = window.innerWidth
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

  return { narrow, deskWidth, focusMode, listSlidIn, listShown }
}
