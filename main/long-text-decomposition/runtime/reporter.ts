import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'

const REPORT_INTERVAL_MS = 250

interface Quiet {
  status: LongTextJobSummary['status']
  timer: NodeJS.Timeout
  waiting?: LongTextJobSummary
}

/** A summary may be megabytes, so each job is told of four times a second at most; a new status goes at once. */
export function createReporter(emit: (job: LongTextJobSummary) => void) {
  const quiet = new Map<string, Quiet>()

  function endQuiet(jobId: string): void {
    const waiting = quiet.get(jobId)?.waiting
    quiet.delete(jobId)
    if (waiting) report(waiting)
  }

  function report(job: LongTextJobSummary): void {
    const current = quiet.get(job.id)
    if (current?.status === job.status) {
      current.waiting = job
      return
    }
    clearTimeout(current?.timer)
    quiet.set(job.id, { status: job.status, timer: setTimeout(endQuiet, REPORT_INTERVAL_MS, job.id).unref() })
    emit(job)
  }

  return report
}
