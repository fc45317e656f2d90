import { nearestWithin } from '@shared/ai/context-budget'

/** A turn may ask for several lists, and many models take no more than 128k tokens in all. */
const LIST_LENGTH = 24_000

/** The lines around `place` that a model has room for; a long novel has thousands. */
export function listWithin(lines: string[], place: number): string {
  const shown = nearestWithin(lines, Math.max(0, place), LIST_LENGTH)
  const left = lines.length - shown.length
  return [...shown, ...(left > 0 ? [`...(${left} more are not listed. Search for them by name.)`] : [])].join('\n')
}
