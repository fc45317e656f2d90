// Pictures stay as they were drawn when the project gets another style. How old they are tells which one they show.
import { nowIso } from '@shared/values'
import { firstWords } from './style-prompts'
import type { VisualStyleProfile } from './types'

type Profile = VisualStyleProfile | null

/** Whatever it is called. */
const lookOf = (profile: Profile) => (profile ? `${profile.renderMode} ${firstWords(profile)}` : '')

/** What comes in the place of `held`. */
export function withFormerStyle(held: Profile, next: VisualStyleProfile): VisualStyleProfile {
  const former = lookOf(held)
  const formerStyles = { ...held?.formerStyles, ...(former !== lookOf(next) && { [nowIso()]: former }) }
  return Object.keys(formerStyles).length > 0 ? { ...next, formerStyles } : next
}

/** False also where nobody knows when it was drawn. */
export function isOfFormerStyle(drawnAt: string | undefined, profile: Profile): boolean {
  const ends = Object.entries(profile?.formerStyles ?? {}).toSorted()
  const [, style] = ends.find(([end]) => drawnAt && drawnAt < end) ?? []
  return style !== undefined && style !== lookOf(profile)
}
