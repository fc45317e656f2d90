import { deferred } from '@shared/async/waits'
import { afterEach, beforeEach, type Mock, vi } from 'vitest'

export function useFakeClock(): void {
  beforeEach(() => {
    vi.useFakeTimers()
    // Failed saves are logged on purpose.
    vi.spyOn(console, 'error').mockImplementation(() => {})
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })
}

export const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** Lets every debounce but the autosave run out, and what it starts. */
export const settle = () => pass(10_000)

/** The host serves the next request at once, but its answer arrives only when the returned function is called. */
export function delayNextAnswer<Request, Answer>(member: Mock<(request: Request) => Promise<Answer>>): () => void {
  const serve = member.getMockImplementation()!
  const released = deferred()
  member.mockImplementationOnce(async (request) => {
    const answer = await serve(request)
    await released.promise
    return answer
  })
  return released.resolve
}
