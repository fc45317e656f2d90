// Keeps the leases alive that this device has from a team's cloud. All of this is forgotten at a restart; opening the
// board takes it up again.
import { logWarning } from '@main/support/log-error'
import type { TeamProductionLease } from '@shared/cloud-sync/production'
import { errorMessage } from '@shared/values'
import type { TeamProductionClient } from './client'

const RENEWAL_MS = 20_000
const RETRY_MS = 4000

export interface ManagedTeamProductionLease {
  /** The local one. */
  projectId: string
  cloudProjectId: string
  /** The newest that is known. */
  lease: TeamProductionLease
  timer?: NodeJS.Timeout
  state: 'active' | 'reconnecting'
  isRecovering?: boolean
}

interface ManagedLeaseDeps {
  production: Pick<
    TeamProductionClient,
    'acquireCloudTeamProductionLease' | 'heartbeatCloudTeamProductionLeasesBatch' | 'releaseCloudTeamProductionLease'
  >
  /** Keeps the copy that the board shows. `lease` names the local project. */
  cacheLease(lease: TeamProductionLease): void
  emitLeaseChanged(projectId: string, payload: Record<string, unknown>): void
}

export type ManagedLeases = ReturnType<typeof createManagedLeases>

const keyOf = (localProjectId: string, resourceKey: string) => `${localProjectId}\0${resourceKey}`

export function createManagedLeases({ production, cacheLease, emitLeaseChanged }: ManagedLeaseDeps) {
  const managedTeamProductionLeases = new Map<string, ManagedTeamProductionLease>()
  const renewingManagedLeaseProjects = new Set<string>()
  /** An answer that was under way when its lease ended must not bring it back. */
  const endedLeaseIds = new Set<string>()

  const find = ({ projectId, lease }: ManagedTeamProductionLease) =>
    managedTeamProductionLeases.get(keyOf(projectId, lease.resourceKey))
  const isManaged = (entry: ManagedTeamProductionLease) => find(entry) === entry

  function clearTimer(entry: ManagedTeamProductionLease): void {
    clearTimeout(entry.timer)
    entry.timer = undefined
  }

  function scheduleManagedLease(entry: ManagedTeamProductionLease, delayMs = RENEWAL_MS): void {
    clearTimer(entry)
    const renew = () => {
      entry.timer = undefined
      void renewManagedLeases(entry.cloudProjectId)
    }
    entry.timer = setTimeout(renew, delayMs).unref()
  }

  function stopManagedLease(localProjectId: string, resourceKey: string): ManagedTeamProductionLease | undefined {
    const key = keyOf(localProjectId, resourceKey)
    const entry = managedTeamProductionLeases.get(key)
    if (!entry) return undefined
    clearTimer(entry)
    managedTeamProductionLeases.delete(key)
    endedLeaseIds.add(entry.lease.leaseId)
    return entry
  }

  function keepAlive(entry: ManagedTeamProductionLease, renewed: TeamProductionLease, isNew = false): void {
    if (isNew) endedLeaseIds.add(entry.lease.leaseId)
    entry.lease = { ...renewed, projectId: entry.projectId }
    cacheLease(entry.lease)
    if (isNew || entry.state === 'reconnecting') {
      emitLeaseChanged(entry.projectId, { state: 'reacquired', lease: entry.lease })
    }
    entry.state = 'active'
    scheduleManagedLease(entry)
  }

  const release = ({ cloudProjectId, lease }: ManagedTeamProductionLease) =>
    production
      .releaseCloudTeamProductionLease({ cloudProjectId, lease })
      .catch((error) => logWarning('[team-production] lease release failed:', error))

  /** The cloud no longer renews the lease: it has lapsed, or somebody has ended it. */
  async function recoverManagedLease(entry: ManagedTeamProductionLease): Promise<void> {
    const { projectId, cloudProjectId, lease } = entry
    const { resourceKey } = lease
    clearTimer(entry)
    entry.isRecovering = true
    try {
      const grant = await production.acquireCloudTeamProductionLease({ cloudProjectId, projectId, resourceKey })
      if (isManaged(entry)) {
        if (!grant.acquired) throw new Error('编辑租约已被其他成员接手')
        keepAlive(entry, grant.lease, true)
      } else if (grant.acquired && !find(entry)) {
        // Released while the cloud was asked. Nobody would ever end this one.
        await release({ ...entry, lease: grant.lease })
      }
    } catch (error) {
      if (!isManaged(entry)) return
      stopManagedLease(projectId, resourceKey)
      emitLeaseChanged(projectId, { state: 'lost', resourceKey, error: errorMessage(error, '编辑租约已失效') })
    } finally {
      entry.isRecovering = false
    }
  }

  function noteFailedRenewal(entry: ManagedTeamProductionLease): void {
    if (Date.parse(entry.lease.expiresAt) <= Date.now()) {
      void recoverManagedLease(entry)
      return
    }
    if (entry.state === 'active') {
      entry.state = 'reconnecting'
      emitLeaseChanged(entry.projectId, { state: 'reconnecting', lease: entry.lease })
    }
    scheduleManagedLease(entry, RETRY_MS)
  }

  const entriesOf = (cloudProjectId: string) =>
    [...managedTeamProductionLeases.values()].filter(
      (entry) => entry.cloudProjectId === cloudProjectId && !entry.isRecovering,
    )

  /** All leases of a cloud project at once. */
  async function renewManagedLeases(cloudProjectId: string): Promise<void> {
    const sent = entriesOf(cloudProjectId).map((entry) => ({ entry, lease: entry.lease }))
    if (renewingManagedLeaseProjects.has(cloudProjectId) || sent.length === 0) return
    renewingManagedLeaseProjects.add(cloudProjectId)
    for (const { entry } of sent) clearTimer(entry)
    // A lease may have been released or granted anew while the cloud was asked.
    const stillSent = () => sent.filter(({ entry, lease }) => isManaged(entry) && entry.lease.leaseId === lease.leaseId)
    try {
      const { leases } = await production.heartbeatCloudTeamProductionLeasesBatch(
        cloudProjectId,
        sent.map(({ lease }) => lease),
      )
      for (const { entry, lease } of stillSent()) {
        const renewed = leases.find(({ leaseId }) => leaseId === lease.leaseId)
        if (renewed) keepAlive(entry, renewed)
        else void recoverManagedLease(entry)
      }
    } catch (error) {
      logWarning('[team-production] batch lease heartbeat failed:', error)
      for (const { entry } of stillSent()) noteFailedRenewal(entry)
    } finally {
      renewingManagedLeaseProjects.delete(cloudProjectId)
      // Their own turn may have come during this one.
      for (const entry of entriesOf(cloudProjectId)) if (!entry.timer) scheduleManagedLease(entry)
    }
  }

  return {
    /** `isGranted` for one that the user has just acquired; any other that has ended stays so. */
    manageCloudLease(
      localProjectId: string,
      cloudProjectId: string,
      lease: TeamProductionLease,
      { isGranted = false } = {},
    ): void {
      if (isGranted) endedLeaseIds.delete(lease.leaseId)
      else if (endedLeaseIds.has(lease.leaseId)) return
      const key = keyOf(localProjectId, lease.resourceKey)
      const known = managedTeamProductionLeases.get(key)
      const entry = known ?? { projectId: localProjectId, cloudProjectId, lease, state: 'active' }
      entry.cloudProjectId = cloudProjectId
      entry.lease = { ...lease, projectId: localProjectId }
      managedTeamProductionLeases.set(key, entry)
      // Its own turn stands: a board that is read again and again would put it off for ever.
      if (!entry.timer) scheduleManagedLease(entry)
    },
    /** Ends the renewal of a lease that is about to be released, and answers its newest form. */
    endManagedLease<Known extends Pick<TeamProductionLease, 'leaseId' | 'resourceKey'>>(
      localProjectId: string,
      lease: Known,
    ): Known | TeamProductionLease {
      endedLeaseIds.add(lease.leaseId)
      return stopManagedLease(localProjectId, lease.resourceKey)?.lease ?? lease
    },
    /** For a forced release, which names no resource. */
    endManagedLeaseById(localProjectId: string, leaseId: string): void {
      endedLeaseIds.add(leaseId)
      const entries = [...managedTeamProductionLeases.values()]
      const entry = entries.find(({ projectId, lease }) => projectId === localProjectId && lease.leaseId === leaseId)
      if (entry) stopManagedLease(localProjectId, entry.lease.resourceKey)
    },
    /** Of one project, or of all. The cloud is told, but nobody waits for it. */
    releaseAll(localProjectId?: string): void {
      for (const entry of [...managedTeamProductionLeases.values()]) {
        if (localProjectId && entry.projectId !== localProjectId) continue
        stopManagedLease(entry.projectId, entry.lease.resourceKey)
        void release(entry)
      }
    },
  }
}
