import { deferred } from '@shared/async/waits'
import { recordList } from '@shared/values'
import type { RecordedRequest } from './recorder'

/** The ways in which an answer can go wrong on demand. */
export interface Delivery {
  /** Answers this status instead, with `body` (text, bytes, or a value sent as JSON) or a message of its own. */
  status?: number
  body?: unknown
  headers?: Record<string, string>
  /** Closes the connection: before the request is handled, after it was handled, or in the middle of the body. */
  close?: 'at-once' | 'before-answer' | 'in-body'
  /** Falls silent: before the request is handled ('headers'), after it was handled ('answer'), or in the body. */
  stall?: 'headers' | 'answer' | 'body'
  /** Ends the stall. Without it the stall lasts until the client leaves. */
  until?: Promise<unknown>
  /** How many chunks go out before a stall or a cut in the body; one by default. */
  afterChunks?: number
  chunkDelayMs?: number
  /** Leaves the connection open after the last chunk. */
  keepOpen?: boolean
}

export interface Fault extends Delivery {
  /** Hits only paths that begin like this. */
  path?: string
  /** Hits only writing requests of this task type. */
  taskType?: string
  /** Hits only what brings records of this type, as an older cloud refuses them. */
  entityType?: string
  /** How many requests it hits; one by default, `Infinity` for all. */
  times?: number
}

interface FaultHandle {
  /** Lets stalled answers go on, and spares later requests. */
  release(): void
}

export function createFaults() {
  const pending = new Set<Fault & { times: number }>()

  function add(fault: Fault): FaultHandle {
    const { promise: released, resolve: resume } = deferred()
    const entry = { ...fault, times: fault.times ?? 1, until: Promise.race([released, fault.until ?? released]) }
    pending.add(entry)
    return {
      release() {
        pending.delete(entry)
        resume()
      },
    }
  }

  function take({ path, taskType, body }: RecordedRequest): Delivery {
    const brings = (type: string) => recordList(body.changes).some(({ entityType }) => entityType === type)
    for (const fault of pending) {
      if (!path.startsWith(fault.path ?? '') || (fault.taskType && fault.taskType !== taskType)) continue
      if (fault.entityType && !brings(fault.entityType)) continue
      if (--fault.times <= 0) pending.delete(fault)
      return fault
    }
    return {}
  }

  return { add, take }
}
