import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { computed, reactive, watch } from 'vue'
import { useChapterReview } from '../use-chapter-review'

/** The cards of a report that wait for the author, by episode. The total is not known before all reviews are read. */
export function useWaitingCards(report: () => ShortDramaReviewBatchReport) {
  const review = useChapterReview()
  const byChapter = reactive(new Map<string, number>())

  // While the report is shown, only the reviews that it has got new cards for are read again.
  watch(
    [() => report().actionableFindingIdsByChapter, () => review.view === 'report'],
    async ([now, isShown], [before, wasShown]) => {
      const isNew = (id: string) => (isShown && !wasShown) || now[id]?.length !== before?.[id]?.length
      for (const [chapterId, cards] of await review.openCardsOf(Object.keys(now).filter(isNew)))
        byChapter.set(chapterId, cards.length)
    },
    { immediate: true },
  )
  watch(
    () => review.session,
    (session) => session && byChapter.set(session.chapterId, review.pending),
  )

  const total = computed(() => {
    const counts = Object.keys(report().actionableFindingIdsByChapter).map((id) => byChapter.get(id))
    return counts.reduce((sum, count) => (sum === undefined || count === undefined ? undefined : sum + count), 0)
  })
  return { byChapter, total }
}
