type AssetInvalidation = 'refresh' | 'access-lost'

type Listener = (projectId: string, reason: AssetInvalidation) => void

const listeners = new Set<Listener>()

/** In a browser: a project's pictures in the team's cloud must be read again, or can no longer be read. */
export function subscribeWebAssetInvalidations(listener: Listener): () => void {
  const entry: Listener = (...news) => listener(...news)
  listeners.add(entry)
  return () => listeners.delete(entry)
}

/** `isCurrent` is asked before each listener: one of them may end what the news comes from. */
export function notifyWebAssetInvalidation(
  projectId: string,
  isCurrent: () => boolean,
  reason: AssetInvalidation = 'refresh',
): void {
  for (const listener of [...listeners]) {
    if (!isCurrent()) return
    if (!listeners.has(listener)) continue
    try {
      listener(projectId, reason)
    } catch (error) {
      console.error('Web asset invalidation listener failed', error)
    }
  }
}
