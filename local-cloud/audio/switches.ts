import { createHold } from '../hold'
import type { Speaker, SpeechOrder } from './speaker'

/** The same speaker, counted. Speech goes with the answer, and nothing of it is kept. */
export function withSpeechSwitches(speaker: Speaker) {
  const { hold, passed } = createHold()
  const switches = {
    /** How many texts were spoken, or begun: what the maker's cloud would bill. */
    billed: 0,
    hold,
  }

  async function speak(order: SpeechOrder, signal: AbortSignal): Promise<Buffer> {
    switches.billed++
    await passed(signal)
    return speaker.speak(order, signal)
  }

  return { ...speaker, speak, switches }
}
