import { useAppStore } from '@renderer/store'
import { unitWordsOf } from '@shared/text/unit-words'
import { computed } from 'vue'

/** The store, with the kind of the open project and the words that go with it. */
export function useProject() {
  const store = useAppStore()
  const kind = computed(() => store.currentProject?.projectKind ?? 'novel')
  return { store, kind, words: computed(() => unitWordsOf(kind.value)) }
}
