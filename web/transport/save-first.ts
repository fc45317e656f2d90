// Before the browser comes to another account or team, all its tabs save under the old one.
import { deferred, delay } from '@shared/async/waits'
import { asRecord } from '@shared/values'

const SAVE_FIRST = 'vq-web:save-first'
/** For a tab that hangs. Once it goes on, it puts aside what it has not saved. */
const PATIENCE_MS = 10_000

export function saveWhenAsked(save: () => Promise<unknown>): () => void {
  const channel = new BroadcastChannel(SAVE_FIRST)
  const closed = deferred()
  // Held as long as the page listens, so that whoever asks knows how many answers will come.
  void navigator.locks.request(SAVE_FIRST, { mode: 'shared' }, () => closed.promise)
  channel.addEventListener('message', async ({ data }) => {
    const { asked } = asRecord(data)
    if (!asked) return
    // What cannot be saved has its banner here, and is put aside.
    await save().catch(() => undefined)
    channel.postMessage({ saved: asked })
  })
  return () => {
    closed.resolve()
    channel.close()
  }
}

/** Settles when every tab has saved. This page is asked like the others. */
export async function saveAllTabs(): Promise<void> {
  const { held = [] } = await navigator.locks.query()
  let awaited = held.filter(({ name }) => name === SAVE_FIRST).length
  if (awaited === 0) return
  const channel = new BroadcastChannel(SAVE_FIRST)
  const asked = crypto.randomUUID()
  const allSaved = deferred()
  channel.addEventListener('message', ({ data }) => {
    if (asRecord(data).saved === asked && --awaited === 0) allSaved.resolve()
  })
  channel.postMessage({ asked })
  await Promise.race([allSaved.promise, delay(PATIENCE_MS)])
  channel.close()
}
