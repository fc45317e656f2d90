import { nearestWithin } from '@shared/ai/context-budget'

/** A turn may ask for several lists, and many models take no more than 128k tokens in all. */
const LIST_LENGTH = 24_000
/** For the heading, and for what is said of the lines that are left out. */
const NOTE_LENGTH = 100

/** The lines around `place` that a model has room for; a long novel has thousands. */
export function listWithin(lines: string[], place: number, room = LIST_LENGTH): string {
  const shown = nearestWithin(lines, Math.max(0, place), Math.min(room - NOTE_LENGTH, LIST_LENGTH))
  const left = lines.length - shown.length
  return [...shown, ...(left > 0 ? [`...(${left} more are not listed. Search for them by name.)`] : [])].join('\n')
}
