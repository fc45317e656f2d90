// While a team's project is open, a stream of the cloud announces what teammates change. An announcement leads to a pull.
import { readServerEvents } from '@main/cloud/tasks/event-stream'
import { logWarning } from '@main/support/log-error'
import type { SqliteDatabase } from '@main/support/sqlite'
import { readProjectTitle } from '@main/workspace/project-title'
import type { WorkspaceCloudProjectBinding } from '@shared/cloud-sync/binding'
import type { EntityTarget } from '@shared/cloud-sync/entity-types'
import { TEAM_PRODUCTION_EVENT_TYPES, type WorkspaceRealtimeEvent } from '@shared/cloud-sync/wire'
import { asRecord, isOneOf, recordList, trimmedText } from '@shared/values'
import { isCloudWorkspaceProjectArchivedError, isWorkspaceCloudAuthRecoveryError } from '../answers'
import type { CloudSyncContext } from '../context'
import type { PullOptions } from '../pull/pull'
import { emitProjectSyncStatus } from '../run/status'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { markProjectCloudArchived, markProjectSyncRecovering } from '../state/project-marks'
import { changedGraphAssetTargets } from './asset-owners'
import {
  createWorkspaceRealtimeSubscription,
  forgetWorkspaceRealtimeEvent,
  realtimeBackoffDelayMs,
  type WorkspaceRealtimeSubscription as Subscription,
  shouldProcessWorkspaceRealtimeEvent,
  uniqueTargets,
} from './subscription'

/** How far back the stream begins when nothing has been pulled yet. */
const WORKSPACE_REALTIME_INITIAL_REPLAY_MS = 10 * 60_000
/** A stream that has lasted this long was no failed attempt. */
const STEADY_MS = 60_000
/** A connection can die unnoticed, as when the machine sleeps. */
const SILENCE_MS = 120_000
/**
 * A pull that takes at least this long is logged as a warning too, besides the latency line that
 * each successful pull writes.
 */
const SLOW_PULL_MS = 2000
/** They are named in an address, which cannot be long. For more of them everything new is read. */
const MAX_TARGETED_ENTITIES = 50
/** One announcement can name every record of a large book. */
const MAX_ANNOUNCEMENT_LENGTH = 16_000_000

/**
 * The pull and the connection hook are handed in, so the code here decides when to pull and not
 * how. A rejected pull is the only sign of failure; what it resolves to is ignored.
 */
type Deps = Pick<CloudSyncContext, 'channels' | 'workspace' | 'client' | 'cloud'> & {
  pull(cloudProjectId: string, options: PullOptions): Promise<unknown>
  /** The cloud can be reached, perhaps again. */
  onConnected(localProjectId: string): void
}

/**
 * Entries without a usable type or id drop out. If none remain, scheduleRealtimePatchPull takes
 * the empty list as a wish for everything new, so an unreadable list widens the pull instead of
 * losing the change.
 */
const changedEntitiesOf = (payload: unknown): EntityTarget[] =>
  recordList(asRecord(payload).changedEntities)
    .map(({ entityType, entityId }) => ({ entityType: trimmedText(entityType), entityId: trimmedText(entityId) }))
    .filter(({ entityType, entityId }) => entityType && entityId)

export type WorkspaceRealtime = ReturnType<typeof createWorkspaceRealtime>

/**
 * Each subscription carries two loops that share its state: the stream with its reconnects, and
 * the pulls with their queue. The stream asks for pulls through scheduleRealtimePatchPull, and a
 * failed pull in turn asks for a new stream from the last pulled position.
 */
export function createWorkspaceRealtime({ channels, workspace, client, cloud, pull, onConnected }: Deps) {
  const workspaceRealtimeSubscriptions = new Map<string, Subscription>()
  /** Their pulls wait. */
  const workspaceCloudAuthoritativeProjects = new Set<string>()

  // The flag is set before the abort, so that the stream, once the abort reaches it, no longer
  // counts as current and neither warns nor reconnects. A pull that is already running is not
  // cancelled, but no other follows it.
  function stopWorkspaceRealtimeSubscription(subscription: Subscription): void {
    subscription.stopped = true
    subscription.abortController?.abort()
    clearTimeout(subscription.patchPullTimer)
    clearTimeout(subscription.reconnectTimer)
    const { localProjectId } = subscription
    // A newer subscription may already stand under the same project, and it must stay.
    if (workspaceRealtimeSubscriptions.get(localProjectId) === subscription) {
      workspaceRealtimeSubscriptions.delete(localProjectId)
    }
  }

  // The stream

  function scheduleWorkspaceRealtimeReconnect(subscription: Subscription): void {
    // A broken stream and a failed pull can both ask for a reconnect. The second request adds no
    // timer and does not raise the attempt count.
    if (subscription.stopped || subscription.reconnectTimer) return
    // The count rises after it is used: attempt 0 waits 800 to 1200 ms, attempt 1 waits 1600 to
    // 2400 ms, and from attempt 5 on the wait is 48 to 72 seconds.
    const timer = setTimeout(
      () => {
        // A set timer means that an attempt is still waiting. Left in place, it would block the
        // next reconnect and make start open the stream again.
        subscription.reconnectTimer = undefined
        void runWorkspaceRealtimeStream(subscription)
      },
      realtimeBackoffDelayMs(subscription.reconnectAttempt++),
    )
    // A waiting reconnect must not keep the process alive.
    subscription.reconnectTimer = timer.unref()
  }

  // Opening a stream does not reset the attempt count. That takes a stream of STEADY_MS or a
  // successful pull, so a server that accepts connections and drops them at once still meets
  // growing delays.
  function markWorkspaceRealtimeHealthy(subscription: Subscription): void {
    subscription.healthySince = Date.now()
    // start can open the stream while a reconnect still waits. If that timer fired later, it would
    // abort the stream that has just opened.
    clearTimeout(subscription.reconnectTimer)
    subscription.reconnectTimer = undefined
    // What a failed pull has left.
    if (subscription.patchPullFull) scheduleRealtimePatchPull(subscription)
    onConnected(subscription.localProjectId)
  }

  // A failed pull comes here as well, while the stream may still be open. The run that the timer
  // starts then aborts that stream and opens a new one from the subscription's cursor.
  function markWorkspaceRealtimeDisconnected(subscription: Subscription): void {
    const { healthySince } = subscription
    // A stream that held for 70 seconds starts again at the shortest delay; one that broke after
    // 20 seconds keeps its count.
    if (healthySince && Date.now() - healthySince >= STEADY_MS) subscription.reconnectAttempt = 0
    subscription.healthySince = undefined
    scheduleWorkspaceRealtimeReconnect(subscription)
  }

  async function receive(subscription: Subscription, data: string): Promise<void> {
    // Kept from before the handling, which moves the cursor forward early. On failure the cursor
    // and the seen key are both put back, so the next stream asks for this event again and does
    // not take it for a repeat.
    const { cursor } = subscription
    let event: Partial<WorkspaceRealtimeEvent> = {}
    try {
      // If parsing fails, the event stays empty. Its key is then '', which is never stored, so
      // forgetting it removes nothing.
      event = JSON.parse(data)
      await handleWorkspaceRealtimeEvent(subscription, event)
    } catch (error) {
      subscription.cursor = cursor
      forgetWorkspaceRealtimeEvent(subscription, event)
      logWarning('[workspace-realtime] event handling failed:', error)
      // Ends the reading loop, and with it this run, so that a reconnect follows. Swallowing the
      // error would let later events move the cursor past the lost one.
      throw error
    }
  }

  async function runWorkspaceRealtimeStream(subscription: Subscription): Promise<void> {
    if (subscription.stopped) return
    const { cloudProjectId, cursor } = subscription
    subscription.abortController?.abort()
    const run = new AbortController()
    // The controller serves as the identity of a run. Each run replaces it, so an older run can
    // tell after any await that it has lost the subscription and must not change its state.
    const isCurrent = () => !subscription.stopped && subscription.abortController === run
    subscription.abortController = run
    let silence: NodeJS.Timeout | undefined
    try {
      const response = await client.openCloudWorkspaceRealtimeStream({ cloudProjectId, cursor, signal: run.signal })
      if (!response.ok || !response.body) {
        throw new Error(`团队实时同步连接失败：${response.status} ${response.statusText}`)
      }
      if (isCurrent()) markWorkspaceRealtimeHealthy(subscription)
      // Starts once the response is there, and the reader gets a callback that starts it over.
      // When it runs out, the run is aborted but still current, so it reconnects.
      silence = setTimeout(() => run.abort(), SILENCE_MS).unref()
      const signOfLife = () => silence?.refresh()
      for await (const { data } of readServerEvents(response.body, signOfLife, MAX_ANNOUNCEMENT_LENGTH)) {
        if (!isCurrent()) break
        // Awaited, so that events are handled one at a time and in order. Overlapping ones could
        // not put the cursor back correctly.
        if (data) await receive(subscription, data)
      }
    } catch (error) {
      // The error of a stopped or replaced run is mostly its own abort and deserves no warning.
      if (isCurrent()) logWarning('[workspace-realtime] stream disconnected:', error)
    } finally {
      clearTimeout(silence)
    }
    // One that has been replaced leaves the newer stream alone.
    if (isCurrent()) markWorkspaceRealtimeDisconnected(subscription)
  }

  // A changed asset also brings in the graph records that the lookup finds for it. If the lookup
  // fails, the announced targets are still pulled, and the full pull that follows each targeted
  // one reads the rest.
  async function targetsOf(projectId: string, changed: EntityTarget[]): Promise<EntityTarget[]> {
    if (!changed.some(({ entityType }) => entityType === 'asset')) return changed
    try {
      const db = await workspace.ensureWorkspaceDb()
      return uniqueTargets([...changed, ...changedGraphAssetTargets(db, projectId, changed)])
    } catch (error) {
      logWarning('[workspace-realtime] asset 父级反查失败:', error)
      return changed
    }
  }

  /** The project here stays as it is, and its pages say why nothing more arrives. */
  async function followNoLonger(db: SqliteDatabase, subscription: Subscription, refusal?: unknown): Promise<void> {
    // The refusal is the error of a pull that was turned down; it is absent when the archiving was
    // announced by the stream.
    const projectId = subscription.localProjectId
    markProjectCloudArchived(db, projectId, refusal)
    stopWorkspaceRealtimeSubscription(subscription)
    emitProjectSyncStatus(channels, db, { projectId, phase: 'finished' })
    // Read again after the mark, because the notice speaks of the team's recycle bin and fits only
    // a binding that now says archived.
    if (readWorkspaceCloudProjectBinding(db, projectId)?.syncStatus !== 'archived') return
    const notice = `“${readProjectTitle(db, projectId)}”已移到团队回收站；本机副本保留，恢复后会继续同步`
    // The patch changes no record; it only carries the notice.
    await workspace.writeRecords(() => ({ patches: [{ projectId, changes: [], notice }] }))
  }

  async function handlePatchAnnouncement(subscription: Subscription, event: Partial<WorkspaceRealtimeEvent>) {
    const { localProjectId } = subscription
    if (event.payload?.archived === true) return followNoLonger(await workspace.ensureWorkspaceDb(), subscription)
    if (!event.cloudProjectId) return
    scheduleRealtimePatchPull(subscription, await targetsOf(localProjectId, changedEntitiesOf(event.payload)))
  }

  async function handleWorkspaceRealtimeEvent(
    subscription: Subscription,
    event: Partial<WorkspaceRealtimeEvent>,
  ): Promise<void> {
    if (!shouldProcessWorkspaceRealtimeEvent(subscription, event)) return
    // Without a session the event counts as another device's, which costs at most a needless pull.
    const session = await cloud.getDuskmerePublicSession().catch(() => null)
    // Moved before the check for this machine's own events, so that those are not asked for again
    // after a reconnect. If the handling below fails, receive moves it back.
    if (event.cursor) subscription.cursor = event.cursor
    // This machine holds its own change already.
    if (event.deviceId && event.deviceId === session?.deviceId) return
    const { type, payload = {} } = event
    if (type === 'workspace_patch_available') await handlePatchAnnouncement(subscription, event)
    else if (isOneOf(type, TEAM_PRODUCTION_EVENT_TYPES)) {
      // These events are only passed on to the pages and lead to no pull. Types that match neither
      // branch are ignored.
      channels.broadcast('onTeamProductionEvent', { projectId: subscription.localProjectId, type, payload })
    }
  }

  // The pulls that it leads to

  /** Without targets everything that is new. What is asked for together is read together. */
  function scheduleRealtimePatchPull(subscription: Subscription, targets: readonly EntityTarget[] = []): void {
    if (subscription.stopped) return
    if (targets.length === 0) subscription.patchPullFull = true
    // A full pull covers whatever was waiting, so the list is emptied. Requests for A and then for
    // A and B leave A and B; a further request without targets leaves an empty list and the full
    // flag.
    const waiting = targets.length > 0 ? [...subscription.patchPullTargetedEntities, ...targets] : []
    subscription.patchPullTargetedEntities = uniqueTargets(waiting)
    clearTimeout(subscription.patchPullTimer)
    // Each call restarts the timer, so requests made in quick succession end in one pull.
    subscription.patchPullTimer = setTimeout(() => void runRealtimePatchPull(subscription), 0)
  }

  const isPullWanted = ({ patchPullFull, patchPullTargetedEntities }: Subscription) =>
    patchPullFull || patchPullTargetedEntities.length > 0

  async function runRealtimePatchPull(subscription: Subscription): Promise<void> {
    if (subscription.stopped) return
    const isHeldBack = workspaceCloudAuthoritativeProjects.has(subscription.localProjectId)
    if (isHeldBack || subscription.patchPullRunning) {
      // The wanted targets stay on the subscription. The running pull picks them up when it ends,
      // or holdBackDuring does when its work is over.
      subscription.patchPullQueued = true
      return
    }
    subscription.patchPullRunning = true
    const { patchPullFull, patchPullTargetedEntities: targets } = subscription
    // Fifty targets are still read by name; with 51 the list goes out empty, which asks for
    // everything new.
    const targetedEntities = patchPullFull || targets.length > MAX_TARGETED_ENTITIES ? [] : targets
    // Emptied before the pull starts, so that what is announced while it runs collects for the
    // next round and is not wiped afterwards.
    subscription.patchPullFull = false
    subscription.patchPullTargetedEntities = []
    try {
      await pullAndMeasure(subscription, targetedEntities)
      subscription.reconnectAttempt = 0
      // A pull of single records leaves the project's position behind.
      if (targetedEntities.length > 0) subscription.patchPullFull = subscription.patchPullQueued = true
    } catch (error) {
      // The targets are already cleared, so only a full pull can make up for them. The flag lasts
      // until the next stream opens and schedules that pull.
      subscription.patchPullFull = true
      await handleFailedPull(subscription, error)
    } finally {
      // Must come before the repeated call below, which would otherwise find a pull running, queue
      // itself and return.
      subscription.patchPullRunning = false
    }
    // After a pull of three targets the queue is set, so a second round runs without targets. That
    // round queues nothing itself, and the chain ends unless something new was announced
    // meanwhile.
    const isQueued = subscription.patchPullQueued
    subscription.patchPullQueued = false
    if (isQueued && !subscription.stopped && isPullWanted(subscription)) await runRealtimePatchPull(subscription)
  }

  async function pullAndMeasure({ localProjectId, cloudProjectId }: Subscription, targetedEntities: EntityTarget[]) {
    const startedAt = Date.now()
    await pull(cloudProjectId, { targetedEntities })
    const pullDurationMs = Date.now() - startedAt
    const common = { projectId: localProjectId, cloudProjectId, lockWaitMs: 0, pullDurationMs }
    const targetedEntityCount = targetedEntities.length
    const [pullStartedAt, pullCompletedAt] = [startedAt, Date.now()].map((time) => new Date(time).toISOString())
    const latency = { ...common, pullStartedAt, pullCompletedAt, targetedEntityCount }
    console.info('[workspace-realtime-latency]', latency)
    if (pullDurationMs < SLOW_PULL_MS) return
    console.warn('[workspace-realtime-blocking]', { ...common, targetedEntityCount, reason: 'slow-cloud-pull' })
  }

  // Works without the database too: the cursor and the marks then stay as they are, and only the
  // reconnect is scheduled.
  async function handleFailedPull(subscription: Subscription, error: unknown): Promise<void> {
    const { localProjectId } = subscription
    logWarning('[workspace-realtime] patch pull failed:', error)
    const db = await workspace.ensureWorkspaceDb().catch(() => undefined)
    const binding = db && readWorkspaceCloudProjectBinding(db, localProjectId)
    // The stream has already moved past the announcement whose pull failed. Going back to the last
    // pulled position lets the next stream repeat it.
    if (binding?.lastPulledCursor) subscription.cursor = binding.lastPulledCursor
    if (db && isCloudWorkspaceProjectArchivedError(error)) return followNoLonger(db, subscription, error)
    if (db && isWorkspaceCloudAuthRecoveryError(error)) markProjectSyncRecovering(db, localProjectId)
    markWorkspaceRealtimeDisconnected(subscription)
  }

  return {
    /** False when the project follows this cloud project already; a stream that waits for its next attempt is opened now. */
    start({ localProjectId, cloudProjectId, lastPulledCursor }: WorkspaceCloudProjectBinding): boolean {
      const known = workspaceRealtimeSubscriptions.get(localProjectId)
      if (known?.cloudProjectId === cloudProjectId) {
        if (known.reconnectTimer) void runWorkspaceRealtimeStream(known)
        return false
      }
      if (known) stopWorkspaceRealtimeSubscription(known)
      // Never the position of the asset library, which can be ahead of what the workspace has taken in.
      const replay = () => new Date(Date.now() - WORKSPACE_REALTIME_INITIAL_REPLAY_MS).toISOString()
      // With no pulled position, a stream opened at 12:00 begins at 11:50.
      const cursor = lastPulledCursor.trim() || replay()
      const subscription = createWorkspaceRealtimeSubscription(localProjectId, cloudProjectId, cursor)
      workspaceRealtimeSubscriptions.set(localProjectId, subscription)
      void runWorkspaceRealtimeStream(subscription)
      return true
    },
    /** Of one project, or of all. */
    stop(localProjectId?: string): void {
      for (const subscription of [...workspaceRealtimeSubscriptions.values()]) {
        if (!localProjectId || subscription.localProjectId === localProjectId) {
          stopWorkspaceRealtimeSubscription(subscription)
        }
      }
    },
    isHeldBack: (localProjectId: string) => workspaceCloudAuthoritativeProjects.has(localProjectId),
    /** Its pulls wait until the work is over, and then run once. */
    async holdBackDuring<T>(localProjectId: string, work: () => Promise<T>): Promise<T> {
      workspaceCloudAuthoritativeProjects.add(localProjectId)
      try {
        return await work()
      } finally {
        // Released even when the work fails, and before the pull below starts, which would
        // otherwise be queued again.
        workspaceCloudAuthoritativeProjects.delete(localProjectId)
        // Looked up only now, since the subscription may have been stopped or replaced during the
        // work.
        const subscription = workspaceRealtimeSubscriptions.get(localProjectId)
        if (subscription?.patchPullQueued) {
          subscription.patchPullQueued = false
          if (isPullWanted(subscription)) void runRealtimePatchPull(subscription)
        }
      }
    },
  }
}
