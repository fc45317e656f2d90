import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import type { Outcome } from './rewrite'
import { useChapterHumanize } from './use-chapter-humanize'

/** The ways into the review, for controls: what goes wrong is told to the author. */
export function useHumanizeEntry() {
  const humanize = useChapterHumanize()
  const message = useMessage()

  async function told(work: Promise<Outcome>): Promise<void> {
    const reason = await work.then((outcome) => outcome.reason, errorMessage)
    if (reason) message.warning(reason)
  }

  return {
    rewriteSelection: () => told(humanize.run()),
    openSaved: () => told(humanize.openSavedReview()),
  }
}
