import type { PlatformApi } from '@shared/channels'
import { REVIEW_OUTDATED } from '@shared/review/sessions'
import type { ChapterReviewSession } from '@shared/review/types'

/** The review that the host keeps for all windows. It takes no change that was made to an older one. */
export function keepReview(review: ChapterReviewSession) {
  const kept = { review }
  const members: Pick<PlatformApi, 'getLocalChapterReview' | 'saveLocalChapterReview'> = {
    getLocalChapterReview: async () => ({ success: true, result: kept.review }),
    async saveLocalChapterReview({ session, replaces }) {
      if (replaces !== kept.review.updatedAt) return { success: false, error: '', code: REVIEW_OUTDATED }
      kept.review = session
      return { success: true, result: session }
    },
  }
  return { kept, members }
}
