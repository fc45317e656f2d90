import { abortable, deferred } from '@shared/async/waits'
import type { Speaker, SpeechOrder } from './speaker'

interface SpeechSwitches {
  /** How many texts were spoken, or begun: what the maker's cloud would bill. */
  billed: number
  /** Keeps the answers unspoken that are asked for from now on, until the returned function is called. */
  hold(): () => void
}

/** The same speaker, counted. Speech goes with the answer, and nothing of it is kept. */
export function withSpeechSwitches(speaker: Speaker): Speaker & { switches: SpeechSwitches } {
  let held = Promise.resolve()
  const switches: SpeechSwitches = {
    billed: 0,
    hold() {
      const { promise, resolve } = deferred()
      held = promise
      return resolve
    },
  }

  async function speak(order: SpeechOrder, signal: AbortSignal): Promise<Buffer> {
    switches.billed++
    await abortable(held, signal)
    return speaker.speak(order, signal)
  }

  return { ...speaker, speak, switches }
}
