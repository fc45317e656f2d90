import type { Failure } from '@shared/channels'
import { errorMessage } from '@shared/values'

/** Ends work whose answer arrives after a reset, before it can touch the state of the next account. */
class Superseded extends Error {}

type Unanswered = Failure & { unanswered: true }

export type HostLink = ReturnType<typeof createHostLink>

export function createHostLink() {
  let epoch = 0

  return {
    /** Sends at once. A request that throws is told like a refusal, marked `unanswered`. */
    async ask<Answer>(send: () => Promise<Answer>): Promise<Answer | Unanswered> {
      const started = epoch
      let answer: Answer | Unanswered
      try {
        answer = await send()
      } catch (error) {
        answer = { success: false, error: errorMessage(error), unanswered: true }
      }
      if (started !== epoch) throw new Superseded()
      return answer
    },
    reset(): void {
      epoch += 1
    },
  }
}

export function unlessSuperseded<T>(work: Promise<T>, otherwise: T): Promise<T> {
  return work.catch((error) => {
    if (error instanceof Superseded) return otherwise
    throw error
  })
}
