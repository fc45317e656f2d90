import { CHINESE_TRACKS } from './chinese-tracks'
import { ORCHESTRAL_TRACKS } from './orchestral-tracks'
import { SHORT_TRACKS } from './short-tracks'

export const BGM_GUIDE_TRACKS = { ...ORCHESTRAL_TRACKS, ...SHORT_TRACKS, ...CHINESE_TRACKS }
