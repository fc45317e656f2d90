import { useAppStore } from '@renderer/store'
import { delay } from '@shared/async/waits'

const SKIPPED_SAVE_PAUSE_MS = 500
const SKIPPED_SAVE_RETRIES = 3

/**
 * Saves the workspace now, and fails unless it is on disk. A save is skipped while the host holds a newer workspace;
 * the store lays its changes over that as soon as it arrives, so only a little patience is needed.
 */
export async function persistResults(failureText: string): Promise<void> {
  const store = useAppStore()
  let saved = await store.persistWorkspace()
  for (let retry = 0; saved.skipped && retry < SKIPPED_SAVE_RETRIES; retry++) {
    await delay(SKIPPED_SAVE_PAUSE_MS)
    saved = await store.persistWorkspace()
  }
  if (!saved.success) throw new Error(saved.error || failureText)
}
