import { asRecord, asText } from '@shared/values'
import { isLeaseSupersededError } from './service-requests'

const HEARTBEAT_INTERVAL_MS = 15_000
/** How long before its end a lease is renewed when the interval would be too late. */
const RENEWAL_MARGIN_MS = 1000
const SHORTEST_GAP_MS = 250
/** A longer timer would fire at once. */
const LONGEST_TIMER_MS = 2_147_000_000

interface LeaseOptions {
  leaseUntil: string
  /** The time at the backend, as far as it is known. */
  now(): number
  /** Asks the backend for more time and answers its result. */
  sendRequest(signal: AbortSignal): Promise<unknown>
  onRenewed(leaseUntil: string, heartbeatSeq: number): void
  /** Told once, and never after `stopHeartbeat`. */
  onLost(how: 'lease_expired' | 'lease_superseded', failure: unknown): void
}

export interface LeaseWatch {
  stopHeartbeat(): void
  /** Resolves when no heartbeat is on its way. */
  settled(): Promise<unknown>
}

/** Keeps the lease of a job for as long as the job runs. */
export function watchLease({ leaseUntil, now, sendRequest, onRenewed, onLost }: LeaseOptions): LeaseWatch {
  let leaseUntilMs = Date.parse(leaseUntil)
  let heartbeatSeq = 0
  let timer: NodeJS.Timeout | undefined
  let leaseTimer: NodeJS.Timeout | undefined
  const watch = new AbortController()
  const heartbeatTasks = new Set<Promise<void>>()

  function stopHeartbeat(): void {
    clearTimeout(timer)
    clearTimeout(leaseTimer)
    watch.abort()
  }

  function lose(how: 'lease_expired' | 'lease_superseded', failure: unknown): void {
    stopHeartbeat()
    onLost(how, failure)
  }

  const expire = () => lose('lease_expired', new Error('The external job lease expired before renewal'))

  function scheduleHeartbeat(): void {
    clearTimeout(timer)
    const untilRenewal = leaseUntilMs - now() - RENEWAL_MARGIN_MS
    const wait = Math.max(SHORTEST_GAP_MS, Math.min(HEARTBEAT_INTERVAL_MS, untilRenewal))
    timer = setTimeout(() => {
      const task = sendHeartbeat().finally(() => heartbeatTasks.delete(task))
      heartbeatTasks.add(task)
      // A reply that never comes must not cost the lease.
      scheduleHeartbeat()
    }, wait).unref()
  }

  function scheduleLeaseExpiry(): void {
    clearTimeout(leaseTimer)
    const left = Math.max(0, leaseUntilMs - now())
    leaseTimer = setTimeout(
      () => (now() < leaseUntilMs ? scheduleLeaseExpiry() : expire()),
      Math.min(left, LONGEST_TIMER_MS),
    ).unref()
  }

  async function sendHeartbeat(): Promise<void> {
    const sequence = ++heartbeatSeq
    try {
      const renewed = asText(asRecord(await sendRequest(watch.signal)).leaseUntil)
      if (watch.signal.aborted) return
      const isRenewed = Date.parse(renewed) > leaseUntilMs
      if (isRenewed) leaseUntilMs = Date.parse(renewed)
      // Every answer tells the time as well.
      scheduleLeaseExpiry()
      if (!isRenewed) return
      scheduleHeartbeat()
      onRenewed(renewed, sequence)
    } catch (error) {
      if (watch.signal.aborted) return
      if (isLeaseSupersededError(error)) lose('lease_superseded', error)
      else if (now() >= leaseUntilMs) expire()
    }
  }

  scheduleHeartbeat()
  // The page has only just claimed the job: a lease that seems over tells of a clock that is off, until an answer comes.
  if (leaseUntilMs > now()) scheduleLeaseExpiry()
  return { stopHeartbeat, settled: () => Promise.all(heartbeatTasks) }
}
