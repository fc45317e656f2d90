import { deferred } from '@shared/async/waits'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { apiError } from './errors'
import { watchLease } from './lease'

const START = Date.parse('2026-12-27T00:00:00.000Z')
const at = (ms: number) => new Date(START + ms).toISOString()

beforeEach(() => void vi.useFakeTimers({ now: START }))
afterEach(() => void vi.useRealTimers())

function watch(leaseMs: number, sendRequest: () => Promise<unknown>, now = () => Date.now()) {
  const onRenewed = vi.fn()
  const onLost = vi.fn()
  const request = vi.fn(sendRequest)
  return {
    lease: watchLease({ leaseUntil: at(leaseMs), now, sendRequest: request, onRenewed, onLost }),
    request,
    onRenewed,
    onLost,
  }
}

it('keeps a short lease through a failure, with few heartbeats', async () => {
  let fails = false
  const { lease, request, onLost } = watch(3000, async () => {
    fails = !fails && request.mock.calls.length === 4
    if (fails) throw apiError('HTTP 500', { status: 500 })
    return { leaseUntil: new Date(Date.now() + 3000).toISOString() }
  })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(onLost).not.toHaveBeenCalled()
  expect(request.mock.calls.length).toBeLessThan(15)
  lease.stopHeartbeat()
  expect(vi.getTimerCount()).toBe(0)
})

it('takes more time from every answer, also from a late one, but never less', async () => {
  const first = deferred<unknown>()
  const answers = [first.promise, Promise.resolve({ leaseUntil: at(500) }), Promise.resolve({ leaseUntil: 'soon' })]
  const { request, onRenewed, onLost } = watch(2000, () => answers.shift() ?? deferred().promise)
  await vi.advanceTimersByTimeAsync(1600)
  expect(request).toHaveBeenCalledTimes(3)
  expect(onRenewed).not.toHaveBeenCalled()
  first.resolve({ leaseUntil: '2026-12-27T00:01:00Z' })
  await vi.advanceTimersByTimeAsync(14_900)
  expect(onRenewed.mock.calls).toEqual([['2026-12-27T00:01:00Z', 1]])
  expect(request).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(43_400)
  expect(onLost).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(200)
  expect(onLost).toHaveBeenCalledExactlyOnceWith(
    'lease_expired',
    new Error('The external job lease expired before renewal'),
  )
  expect(vi.getTimerCount()).toBe(0)
})

it('goes by the clock of the backend as soon as it is known', async () => {
  // This machine is ten minutes ahead.
  let lead = 600_000
  const renew = async () => {
    lead = 0
    return { leaseUntil: new Date(Date.now() + 60_000).toISOString() }
  }
  const { request, onLost } = watch(60_000, renew, () => Date.now() + lead)
  await vi.advanceTimersByTimeAsync(100_000)
  expect(onLost).not.toHaveBeenCalled()
  expect(request.mock.calls.length).toBeLessThan(9)
})

it('gives up at once when somebody else holds the job, and says nothing after it was stopped', async () => {
  const refusal = apiError('taken', { status: 409, code: 'LEASE_SUPERSEDED' })
  const superseded = watch(60_000, async () => Promise.reject(refusal))
  const stopped = watch(1000, async () => Promise.reject(refusal))
  stopped.lease.stopHeartbeat()
  await vi.advanceTimersByTimeAsync(100_000)
  expect(superseded.onLost.mock.calls).toEqual([['lease_superseded', refusal]])
  expect(superseded.request).toHaveBeenCalledOnce()
  expect(stopped.onLost).not.toHaveBeenCalled()
})
