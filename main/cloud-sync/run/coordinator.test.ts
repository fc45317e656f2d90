/*
 * Checks when the coordinator starts runs, in which order, and when it calls a project idle. Fake
 * timers also move Date.now, so each run is noted with its exact millisecond. A run lasts until
 * the test ends it, which lets requests arrive while it is under way.
 */
import { type Deferred, deferred } from '@shared/async/waits'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type CoordinatorOptions, createWorkspaceCloudSyncCoordinator } from './coordinator'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start(options: Partial<CoordinatorOptions> = {}) {
  const began = Date.now()
  /** One entry for each run: "project reason at ms". */
  const runs: string[] = []
  const underWay: Deferred<void>[] = []
  const coordinator = createWorkspaceCloudSyncCoordinator({
    // A run over all projects comes without an id, and is noted as "all".
    run({ projectId = 'all', reason }) {
      runs.push(`${projectId} ${reason} ${Date.now() - began}`)
      underWay.push(deferred())
      return underWay.at(-1)!.promise
    },
    ...options,
  })
  // Ends the run that began first, then lets promises and timers without delay take their turn, so
  // that a following run has already begun.
  const endRun = async () => {
    underWay.shift()?.resolve()
    await vi.advanceTimersByTimeAsync(0)
  }
  return { ...coordinator, runs, endRun }
}

// In the burst the last request comes at 1000, and 2000 of quiet make 3000. In the stream the
// request at 9000 has only 1000 left of the 10000 counted from the first. That run never ends, so
// later edits add no entry.
it.each<[string, Partial<CoordinatorOptions>, number, number, string[]]>([
  ['a burst costs one run', {}, 3, 500, ['p edit2 3000']],
  ['a steady stream is put off by the longest wait at most', {}, 15, 1000, ['p edit9 10000']],
  [
    'the longest wait is never shorter than the quiet time',
    { debounceMs: 5000, maxWaitMs: 1000 },
    1,
    1,
    ['p edit0 5000'],
  ],
])('%s', async (_, options, requests, gapMs, expected) => {
  const { schedule, runs } = start(options)
  for (let index = 0; index < requests; index++) {
    schedule({ projectId: 'p', reason: `edit${index}` })
    await vi.advanceTimersByTimeAsync(gapMs)
  }
  await vi.advanceTimersByTimeAsync(5000)
  expect(runs).toEqual(expected)
})

it('never runs a project twice at once, and once more when it was asked for meanwhile', async () => {
  const { schedule, runs, endRun, isIdle } = start()
  schedule({ projectId: ' p ', reason: 'first', immediate: true })
  await vi.advanceTimersByTimeAsync(0)
  schedule({ projectId: 'p', reason: 'second' })
  // The latest request gives the reason, and one without a reason becomes "scheduled".
  schedule({ projectId: 'p' })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(runs).toEqual(['p first 0'])
  await endRun()
  expect(runs).toEqual(['p first 0', 'p scheduled 20000'])
  await endRun()
  expect(isIdle('p')).toBe(true)
})

it('projects overtake the run over all, and a request that waits for a slot is no second one', async () => {
  const { schedule, runs, endRun, isIdle } = start()
  // Two slots go to a and b. The run over all is ready before c, yet c gets the first free slot.
  for (const projectId of ['a', 'b', undefined, 'c']) schedule({ projectId, reason: 'now', immediate: true })
  await vi.advanceTimersByTimeAsync(0)
  // Its timer still runs when the run of "c" has come and gone.
  schedule({ projectId: 'c', reason: 'later' })
  await endRun()
  await endRun()
  await endRun()
  expect(runs).toEqual(['a now 0', 'b now 0', 'c later 0', 'all now 0'])
  // Nothing is asked for a, but the run over all is still under way and counts for each project.
  expect(isIdle('a')).toBe(false)
  expect(isIdle('c')).toBe(false)
  await endRun()
  await vi.advanceTimersByTimeAsync(2000)
  expect(runs.slice(4)).toEqual(['c later 2000'])
})

it('a flush waits for a fresh run, however it ends, but not for ever', async () => {
  const { flush, endRun, runs, stop, schedule } = start()
  const flushed = flush('p', 100)
  await vi.advanceTimersByTimeAsync(100)
  expect(await flushed).toBe(false)
  // The first run is still under way, so this flush needs its end and one more run, hence two
  // endRun calls.
  const next = flush('p')
  await endRun()
  await endRun()
  expect(await next).toBe(true)
  expect(runs).toHaveLength(2)
  stop()
  schedule({ projectId: 'p', immediate: true })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(runs).toHaveLength(2)
  // After the stop nothing is pending or running, so a flush is done at once without a run.
  expect(await flush('p')).toBe(true)
})
