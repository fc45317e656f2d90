import { delay, withTimeLimit } from '@shared/async/waits'
import { asRecord, isRecord, parseJson } from '@shared/values'
import { createFileStore } from './file-store'

/** Longer than a model may take for a picture. */
const PATIENCE_MS = 10 * 60_000
const LOOK_AGAIN_MS = 250

function isRunning(pid: unknown): boolean {
  try {
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

export type Handover = ReturnType<typeof createHandover>

/**
 * What a model is making when the cloud ends has been paid for. The old process waits for it, and leaves it in a file to
 * the next cloud, to which everything else belongs by then.
 */
export function createHandover(dataDir?: string) {
  const notes = createFileStore(dataDir, 'handover')
  const making = new Map<string, Promise<unknown>>()
  let announced: Promise<unknown> | undefined

  const toBytes = (note: object) => Buffer.from(JSON.stringify(note))
  const read = async (id: string) => asRecord(parseJson((await notes.read(id))?.toString()))

  return {
    /** Answers nothing when the next cloud gets the outcome. */
    async make<Outcome extends object>(
      id: string,
      work: () => Promise<Outcome>,
      signal: AbortSignal,
    ): Promise<Outcome | undefined> {
      if (announced) return undefined
      async function makeAndLeave() {
        const outcome = await work()
        if (!announced) return outcome
        await announced
        await notes.writePaid(id, toBytes({ outcome }), signal)
      }
      const made = makeAndLeave().finally(() => making.delete(id))
      making.set(id, made)
      return made
    },

    /**
     * What the cloud before this one was making. Answers nothing when that has ended without an outcome. Once this one ends,
     * too, it could no longer keep what comes, and waits for its stop.
     */
    async take<Outcome extends object>(id: string, signal: AbortSignal): Promise<Outcome | undefined> {
      for (;;) {
        const { pid, until } = await read(id)
        const mayCome = Number(until) > Date.now() && isRunning(pid)
        // Once more, since the process may have left it and ended in between.
        const { outcome } = await read(id)
        if (!announced) {
          if (isRecord(outcome)) return outcome as Outcome
          if (!mayCome) return undefined
        }
        await delay(LOOK_AGAIN_MS, signal)
      }
    },

    /** Once the outcome stands in the cloud's state. */
    forget: (id: string) => notes.remove(id),

    /** Tells the next cloud what is still being made here, and answers how much that is. */
    async announce(): Promise<number> {
      const note = toBytes({ pid: process.pid, until: Date.now() + PATIENCE_MS })
      const ids = [...making.keys()]
      announced = Promise.all(ids.map((id) => notes.write(id, note)))
      await announced
      return ids.length
    },

    /** Resolves when all of it is made and left, or has taken too long. */
    async finished(): Promise<void> {
      const all = Promise.allSettled(making.values())
      await withTimeLimit(all, PATIENCE_MS, () => new Error('')).catch(() => {})
    },
  }
}
