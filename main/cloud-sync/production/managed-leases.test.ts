/*
 * Drives `createManagedLeases` through a fake clock and a mocked cloud. `open` builds both and
 * records what the cloud was sent and which events came out. A test replaces single answers of the
 * cloud, moves the clock to the next renewal, and then compares the recorded batches and events
 * with what it expects.
 */
import { deferred } from '@shared/async/waits'
import type { TeamProductionLease, TeamProductionLeaseGrant } from '@shared/cloud-sync/production'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createManagedLeases } from './managed-leases'

// Renewals hang on `setTimeout` and expiry on `Date.now()`. Both have to follow the same fake
// clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Must equal the interval in the module, which does not export it.
 */
const RENEWAL_MS = 20_000

/**
 * Two leases of one project need different resource keys, or the second takes the entry of the
 * first. The expiry lies 90 seconds ahead, so an early failure leads to a retry and not to a new
 * acquisition.
 */
const lease = (leaseId: string, resourceKey = 'asset:character:hero:images'): TeamProductionLease => ({
  projectId: 'p1',
  resourceKey,
  leaseId,
  holderUserId: 'u1',
  holderName: '甲',
  deviceId: 'd1',
  fencingToken: 1,
  acquiredAt: '',
  heartbeatAt: '',
  expiresAt: new Date(Date.now() + 90_000).toISOString(),
  scope: 'cloud',
})

function open() {
  // Unless a test says otherwise, the cloud renews whatever it is sent and grants a lease called
  // `new`.
  const production = {
    acquireCloudTeamProductionLease: vi.fn(async (): Promise<TeamProductionLeaseGrant> => {
      return { acquired: true, lease: lease('new') }
    }),
    heartbeatCloudTeamProductionLeasesBatch: vi.fn(async (_: string, leases: readonly object[]) => {
      return { leases: leases as TeamProductionLease[], lost: [] }
    }),
    releaseCloudTeamProductionLease: vi.fn(async () => {}),
  }
  const events: object[] = []
  const managed = createManagedLeases({
    production,
    cacheLease() {},
    emitLeaseChanged: (_, payload) => void events.push(payload),
  })
  const batches = () =>
    production.heartbeatCloudTeamProductionLeasesBatch.mock.calls.map(([, leases]) =>
      leases.map((sent) => Reflect.get(sent, 'leaseId')),
    )
  return { production, managed, events, batches }
}

it('one request renews all leases of a cloud project, and one that came during it has its turn after it', async () => {
  const { production, managed, batches } = open()
  // Both use the same resource key but belong to different local projects, so they are two
  // entries. Their common cloud project puts them in one batch.
  managed.manageCloudLease('p1', 'cloud', lease('a'))
  managed.manageCloudLease('p2', 'cloud', lease('b'))
  const answer = deferred<{ leases: TeamProductionLease[]; lost: [] }>()
  production.heartbeatCloudTeamProductionLeasesBatch.mockReturnValueOnce(answer.promise)
  await vi.advanceTimersByTimeAsync(RENEWAL_MS)
  // Its own turn comes at 40 seconds, while the first batch is still unanswered, and sends
  // nothing. The end of that batch gives it a new turn, so all three go out together at 60.
  managed.manageCloudLease('p1', 'cloud', lease('c', 'review:c1'))
  await vi.advanceTimersByTimeAsync(RENEWAL_MS)
  answer.resolve({ leases: [lease('a'), lease('b')], lost: [] })
  await vi.advanceTimersByTimeAsync(RENEWAL_MS)
  expect(batches()).toEqual([
    ['a', 'b'],
    ['a', 'b', 'c'],
  ])
})

it('a board that is read all the time puts no renewal off', async () => {
  const { managed, batches } = open()
  // Reads at 0, 5, 10, 15 and 20 seconds, with the clock ending at 25. Had each read restarted the
  // wait, nothing would have been sent by then.
  for (let read = 0; read < 5; read++) {
    managed.manageCloudLease('p1', 'cloud', lease('a'))
    await vi.advanceTimersByTimeAsync(RENEWAL_MS / 4)
  }
  expect(batches()).toEqual([['a']])
})

it('a lost connection is reported once, and so is its return', async () => {
  const { production, managed, events } = open()
  managed.manageCloudLease('p1', 'cloud', lease('a'))
  const cut = new Error('cut')
  production.heartbeatCloudTeamProductionLeasesBatch.mockRejectedValueOnce(cut).mockRejectedValueOnce(cut)
  // Attempts at 20 and 24 seconds fail and the one at 28 succeeds. The second failure finds the
  // entry already reconnecting and emits nothing.
  await vi.advanceTimersByTimeAsync(RENEWAL_MS + 2 * 4000)
  expect(events).toMatchObject([{ state: 'reconnecting' }, { state: 'reacquired', lease: { leaseId: 'a' } }])
})

it.each<[string, TeamProductionLeaseGrant, object]>([
  ['free', { acquired: true, lease: lease('new') }, { state: 'reacquired', lease: { leaseId: 'new' } }],
  ['taken', { acquired: false, lease: lease('theirs') }, { state: 'lost', error: '编辑租约已被其他成员接手' }],
])('a lease that the cloud ended is acquired anew while the resource is %s', async (_, grant, event) => {
  const { production, managed, events } = open()
  managed.manageCloudLease('p1', 'cloud', lease('a'))
  // The batch succeeds but does not name the lease, which is how the cloud says that it has ended.
  production.heartbeatCloudTeamProductionLeasesBatch.mockResolvedValueOnce({ leases: [], lost: [] })
  production.acquireCloudTeamProductionLease.mockResolvedValueOnce(grant)
  await vi.advanceTimersByTimeAsync(RENEWAL_MS)
  expect(events).toMatchObject([event])
})

it('a released lease never comes back, whatever was under way', async () => {
  const { production, managed, events, batches } = open()
  managed.manageCloudLease('p1', 'cloud', lease('a'))
  production.heartbeatCloudTeamProductionLeasesBatch.mockResolvedValueOnce({ leases: [], lost: [] })
  const answer = deferred<TeamProductionLeaseGrant>()
  production.acquireCloudTeamProductionLease.mockReturnValueOnce(answer.promise)
  await vi.advanceTimersByTimeAsync(RENEWAL_MS)
  // The acquisition is still waiting here, so its grant arrives for an entry that is no longer
  // managed.
  managed.endManagedLease('p1', lease('a'))
  answer.resolve({ acquired: true, lease: lease('won') })
  // A board that was read before the release still lists it.
  managed.manageCloudLease('p1', 'cloud', lease('a'))
  await vi.advanceTimersByTimeAsync(3 * RENEWAL_MS)
  // The late grant is given back, as nobody would ever end it. `a` is missing from the calls
  // because `endManagedLease` leaves its release to the caller.
  expect(production.releaseCloudTeamProductionLease.mock.calls).toMatchObject([[{ lease: { leaseId: 'won' } }]])
  // The only batch is the one from before the release, though three more intervals have passed.
  expect([batches().length, events]).toEqual([1, []])
})
