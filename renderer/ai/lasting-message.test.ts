import { expect, onTestFinished, test, vi } from 'vitest'
import { showUntilRead } from './lasting-message'

test('what happened while the author was away is still shown on return, and goes once it was read', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const destroy = vi.fn()
  showUntilRead(vi.fn().mockReturnValue({ destroy }))
  vi.advanceTimersByTime(3_600_000)
  expect(destroy).not.toHaveBeenCalled()
  document.dispatchEvent(new Event('pointermove'))
  expect(destroy).not.toHaveBeenCalled()
  vi.runAllTimers()
  expect(destroy).toHaveBeenCalledOnce()
})
