/*
 * Trims the names in an unknown value and drops ids whose name is then empty, so every result is
 * non-empty.
 */
import { asRecord, trimmedText } from '../values'
import type { VolumeTitles } from './wire'

/** Names that came from elsewhere. */
export function readVolumeTitles(value: unknown): VolumeTitles {
  const titles = Object.entries(asRecord(value)).map(([id, title]) => [id, trimmedText(title)] as const)
  return Object.fromEntries(titles.filter(([, title]) => title))
}
