// Keeps the client's copy of the jobs fresh: by the host's pushes, by polls, and when the window comes back.
import { platformApi } from '@renderer/platform/api'
import type { LongTextAccess, LongTextEventRecord, LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { errorMessage } from '@shared/values'
import { ref, watch } from 'vue'
import {
  acceptLongTextJob,
  forgetLongTextJobs,
  forgetLongTextProject,
  isProjectRequested,
  longTextJobs,
  refreshLongTextJob,
  refreshLongTextJobs,
  selectedJobId,
} from './client'
import { accessOf, isLongTextJobActive } from './jobs'

const POLL_MS = 5000
const CYCLES_PER_FULL_POLL = 3
const EVENT_BURST_MS = 250

/** Of the last background read; the next poll without a failure clears it. */
export const observerError = ref('')

let stopObserving: (() => void) | undefined

function observe(projectIds: () => readonly string[]): () => void {
  const running = new AbortController()
  const { signal } = running
  /** The host pushes only to a window that has asked about the project. A failed listing is tried again. */
  const listed = new Set<string>()
  const rereads = new Map<string, ReturnType<typeof setTimeout>>()
  let cycle = 0

  function report(error: unknown): void {
    if (!signal.aborted) observerError.value = errorMessage(error)
  }

  function rereadSoon({ projectId, jobId }: LongTextAccess): void {
    const reread = () => rereads.delete(jobId) && refreshLongTextJob({ projectId, jobId }).catch(report)
    if (!rereads.has(jobId)) rereads.set(jobId, setTimeout(reread, EVENT_BURST_MS))
  }

  function handleEvent(pushed: LongTextJobSummary | LongTextEventRecord): void {
    if (!isProjectRequested(pushed.projectId)) return
    if ('counts' in pushed) acceptLongTextJob(pushed)
    else rereadSoon(pushed)
  }

  async function list(projectId: string): Promise<void> {
    listed.add(projectId)
    await refreshLongTextJobs(projectId).catch((error) => {
      listed.delete(projectId)
      throw error
    })
  }
  const listMissing = () =>
    projectIds()
      .filter((id) => !listed.has(id))
      .map(list)

  function followProjects(ids: readonly string[], before?: readonly string[]): void {
    for (const deleted of before?.filter((id) => !ids.includes(id)) ?? []) {
      listed.delete(deleted)
      forgetLongTextProject(deleted)
    }
    // The host gets a new project with the next save. The next poll lists it, and reports what is still in the way.
    Promise.all(listMissing()).catch((error) => before || report(error))
  }

  function read(withActive: boolean): Promise<unknown>[] {
    return [...longTextJobs.value.values()]
      .filter((job) => job.id === selectedJobId.value || (withActive && isLongTextJobActive(job)))
      .map((job) => refreshLongTextJob(accessOf(job)))
  }

  function readSelected(): void {
    if (!document.hidden) Promise.all(read(false)).catch(report)
  }

  async function poll(): Promise<void> {
    const outcomes = await Promise.allSettled([...read(++cycle % CYCLES_PER_FULL_POLL === 0), ...listMissing()])
    const failure = outcomes.find((outcome) => outcome.status === 'rejected')
    if (!signal.aborted) observerError.value = failure ? errorMessage(failure.reason) : ''
  }

  const stops = [
    platformApi.onLongTextDecompositionProgress(handleEvent),
    watch(projectIds, followProjects, { immediate: true }),
    watch(selectedJobId, readSelected),
  ]
  window.addEventListener('focus', readSelected, { signal })
  document.addEventListener('visibilitychange', readSelected, { signal })
  const polls = setInterval(poll, POLL_MS)

  return () => {
    running.abort()
    for (const stop of stops) stop()
    clearInterval(polls)
    for (const timer of rereads.values()) clearTimeout(timer)
  }
}

export function startLongTextDecompositionObserver(projectIds: () => readonly string[] = () => []): void {
  try {
    stopObserving ??= observe(projectIds)
  } catch (error) {
    observerError.value = errorMessage(error)
  }
}

export function stopLongTextDecompositionObserver(): void {
  stopObserving?.()
  stopObserving = undefined
  forgetLongTextJobs()
  observerError.value = ''
}
