import { type EntityTarget, entityKey } from '@shared/cloud-sync/entity-types'
import { clamp, finiteNumber, trimmedText, uniqueBy } from '@shared/values'

const MAX_SEEN_EVENTS = 1000

/** The last one serves every later attempt. */
const REALTIME_RECONNECT_DELAYS_MS = [1000, 2000, 5000, 10_000, 30_000, 60_000]

/** How a project follows its cloud project while it is open. */
export interface WorkspaceRealtimeSubscription {
  localProjectId: string
  cloudProjectId: string
  /** The stream goes on from here. */
  cursor: string
  /** Of the current run of the stream. */
  abortController?: AbortController
  /** Final. */
  stopped: boolean
  /** Oldest first. */
  seenEvents: Set<string>
  patchPullTimer?: NodeJS.Timeout
  patchPullRunning: boolean
  /** One more is wanted after the running one. */
  patchPullQueued: boolean
  /** The next one reads everything that is new. */
  patchPullFull: boolean
  /** What the next one reads otherwise. */
  patchPullTargetedEntities: EntityTarget[]
  reconnectTimer?: NodeJS.Timeout
  reconnectAttempt: number
  /** Since when the current stream is open. */
  healthySince?: number
}

export const createWorkspaceRealtimeSubscription = (
  localProjectId: string,
  cloudProjectId: string,
  cursor: string,
): WorkspaceRealtimeSubscription => ({
  localProjectId,
  cloudProjectId,
  cursor,
  stopped: false,
  seenEvents: new Set(),
  patchPullRunning: false,
  patchPullQueued: false,
  patchPullFull: false,
  patchPullTargetedEntities: [],
  reconnectAttempt: 0,
})

export function realtimeBackoffDelayMs(attempt: number, random: number = Math.random()): number {
  const index = clamp(Math.floor(attempt), 0, REALTIME_RECONNECT_DELAYS_MS.length - 1)
  return Math.round(REALTIME_RECONNECT_DELAYS_MS[index]! * (0.8 + 0.4 * clamp(finiteNumber(random) ?? 0.5, 0, 1)))
}

interface Identified {
  eventId?: unknown
  id?: unknown
  cursor?: unknown
}

/** '' for an event that cannot be told from others; it is never taken for a repeat. */
const keyOf = ({ eventId, id, cursor }: Identified) => trimmedText(eventId) || trimmedText(id) || trimmedText(cursor)

/** False for a repeat. */
export function shouldProcessWorkspaceRealtimeEvent(
  { seenEvents }: Pick<WorkspaceRealtimeSubscription, 'seenEvents'>,
  event: Identified,
): boolean {
  const key = keyOf(event)
  if (!key) return true
  if (seenEvents.has(key)) return false
  seenEvents.add(key)
  for (const oldest of seenEvents) {
    if (seenEvents.size <= MAX_SEEN_EVENTS) break
    seenEvents.delete(oldest)
  }
  return true
}

/** Its handling failed, so it must count when the stream repeats it. */
export const forgetWorkspaceRealtimeEvent = (
  { seenEvents }: Pick<WorkspaceRealtimeSubscription, 'seenEvents'>,
  event: Identified,
): boolean => seenEvents.delete(keyOf(event))

export const uniqueTargets = (targets: readonly EntityTarget[]): EntityTarget[] => uniqueBy(targets, entityKey)
