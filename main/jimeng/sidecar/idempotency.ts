const MAX_IDEMPOTENT_CACHE = 500

const recentIdempotencyKeys = new Map<string, string>()

/** The submit id that the key had before, or nothing when it is new. */
export function registerIdempotency(key: string, submitId: string): string | undefined {
  const earlier = recentIdempotencyKeys.get(key)
  if (earlier) return earlier
  recentIdempotencyKeys.set(key, submitId)
  if (recentIdempotencyKeys.size > MAX_IDEMPOTENT_CACHE) {
    const [oldest] = recentIdempotencyKeys.keys()
    recentIdempotencyKeys.delete(oldest!)
  }
  return undefined
}
