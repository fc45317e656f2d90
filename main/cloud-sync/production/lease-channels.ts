/*
 * Registers the four channels by which a page acquires, renews, releases and forcibly releases the
 * lease on a resource. A handler opens the project first, and its binding decides the path:
 * without one, the host's own lease table grants the lease; with one, the cloud is asked. A lease
 * that the cloud grants or renews is copied into that table under the local project id and handed
 * to `managedLeases`, which goes on renewing it. Every handler but the heartbeat ends by emitting
 * `lease_changed`.
 */
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorCode, errorMessage, finiteNumber, scalarText } from '@shared/values'
import { type ProductionDesk, requireIds, requireTeam } from './desk'
import {
  acquireLocalTeamProductionLease,
  cacheCloudTeamProductionLease,
  heartbeatLocalTeamProductionLease,
  releaseLocalTeamProductionLease,
} from './leases'

/**
 * Shared by heartbeat and release. A token that is missing or not a finite number becomes 0, and
 * local grants count from 1, so such a request can match no local lease.
 */
function readLease(request: { projectId: string; lease: object }) {
  const refusal = '缺少有效编辑租约'
  const names = requireIds(asRecord(request?.lease), ['leaseId', 'resourceKey'], refusal)
  const fencingToken = finiteNumber(asRecord(request.lease).fencingToken) ?? 0
  return { projectId: scalarText(request.projectId), lease: { ...names, fencingToken } }
}

export function registerLeaseChannels(desk: ProductionDesk): void {
  const { channels, production, guards, managedLeases, openProject, currentActor, emitTeamProductionEvent } = desk

  channels.handle('teamProductionLeaseAcquire', async (request) => {
    const { projectId, resourceKey } = requireIds(request, ['projectId', 'resourceKey'], '缺少作品或资源键')
    const { db, binding } = await openProject(projectId)

    async function acquireInCloud(cloudProjectId: string) {
      await guards.assertCanUseBoundWorkspaceCloudProject(db, projectId, '获取团队编辑租约')
      const grant = await production.acquireCloudTeamProductionLease({ cloudProjectId, projectId, resourceKey })
      if (!grant.lease) return grant
      // The local table is keyed by the local project id, so that id must replace whatever the
      // cloud put there.
      const lease = { ...grant.lease, projectId }
      // Also kept when the lease went to somebody else, since the copy then tells who holds the
      // resource. Only a lease acquired here is renewed from here.
      cacheCloudTeamProductionLease(db, lease)
      if (grant.acquired) managedLeases.manageCloudLease(projectId, cloudProjectId, lease, { isGranted: true })
      return grant
    }

    async function acquireHere() {
      const { id, name, deviceId } = await currentActor()
      return acquireLocalTeamProductionLease(db, {
        projectId,
        resourceKey,
        holderUserId: id,
        holderName: name,
        deviceId,
      })
    }

    const result = binding ? await acquireInCloud(binding.cloudProjectId) : await acquireHere()
    emitTeamProductionEvent(projectId, 'lease_changed', result)
    return { success: true, result }
  })

  async function heartbeat(request: Parameters<typeof readLease>[0]) {
    const { projectId, lease } = readLease(request)
    const { db, binding } = await openProject(projectId)
    if (!binding) return heartbeatLocalTeamProductionLease(db, { projectId, ...lease })
    const { cloudProjectId } = binding
    const answered = await production.heartbeatCloudTeamProductionLease({ cloudProjectId, lease })
    // An answer of another scope is neither copied nor put under management.
    if (answered.scope !== 'cloud') return answered
    const renewed = { ...answered, projectId }
    cacheCloudTeamProductionLease(db, renewed)
    // Without `isGranted`, so a lease that was released while the cloud was asked is not taken up
    // again.
    managedLeases.manageCloudLease(projectId, cloudProjectId, renewed)
    return renewed
  }

  channels.handle('teamProductionLeaseHeartbeat', async (request) => {
    try {
      return { success: true, result: await heartbeat(request) }
    } catch (error) {
      // The page decides by these whether it tries again.
      const status = finiteNumber(asRecord(error).status) ?? 0
      const message = sanitizeLog(errorMessage(error, '续期团队编辑租约失败'))
      // An error without a status counts as 0 and may be tried again, as may 503; a 409 may not.
      return {
        success: false,
        error: message,
        status,
        code: errorCode(error),
        retryable: status === 0 || status >= 500,
      }
    }
  })

  channels.handle('teamProductionLeaseRelease', async (request) => {
    const { projectId, lease: known } = readLease(request)
    const { resourceKey } = known
    // Must come before the first await, so that a renewal under way cannot revive the lease. It
    // answers the newest form, whose id and token may differ from the page's if the lease was
    // acquired anew meanwhile.
    const lease = managedLeases.endManagedLease(projectId, known)
    const { db, binding } = await openProject(projectId)
    if (binding) await production.releaseCloudTeamProductionLease({ cloudProjectId: binding.cloudProjectId, lease })
    // Reached only once the cloud has agreed. The row goes only if its id and token still match,
    // so a successor's copy stays.
    releaseLocalTeamProductionLease(db, { ...lease, projectId })
    emitTeamProductionEvent(projectId, 'lease_changed', { released: true, resourceKey })
    return { success: true }
  })

  channels.handle('teamProductionLeaseForceRelease', async (request) => {
    const names = ['projectId', 'leaseId', 'reason'] as const
    const { projectId, leaseId, reason } = requireIds(request, names, '强制解锁必须填写作品、租约和原因')
    const { binding } = await openProject(projectId)
    const { cloudProjectId } = requireTeam(binding, '强制解锁仅支持已绑定的团队云作品')
    // Renewal has to stop first: a managed lease that the cloud no longer renews is acquired anew,
    // which would undo the forced release.
    managedLeases.endManagedLeaseById(projectId, leaseId)
    await production.forceReleaseCloudTeamProductionLease(cloudProjectId, leaseId, reason)
    emitTeamProductionEvent(projectId, 'lease_changed', { leaseId, released: true, force: true, reason })
    return { success: true }
  })
}
