/*
 * Checks that starting a login claims its window at once, before the backend has answered, and
 * then either sends that window to the login page or closes it.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createWebContext } from './core/context'
import { createFeishuMembers } from './feishu'

const PAGE = 'https://login.example/authorize'

it.each([
  [200, { success: true, result: { authRequestId: 'r1', authorizeUrl: PAGE } }, [PAGE], 0],
  [200, { success: true, result: { authRequestId: 'r1' } }, [], 1],
  [500, { success: false, error: '故障' }, [], 1],
])('takes the window for a login in the click itself: %i %j', async (status, body, shown, closed) => {
  const opened = { opener: window, close: vi.fn(), location: { replace: vi.fn() } }
  const open = vi.spyOn(window, 'open').mockReturnValue(opened as unknown as Window)
  onTestFinished(() => void vi.restoreAllMocks())
  const fetchImpl = vi.fn(async () => Response.json(body, { status }))
  const starting = createFeishuMembers(createWebContext({ fetchImpl })).startFeishuAuth({ projectId: 'p1' })
  // No await stands before this check, so it passes only if the window was opened while the click
  // was still being handled.
  expect(open).toHaveBeenCalledOnce()
  expect((await starting).success).toBe(shown.length > 0)
  expect(opened.location.replace.mock.calls.flat()).toEqual(shown)
  // The opener is cut in each case, also where the window ends up closed.
  expect([opened.opener, opened.close.mock.calls.length]).toEqual([null, closed])
})
