import { expect, onTestFinished, test, vi } from 'vitest'
import { EMPTY_BOARD } from '../../board/new-card'
import { createBoardSaver } from './saving'

test('a board is saved while its author writes without a pause', async () => {
  vi.useFakeTimers()
  const save = vi.fn<typeof fetch>(async () => Response.json({}))
  vi.stubGlobal('fetch', save)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const saver = createBoardSaver()
  for (let edit = 0; edit < 20; edit++) {
    saver.note('c1', { content: EMPTY_BOARD })
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(save.mock.calls.length).toBeGreaterThan(2)
})
