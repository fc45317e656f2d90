// How much of a request a module's references take, which decides what may share a focused batch.
import type { StoryboardRouteId } from './types'

/** A segment that uses one of these is made alone. */
export const SOLO_FOCUSED_MODULE_IDS: ReadonlySet<StoryboardRouteId> = new Set([
  'action-montage',
  'pixel-game',
  'ability-transform',
  'toon-slapstick-pack',
  'chase-stealth-tension',
  'high-density-montage',
  'parallel-crosscut',
])

/** Their segments have less room for speech. */
export const STORYBOARD_DIALOGUE_CONSTRAINED_MODULES = SOLO_FOCUSED_MODULE_IDS

export const HEAVY_FOCUSED_MODULE_IDS: ReadonlySet<StoryboardRouteId> = new Set([
  ...SOLO_FOCUSED_MODULE_IDS,
  'emotion-impact',
  'micro-expression-acting',
  'dialogue-subtext-acting',
  'spatial-blocking-protocol',
  'hero-moment',
  'public-channel',
  'xianxia-cultivation',
  'private-chat',
  'system-interface',
  'inner-theater',
  'flashback',
  'identity-reveal',
  'mind-read',
  'barrage-system',
  'rule-anomaly',
  'aura-suppression',
  'resource-search',
  'romantic-tension',
  'dramatic-irony-suspense',
  'sound-bridge-counterpoint',
  'creative-pov-transition',
  'deadpan-whiplash-acting',
] as const)
