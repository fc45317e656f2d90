import { delay } from '@shared/async/waits'
import { onScopeDispose, watch } from 'vue'
import type { useVideoArchives } from './use-video-archives'

const BUSY_MS = 3000
const QUIET_MS = 15_000

/** Keeps what the page shows current until the page is left. The next wait begins when the last answer has come. */
export function usePolling(library: ReturnType<typeof useVideoArchives>): void {
  const wait = () => (library.selectedArchiveId && library.runningCount > 0 ? BUSY_MS : QUIET_MS)
  let pause = new AbortController()
  let isGone = false

  async function poll(): Promise<void> {
    while (!isGone) {
      pause = new AbortController()
      const isOver = await delay(wait(), pause.signal).then(
        () => true,
        () => false,
      )
      if (isOver) await (library.selectedArchiveId ? library.refreshJobs() : library.loadArchives())
    }
  }

  // Another archive, or the first job under way, is not left waiting for the end of a long pause.
  watch([() => library.selectedArchiveId, wait], () => pause.abort())
  onScopeDispose(() => {
    isGone = true
    pause.abort()
  })
  void poll()
}
