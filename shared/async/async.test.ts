import { expect, onTestFinished, test, vi } from 'vitest'
import { createGate } from './gate'
import { retry } from './retry'
import { createKeyedSerialQueue } from './serial-queue'
import { abortable, deferred, delay, startLimit } from './waits'

test('a queue keeps the order of one key through a failure and lets other keys pass', async () => {
  const queue = createKeyedSerialQueue()
  const held = deferred()
  const order: string[] = []
  const first = queue.run('a', () => held.promise)
  void queue.run('a', () => order.push('a'))
  await queue.run('b', () => order.push('b'))
  held.reject(new Error('broken'))
  await expect(first).rejects.toThrow('broken')
  await queue.settled()
  expect(order).toEqual(['b', 'a'])
})

test('a gate hands its slot to the oldest waiter that still wants it, once', async () => {
  const gate = createGate(1)
  const release = await gate.acquire()
  const leaving = new AbortController()
  const left = gate.acquire(leaving.signal)
  const second = gate.acquire()
  leaving.abort(new Error('left'))
  await expect(left).rejects.toThrow('left')

  release()
  release()
  let newcomerRan = false
  const newcomer = gate.run(() => (newcomerRan = true))
  const releaseSecond = await second
  expect(newcomerRan).toBe(false)
  releaseSecond()
  await expect(newcomer).resolves.toBe(true)
})

test('waits end with the reason of their signal', async () => {
  const stop = new AbortController()
  const waits = [delay(1e9, stop.signal), abortable(deferred().promise, stop.signal)]
  stop.abort('stopped')
  waits.push(delay(1e9, stop.signal), abortable(deferred().promise, stop.signal))
  for (const wait of waits) await expect(wait).rejects.toBe('stopped')
})

test('only passing failures are tried again, as often as there are pauses, and never after a stop', async () => {
  const stop = new AbortController()
  const fail = (attempt: number, isLast: boolean) => Promise.reject(new Error(`${attempt} ${isLast}`))
  const isPassing = (error: unknown) => String(error) !== 'Error: 1 false'
  await expect(retry(fail, { pauses: [1, 1] })).rejects.toThrow('2 true')
  await expect(retry(fail, { pauses: [1, 1], isPassing })).rejects.toThrow('1 false')
  const stopped = retry(fail, { pauses: [1e9], signal: stop.signal })
  stop.abort('stopped')
  await expect(stopped).rejects.toBe('stopped')
})

test('a limit passes over the hours in which the machine slept, and starts anew only while it lasts', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const expire = vi.fn()
  const limit = startLimit(300_000, expire)
  await vi.advanceTimersByTimeAsync(60_000)
  vi.setSystemTime(Date.now() + 3_600_000)
  await vi.advanceTimersByTimeAsync(120_000)
  expect(expire).not.toHaveBeenCalled()
  limit.restart()
  await vi.advanceTimersByTimeAsync(299_999)
  expect(expire).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  limit.restart()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(expire).toHaveBeenCalledTimes(1)
})
