import { refreshChapterReviewBatchSummary } from '@shared/review/batch-report'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { type BatchKey, saveReport } from './stored'

type Report = ShortDramaReviewBatchReport

export interface LiveReport {
  readonly key: BatchKey
  /** Do not keep it or its parts over a wait: a save may bring the store's merge in its place. */
  readonly report: Report
  /** Makes the change at once, and resolves when it is saved. */
  change(edit: (report: Report) => void): Promise<void>
}

/**
 * The one copy of a report that a run and the author's decisions work on. Its saves never overlap, and the changes
 * that wait for one go out together. `onChange` is given copies that nothing changes afterwards.
 */
export function createLiveReport(first: Report, onChange: (copy: Report) => void): LiveReport {
  let report = first
  let stateBefore = first.state
  let changes = 0
  let lastSave: Promise<unknown> = Promise.resolve()
  let nextSave: Promise<void> | undefined

  async function save(): Promise<void> {
    nextSave = undefined
    refreshChapterReviewBatchSummary(report)
    const [copy, saved] = [structuredClone(report), changes]
    onChange(copy)
    const merged = await saveReport(copy, stateBefore)
    if (changes === saved) report = merged
    stateBefore = changes === saved ? merged.state : copy.state
  }

  return {
    key: { projectId: first.projectId, batchId: first.batchId },
    get report() {
      return report
    },
    async change(edit) {
      edit(report)
      changes++
      if (!nextSave) {
        nextSave = lastSave.then(save)
        lastSave = nextSave.catch(() => undefined)
      }
      await nextSave
    },
  }
}
