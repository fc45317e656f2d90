// Which report the page shows, and which are being worked on out of its sight.
import { deferred } from '@shared/async/waits'
import { describeResume, isUnfinished, settleInterruptedWork, wasInterrupted } from '@shared/review/resume'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { createLiveReport, type LiveReport } from './live-report'
import type { ReviewState } from './state'
import { type BatchKey, listCheckpoints, readLatestDeepReport, readReport, readUnfinishedDeepReport } from './stored'

export type Reports = ReturnType<typeof createReports>

const lockOf = ({ batchId }: BatchKey) => `chapter-review:${batchId}`

/** Another tab has the work. Its lock goes with it, however it ends. */
async function isInUseElsewhere(key: BatchKey): Promise<boolean> {
  const { held = [] } = await navigator.locks.query()
  return held.some(({ name }) => name === lockOf(key))
}

export function createReports({ batchReport, resumeStatus, hiddenReport }: ReviewState) {
  let shown: LiveReport | undefined
  /** What `resumeStatus` speaks of. */
  let resumable: LiveReport | undefined
  let lookups = 0
  /** Once for each piece of work on it. */
  const inUse: LiveReport[] = []

  /** Of work in another tab the page has only what it once read. */
  const isFollowed = (live: LiveReport | undefined) =>
    !!live && (live.report.state !== 'running' || inUse.includes(live))
  const held = (batchId: string) => [shown, ...inUse].find((live) => live?.key.batchId === batchId && isFollowed(live))

  function adopt(report: ShortDramaReviewBatchReport): LiveReport {
    const live = createLiveReport(report, (copy) => {
      if (shown === live) batchReport.value = copy
    })
    return live
  }

  /** A report that no tab works on cannot be under way: the studio was closed over it. */
  async function open(key: BatchKey): Promise<LiveReport | undefined> {
    const stored = held(key.batchId) ? null : await readReport(key)
    const known = held(key.batchId)
    if (known || !stored) return known
    const live = adopt(stored)
    if (wasInterrupted(stored) && !(await isInUseElsewhere(key))) await live.change(settleInterruptedWork)
    return live
  }

  /** The run that is shown, or else the deep one whose readings are paid for: later reviews do not end it. */
  async function findUnfinished(projectId: string): Promise<LiveReport | undefined> {
    if (shown && isUnfinished(shown.report)) return shown
    const stored = await readUnfinishedDeepReport(projectId)
    return stored ? open({ projectId, batchId: stored.batchId }) : undefined
  }

  function setResume(live?: LiveReport, status?: ReviewState['resumeStatus']['value']): void {
    lookups++
    resumable = live
    resumeStatus.value = status
  }

  async function findHidden(projectId: string): Promise<ReviewState['hiddenReport']['value']> {
    if (!shown || shown.report.mode === 'deep') return undefined
    const deep = await readLatestDeepReport(projectId)
    const openCount = deep?.diagnostics.filter(({ status }) => status === 'open').length
    return deep && openCount ? { batchId: deep.batchId, chapterIds: deep.chapterIds, openCount } : undefined
  }

  /** Also offers the way back to a deep report that later reviews have hidden. */
  async function offerResume(projectId: string): Promise<void> {
    const own = ++lookups
    const hidden = await findHidden(projectId).catch(() => undefined)
    if (own !== lookups) return
    hiddenReport.value = hidden
    const live = await findUnfinished(projectId).catch(() => undefined)
    const checkpoints = live && (await listCheckpoints(live.key).catch(() => undefined))
    if (own !== lookups) return
    if (!checkpoints || live.report.state === 'running') return setResume()
    const { canResume, text } = describeResume(live.report, checkpoints)
    if (live === shown) setResume(live, { canResume, text })
    else if (canResume) setResume(live, { canResume, text: `有一次深度审阅没有审完。${text}` })
    else setResume()
  }

  function show(live: LiveReport | undefined): void {
    if (live === shown) return
    shown = live
    batchReport.value = live ? structuredClone(live.report) : null
    hiddenReport.value = undefined
    setResume()
  }

  /** Whatever is shown meanwhile, the report stays this one copy until the work has ended. */
  async function workOn<Result>(live: LiveReport, work: () => Promise<Result>): Promise<Result> {
    const ended = deferred()
    inUse.push(live)
    // The work does not wait for its lock: its first change joins the save that is on its way.
    void navigator.locks.request(lockOf(live.key), { mode: 'shared' }, () => ended.promise)
    try {
      return await work()
    } finally {
      ended.resolve()
      inUse.splice(inUse.indexOf(live), 1)
    }
  }

  return { shown: () => shown, resumable: () => resumable, adopt, open, show, workOn, offerResume }
}
