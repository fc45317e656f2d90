import { useAppStore } from '@renderer/store'
import { computed, type Ref, ref, watch } from 'vue'
import { provideChapterTexts } from '../chapter-texts'
import type { SearchResult } from './project-search'

/** The page's search text. It filters the panel on show; once submitted, the whole project's hits take its place. */
export function useWorkbenchSearch(shownPanel: Readonly<Ref<string>>) {
  const store = useAppStore()
  const searchQuery = ref('')
  const showsResults = ref(false)
  const hasText = computed(() => searchQuery.value.trim() !== '')
  const leaveResults = () => (showsResults.value = false)

  function openResult({ panel, entityId }: SearchResult): void {
    if (panel === 'chapters') {
      store.seekInChapter({ chapterId: entityId, text: searchQuery.value.trim() })
      return void store.selectChapter(entityId)
    }
    leaveResults()
    store.setAssistantFocusTarget(panel, entityId)
    store.setPanel(panel)
  }

  provideChapterTexts()
  watch([hasText, shownPanel], leaveResults, { flush: 'sync' })
  watch(
    () => store.selectedProjectId,
    () => (searchQuery.value = ''),
  )
  return {
    searchQuery,
    showsResults,
    showResults: () => (showsResults.value = hasText.value),
    leaveResults,
    openResult,
  }
}
