// Which report the page shows, and which are being worked on out of its sight.
import { describeResume, isUnfinished, settleInterruptedWork, wasInterrupted } from '@shared/review/resume'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { createLiveReport, type LiveReport } from './live-report'
import type { ReviewState } from './state'
import { type BatchKey, listCheckpoints, readReport } from './stored'

export type Reports = ReturnType<typeof createReports>

export function createReports({ batchReport, resumeStatus }: ReviewState) {
  let shown: LiveReport | undefined
  /** Once for each piece of work on it. */
  const inUse: LiveReport[] = []

  const held = (batchId: string) => [shown, ...inUse].find((live) => live?.key.batchId === batchId)

  function adopt(report: ShortDramaReviewBatchReport): LiveReport {
    const live = createLiveReport(report, (copy) => {
      if (shown === live) batchReport.value = copy
    })
    return live
  }

  /** A report that nothing here works on cannot be under way: the studio was closed over it. */
  async function open(key: BatchKey): Promise<LiveReport | undefined> {
    const stored = held(key.batchId) ? null : await readReport(key)
    const known = held(key.batchId)
    if (known || !stored) return known
    const live = adopt(stored)
    if (wasInterrupted(stored)) await live.change(settleInterruptedWork)
    return live
  }

  async function updateResumeStatus(): Promise<void> {
    const live = shown
    const isWaiting = () => live && live === shown && isUnfinished(live.report) && live.report.state !== 'running'
    resumeStatus.value = undefined
    if (!live || !isWaiting()) return
    const checkpoints = await listCheckpoints(live.key).catch(() => undefined)
    if (checkpoints && isWaiting()) resumeStatus.value = describeResume(live.report, checkpoints)
  }

  function show(live: LiveReport | undefined): void {
    if (live === shown) return
    shown = live
    batchReport.value = live ? structuredClone(live.report) : null
    void updateResumeStatus()
  }

  /** Whatever is shown meanwhile, the report stays this one copy until the work has ended. */
  async function workOn<Result>(live: LiveReport, work: () => Promise<Result>): Promise<Result> {
    inUse.push(live)
    try {
      return await work()
    } finally {
      inUse.splice(inUse.indexOf(live), 1)
    }
  }

  return { shown: () => shown, adopt, open, show, workOn, updateResumeStatus }
}
