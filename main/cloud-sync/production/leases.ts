// Who may change a resource at this moment. Host and cloud grant their leases with the same code; the host also keeps
// copies of those that the cloud has granted.
import { randomUUID } from 'node:crypto'
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, integer, settled, text } from '@main/workspace/rows/codec'
import { deleteRow, selectRow, statement, updateRow, upsertRow } from '@main/workspace/rows/statements'
import type { TeamProductionLease, TeamProductionLeaseGrant } from '@shared/cloud-sync/production'
import { nowIso, parseIsoTime } from '@shared/values'
import { localWorkItemForResourceKey, WORK_ITEMS } from './work-items'

/**
 * Counted from the acquisition or the latest heartbeat. Managed leases are renewed every 20
 * seconds, so one granted at 0 has turns at 20, 40, 60 and 80 seconds and survives a few failures.
 */
export const TEAM_PRODUCTION_LEASE_TTL_MS = 90_000

/**
 * One row for each resource of a project, so writing a new lease replaces the one before.
 */
const LEASES = { name: 'team_production_leases', key: ['project_id', 'resource_key'] }
/**
 * The counters stand apart from the leases, so that releasing or pruning a lease does not set its
 * resource back to 1.
 */
const FENCING = { name: 'team_production_fencing', key: ['project_id', 'resource_key'] }
/** A renewal or release must name the very grant. */
const GRANTS = { ...LEASES, key: [...LEASES.key, 'lease_id', 'fencing_token'] }

/**
 * Any stored scope other than `cloud` is read as `local`.
 */
const leaseCodec = defineCodec<TeamProductionLease>({
  projectId: text,
  resourceKey: text,
  leaseId: text,
  holderUserId: text,
  holderName: text,
  deviceId: text,
  fencingToken: integer,
  acquiredAt: text,
  heartbeatAt: text,
  expiresAt: text,
  scope: settled((value) => (value === 'cloud' ? 'cloud' : 'local')),
})

export type LeaseIdentity = Pick<TeamProductionLease, 'projectId' | 'resourceKey' | 'leaseId' | 'fencingToken'>

const keyOf = ({ projectId, resourceKey }: Pick<TeamProductionLease, 'projectId' | 'resourceKey'>) => ({
  project_id: projectId,
  resource_key: resourceKey,
})

/**
 * Serves as the condition of a deletion and as the key part of an update, so its columns must
 * agree with the key of `GRANTS`.
 */
const grantOf = (lease: LeaseIdentity) => ({
  ...keyOf(lease),
  lease_id: lease.leaseId,
  fencing_token: lease.fencingToken,
})

/**
 * These texts have a fixed width and are in UTC, so comparing them as strings compares the times.
 * Both expiry checks below rely on this.
 */
const isoTime = (ms: number) => new Date(ms).toISOString()

/** Of all projects. */
export function pruneExpiredLeases(db: SqliteDatabase, time: string): void {
  // `<=` here and `>` in `readActiveTeamProductionLease` agree that a lease is over at the very
  // moment of its expiry.
  statement(db, 'DELETE FROM team_production_leases WHERE expires_at <= ?').run(time)
}

export function readTeamProductionLeases(
  db: SqliteDatabase,
  projectId: string,
  time = nowIso(),
): TeamProductionLease[] {
  // The query below does not look at expiry, so lapsed rows have to be gone before it runs.
  // Reading the list therefore writes to the database.
  pruneExpiredLeases(db, time)
  const sql = 'SELECT * FROM team_production_leases WHERE project_id = ? ORDER BY resource_key'
  return statement(db, sql).all(projectId).map(leaseCodec.fromRow)
}

export function readActiveTeamProductionLease(
  db: SqliteDatabase,
  projectId: string,
  resourceKey: string,
  time = nowIso(),
): TeamProductionLease | undefined {
  // A lapsed row is passed over but left in place; the next acquisition overwrites it.
  const row = selectRow(db, LEASES, keyOf({ projectId, resourceKey }))
  const lease = row && leaseCodec.fromRow(row)
  return lease && lease.expiresAt > time ? lease : undefined
}

interface LeaseRequest {
  projectId: string
  resourceKey: string
  holderUserId: string
  holderName: string
  deviceId: string
  scope?: TeamProductionLease['scope']
}

/** Whoever asks takes on the work item, if nobody has, also when another one still holds the lease. */
function claimWorkItem(db: SqliteDatabase, request: LeaseRequest, time: string) {
  const { projectId, resourceKey, holderUserId, holderName } = request
  const item = localWorkItemForResourceKey(db, projectId, resourceKey)
  if (!item || item.assigneeUserId) return item
  // Only an untouched item moves on to `assigned`; one that is further along gains an assignee and
  // keeps its status.
  const status = item.status === 'todo' ? 'assigned' : item.status
  const claim = { status, assignee_user_id: holderUserId, assignee_name: holderName, updated_at: time }
  updateRow(db, WORK_ITEMS, { project_id: projectId, id: item.id, ...claim })
  return localWorkItemForResourceKey(db, projectId, resourceKey)
}

/**
 * Reads and then writes, so it belongs inside the caller's transaction, or two grants could share
 * a number. The first grant of a resource gets 1, the next 2, even after a release.
 */
function nextFencingToken(db: SqliteDatabase, request: LeaseRequest): number {
  const key = keyOf(request)
  const token = Number(selectRow(db, FENCING, key)?.last_token ?? 0) + 1
  upsertRow(db, FENCING, { ...key, last_token: token })
  return token
}

export function acquireLocalTeamProductionLease(
  db: SqliteDatabase,
  request: LeaseRequest,
  nowMs = Date.now(),
): TeamProductionLeaseGrant {
  const now = isoTime(nowMs)
  const times = { heartbeatAt: now, expiresAt: isoTime(nowMs + TEAM_PRODUCTION_LEASE_TTL_MS) }
  // The claim, the check for a holder, the new token and the row belong together; a failure in one
  // must leave none of them behind.
  return inTransaction(db, () => {
    const workItem = claimWorkItem(db, request, now)
    const { projectId, resourceKey, holderUserId, deviceId } = request
    const existing = readActiveTeamProductionLease(db, projectId, resourceKey, now)
    // The same user on a second device counts as another holder and is refused.
    if (existing && (existing.holderUserId !== holderUserId || existing.deviceId !== deviceId)) {
      return { acquired: false, lease: existing, reason: 'held-by-other', workItem }
    }
    // A holder who asks again only gets more time: id, token and `acquiredAt` stay, so the
    // identity a page already has remains valid. Once the lease has lapsed, even the same holder
    // gets a new id and a higher token.
    const lease: TeamProductionLease = existing
      ? { ...existing, ...times }
      : {
          ...request,
          ...times,
          scope: request.scope ?? 'local',
          leaseId: randomUUID(),
          fencingToken: nextFencingToken(db, request),
          acquiredAt: now,
        }
    upsertRow(db, LEASES, leaseCodec.toRow(lease))
    return { acquired: true, lease, workItem }
  })
}

export function heartbeatLocalTeamProductionLease(
  db: SqliteDatabase,
  identity: LeaseIdentity,
  nowMs = Date.now(),
): TeamProductionLease {
  return inTransaction(db, () => {
    const now = isoTime(nowMs)
    const lease = readActiveTeamProductionLease(db, identity.projectId, identity.resourceKey, now)
    const times = { heartbeatAt: now, expiresAt: isoTime(nowMs + TEAM_PRODUCTION_LEASE_TTL_MS) }
    const row = { ...grantOf(identity), heartbeat_at: times.heartbeatAt, expires_at: times.expiresAt }
    // Two things must hold: the resource has a lease that has not lapsed, and its row bears this
    // id and token. The first keeps a late heartbeat from reviving a lapsed row that nobody has
    // pruned yet.
    if (!lease || !updateRow(db, GRANTS, row)) throw new Error('编辑租约已失效，请保存为个人草稿后重新领取')
    return { ...lease, ...times }
  })
}

/** False when the lease is not the resource's any more. */
export const releaseLocalTeamProductionLease = (db: SqliteDatabase, identity: LeaseIdentity): boolean =>
  deleteRow(db, GRANTS, grantOf(identity))

/** `lease` names the local project. */
export function cacheCloudTeamProductionLease(db: SqliteDatabase, lease: TeamProductionLease): void {
  // Expiry is compared as text, and the cloud may write its times in another way.
  const times = {
    acquiredAt: parseIsoTime(lease.acquiredAt) ?? '',
    heartbeatAt: parseIsoTime(lease.heartbeatAt) ?? '',
    expiresAt: parseIsoTime(lease.expiresAt) ?? '',
  }
  // Takes the place of any row for this resource, a local one included, and marks it as the
  // cloud's whatever scope came with it.
  upsertRow(db, LEASES, leaseCodec.toRow({ ...lease, ...times, scope: 'cloud' }))
}
