import { deferred } from '@shared/async/waits'
import type { ImageOwner } from '@shared/images/types'

/** All tabs of a browser share their locks. */
const lockOf = ({ projectId, entityId }: ImageOwner) => `vq-portrait:${projectId}:${entityId}`

const hasLocks = () => 'locks' in navigator

/** Tells other tabs that a picture of `owner` is on its way, until the returned function is called. */
export function holdPortrait(owner: ImageOwner): () => void {
  const end = deferred()
  if (hasLocks()) void navigator.locks.request(lockOf(owner), { mode: 'shared' }, () => end.promise)
  return () => end.resolve()
}

/** Waits for the picture that another tab has ordered. Answers whether there was one. */
export async function untilDrawnElsewhere(owner: ImageOwner, stopped: Promise<void>): Promise<boolean> {
  const { held = [] } = hasLocks() ? await navigator.locks.query() : {}
  if (!held.some(({ name }) => name === lockOf(owner))) return false
  const waiting = new AbortController()
  const ended = navigator.locks.request(lockOf(owner), { signal: waiting.signal }, () => {}).catch(() => {})
  await Promise.race([stopped, ended])
  waiting.abort()
  return true
}
