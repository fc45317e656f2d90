import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp } from 'vue'
import { describeRendererError, installRendererErrorReporting } from './error-reporting'

test.each([
  [Object.assign(new TypeError('第一章的正文'), { code: 'E_1.A' }), { name: 'TypeError', code: 'E_1.A' }],
  [{ name: 'bad-name', code: 'lower' }, { name: 'Error' }],
  ['第一章的正文', { name: 'Error' }],
])('nothing but a plain name and code is reported (%#)', (error, expected) => {
  expect(describeRendererError('renderer-error', error)).toEqual({ kind: 'renderer-error', ...expected })
})

test('at most ten reports leave the page in a minute', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const reportRendererError = vi.fn().mockRejectedValue(new Error('gone'))
  installFakeBridge({ reportRendererError })
  installRendererErrorReporting(createApp({}))
  const fail = () => window.dispatchEvent(new Event('unhandledrejection'))

  window.dispatchEvent(
    new ErrorEvent('error', { message: 'ResizeObserver loop completed with undelivered notifications.' }),
  )
  expect(reportRendererError).not.toHaveBeenCalled()
  for (let i = 0; i < 11; i++) fail()
  expect(reportRendererError).toHaveBeenCalledTimes(10)
  vi.advanceTimersByTime(60_000)
  fail()
  expect(reportRendererError).toHaveBeenCalledTimes(11)
})
