import { useAppStore } from '@renderer/store'
import type { WorkbenchPanel } from '@renderer/store/places'
import { nextTick, onScopeDispose, ref, watch } from 'vue'

const HIGHLIGHT_MS = 2200

/** The id of the record that another place points at. Its element, marked `data-focus-anchor`, is brought into view. */
export function useFocusTarget(panel: WorkbenchPanel) {
  const store = useAppStore()
  const focusedId = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined

  function release(): void {
    clearTimeout(timer)
    if (focusedId.value) store.clearAssistantFocusTarget(panel, focusedId.value)
    focusedId.value = ''
  }

  watch(
    () => store.assistantFocusTarget,
    async (target) => {
      if (target?.panel !== panel) return
      clearTimeout(timer)
      timer = setTimeout(release, HIGHLIGHT_MS)
      focusedId.value = target.entityId
      await nextTick()
      document
        .querySelector(`[data-focus-anchor="${CSS.escape(target.entityId)}"]`)
        ?.scrollIntoView({ behavior: 'smooth', block: 'center' })
    },
    { immediate: true },
  )
  onScopeDispose(release)
  return focusedId
}
