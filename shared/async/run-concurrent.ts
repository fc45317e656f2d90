/** Works through the items in order, at most `limit` at a time. A failure that escapes the worker ends the call. */
export async function runConcurrent<Item>(
  items: readonly Item[],
  limit: number,
  worker: (item: Item) => Promise<unknown>,
  shouldStop: () => boolean = () => false,
): Promise<void> {
  const queue = items.values()
  async function runner(): Promise<void> {
    for (const item of queue) {
      if (shouldStop()) return
      await worker(item)
    }
  }
  await Promise.all(Array.from({ length: Math.max(1, Math.min(limit, items.length)) }, runner))
}
