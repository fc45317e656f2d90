import { expect, onTestFinished, test, vi } from 'vitest'
import { EMPTY_BOARD } from '../../board/new-card'
import { createBoardSaver } from './saving'

function startSaver(save: typeof fetch) {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', save)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  return createBoardSaver()
}

test('a board is saved while its author writes without a pause', async () => {
  const save = vi.fn<typeof fetch>(async () => Response.json({}))
  const saver = startSaver(save)
  for (let edit = 0; edit < 20; edit++) {
    saver.note('c1', { content: EMPTY_BOARD })
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(save.mock.calls.length).toBeGreaterThan(2)
})

test('whoever waits for what is on the board does not wait for an answer that is still being written there', async () => {
  const withDraft = (draft: string) => ({ content: { ...EMPTY_BOARD, draft } })
  let written = 0
  const save = vi.fn<typeof fetch>(async () => {
    if (++written < 50) saver.note('c1', withDraft(`${written}`))
    return Response.json({})
  })
  const saver = startSaver(save)
  saver.note('c1', withDraft('begun'))
  void saver.flush()
  saver.note('c1', withDraft('asked for'))
  expect(await saver.flush()).toBe(true)
  expect(save).toHaveBeenCalledTimes(2)
  await vi.runAllTimersAsync()
  expect(saver.unsaved()).toEqual([])
  expect(saver.state.value).toBe('saved')
})

test('the state before a large edit is kept once, however long an answer is written after it', async () => {
  const paths: string[] = []
  const save = vi.fn<typeof fetch>(async (path) => {
    if (paths.push(String(path)) < 5) saver.note('c1', { content: { ...EMPTY_BOARD } })
    return Response.json({}, { status: paths.length === 1 ? 500 : 200 })
  })
  const saver = startSaver(save)
  saver.note('c1', { content: EMPTY_BOARD, keep: true })
  await vi.runAllTimersAsync()
  expect(paths.map((path) => path.includes('keep'))).toEqual([true, true, false, false, false])
})
