import { COMEBACK } from './genres/comeback'
import { COMEDY } from './genres/comedy'
import { FAMILY } from './genres/family'
import { FANTASY } from './genres/fantasy'
import { MYSTERY } from './genres/mystery'
import { PALACE } from './genres/palace'
import { REVENGE } from './genres/revenge'
import { ROMANCE } from './genres/romance'

export const BGM_GUIDE_UPDATED_AT = '2026-10-29'

export const BGM_GUIDE_GENRES = [COMEBACK, ROMANCE, REVENGE, PALACE, MYSTERY, FAMILY, FANTASY, COMEDY]
