import { useAppStore } from '@renderer/store'
import { unitWordsOf } from '@shared/text/unit-words'
import { computed } from 'vue'

export function useUnitWords() {
  const store = useAppStore()
  return computed(() => unitWordsOf(store.currentProject?.projectKind))
}
