export const GENRE_IDS = [
  'two_world_survival_business',
  'farming_business_family',
  'family_ethics',
  'regret_romance',
  'sweet_marriage',
  'rebirth_revenge',
  'male_power_fantasy',
  'suspense_thriller',
  'court_palace',
  'system_fantasy',
  'workplace_industry',
  'general_short_drama',
] as const
export type GenreId = (typeof GENRE_IDS)[number]

export const FALLBACK_GENRE_ID = 'general_short_drama'

/** One step of a genre's structure, and the words by which an episode shows it. */
export interface SignalGroup {
  id: string
  label: string
  signals: readonly string[]
}

export interface GenreQualityProfile {
  genreId: GenreId
  label: string
  /** A mention of one of these words, unless negated, selects the profile. */
  aliases: readonly string[]
  audiencePromise: string
  openingEngines: readonly string[]
  coreObstacleTypes: readonly string[]
  rewardUnits: readonly string[]
  hookTypes: readonly string[]
  episodeMustHave: readonly string[]
  hardFailSignals: readonly string[]
  auditRubric: { softQuestions: readonly string[] }
  deterministicChecks: {
    structureChain: readonly string[]
    /** An episode that shows half of them is plainly of its genre. One that does not may be so in other words. */
    signalGroups: readonly SignalGroup[]
  }
}

export interface GenreEmotionRhythmBaseline {
  primaryEmotion: string
  rhythmPattern: string
  lowPointAllowance: string
  phaseGoal: string
}
