interface KeyedSerialQueue {
  /** Runs `work` after all earlier work of the same key has ended, however it ended. */
  run<T>(key: string, work: () => T | Promise<T>): Promise<T>
  /** Resolves when the work queued so far has ended. */
  settled(): Promise<void>
}

export function createKeyedSerialQueue(): KeyedSerialQueue {
  const tails = new Map<string, Promise<void>>()
  return {
    run(key, work) {
      const result = (tails.get(key) ?? Promise.resolve()).then(work)
      const forget = () => {
        if (tails.get(key) === tail) tails.delete(key)
      }
      const tail = result.then(forget, forget)
      tails.set(key, tail)
      return result
    },
    async settled() {
      await Promise.all(tails.values())
    },
  }
}
