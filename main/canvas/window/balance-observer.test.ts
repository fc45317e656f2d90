import { deferred } from '@shared/async/waits'
import type { CanvasBalanceState } from '@shared/canvas/balance'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { DesktopBalanceObserver } from './balance-observer'

const account = (balance: number) => ({ currency: 'CNY', balance, frozenAmount: 0, totalSpent: 0, mode: 'ENFORCE' })

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

function observe(read = vi.fn<() => Promise<unknown>>(async () => account(10))) {
  const states: CanvasBalanceState[] = []
  const observer = new DesktopBalanceObserver({ read, publish: (state) => states.push(state) })
  onTestFinished(() => observer.stop())
  return { observer, read, states }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('reads once for many signals, once a minute without any, and never while nobody looks', async () => {
  const { observer, read, states } = observe()
  observer.invalidate()
  await pass(100_000)
  expect(read).not.toHaveBeenCalled()

  observer.setActive(true)
  observer.invalidate()
  await pass(749)
  expect(read).not.toHaveBeenCalled()
  await pass(1)
  expect(states.at(-1)).toMatchObject({ snapshot: account(10), loading: false, stale: false })
  expect(states[0]).toEqual({ loading: false, stale: true })
  await pass(60_000)
  expect(read).toHaveBeenCalledTimes(2)

  observer.setActive(false)
  await pass(600_000)
  observer.stop()
  observer.setActive(true)
  await pass(600_000)
  expect(read).toHaveBeenCalledTimes(2)
})

it('keeps the last good balance while readings fail, and asks ever more rarely', async () => {
  const { observer, read, states } = observe()
  observer.setActive(true)
  await pass(750)
  // An amount that cannot be is a failure, too.
  read.mockResolvedValue(account(-1))
  observer.invalidate()
  await pass(750)
  expect(states.at(-1)).toMatchObject({ snapshot: account(10), stale: true, loading: false })

  const calls = () => read.mock.calls.length
  for (const wait of [5000, 10_000, 20_000, 40_000, 60_000, 60_000]) {
    const before = calls()
    await pass(wait - 1)
    expect(calls()).toBe(before)
    await pass(1)
    expect(calls()).toBe(before + 1)
  }
  read.mockResolvedValue(account(8))
  await pass(60_000)
  expect(states.at(-1)).toMatchObject({ snapshot: account(8), stale: false })
})

it('forgets the balance of another account at once, and what is still being read of it', async () => {
  const old = deferred<unknown>()
  const { observer, read, states } = observe(vi.fn(() => old.promise))
  observer.setActive(true)
  await pass(750)
  read.mockResolvedValue(account(3))
  observer.reset()
  expect(states.at(-1)).toEqual({ loading: false, stale: true })
  old.resolve(account(10))
  await pass(750)
  expect(states.flatMap(({ snapshot }) => snapshot?.balance ?? [])).toEqual([3])

  // The window may still be seen beside the one where the author signs in.
  observer.setActive(false)
  observer.reset()
  expect(states.at(-1)).toEqual({ loading: false, stale: true })
})
