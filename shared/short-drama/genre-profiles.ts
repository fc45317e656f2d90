import type { GenreQualityProfile } from './genre-types'
import { COURT, POWER_FANTASY, REBIRTH_REVENGE } from './genres/contests'
import { GENERAL } from './genres/general'
import { FARMING, TWO_WORLDS, WORKPLACE } from './genres/livelihood'
import { SUSPENSE, SYSTEM_FANTASY } from './genres/mysteries'
import { FAMILY_ETHICS, REGRET_ROMANCE, SWEET_MARRIAGE } from './genres/relationships'

/**
 * Where a text names two genres, the earlier one wins: what an episode is made of (a trade, a marriage, a court)
 * stands before the devices that any story can borrow (rebirth, a system). Aliases are also looked for in episode
 * summaries, so everyday words such as 系统, 离婚 or 经营 are none.
 */
export const GENRE_QUALITY_PROFILES: readonly [GenreQualityProfile, ...GenreQualityProfile[]] = [
  TWO_WORLDS,
  FARMING,
  FAMILY_ETHICS,
  REGRET_ROMANCE,
  SWEET_MARRIAGE,
  POWER_FANTASY,
  SUSPENSE,
  COURT,
  REBIRTH_REVENGE,
  SYSTEM_FANTASY,
  WORKPLACE,
  GENERAL,
]
