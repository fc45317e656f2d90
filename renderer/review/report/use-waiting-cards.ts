import { useAppStore } from '@renderer/store'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { computed, reactive, watch } from 'vue'
import { useChapterReview } from '../use-chapter-review'

/** The cards of a report that wait for the author, by episode. The total is not known before all reviews are read. */
export function useWaitingCards(report: () => ShortDramaReviewBatchReport) {
  const store = useAppStore()
  const review = useChapterReview()
  const byChapter = reactive(new Map<string, number>())

  /** What the count of each episode hangs on. Each time that the report is shown, all are counted anew. */
  function states(): Map<string, string> {
    if (byChapter.size && review.view !== 'report') return new Map()
    const texts = new Map(store.chapters.map(({ id, content }) => [id, content]))
    const openOf = (id: string) => (review.session?.chapterId === id ? review.pending : '')
    const cards = Object.entries(report().actionableFindingIdsByChapter)
    return new Map(cards.map(([id, { length }]) => [id, `${length} ${openOf(id)} ${texts.get(id)}`]))
  }
  async function count(now: Map<string, string>, before?: Map<string, string>): Promise<void> {
    const changed = [...now.keys()].filter((id) => now.get(id) !== before?.get(id))
    for (const [chapterId, cards] of await review.openCardsOf(changed)) byChapter.set(chapterId, cards.length)
  }
  watch(states, count, { immediate: true })

  const total = computed(() => (byChapter.size ? [...byChapter.values()].reduce((sum, one) => sum + one) : undefined))
  return { byChapter, total }
}
