import { choice } from '@shared/values'
import { STORYBOARD_DURATIONS } from './catalog'
import type { StoryboardDuration, StoryboardShotPacing } from './types'

export interface StoryboardShotPacingLimits {
  isFastCut: boolean
  isLongTake: boolean
  isActingLongTake: boolean
  /** Seconds of one shot; `minShotSec` and `maxShotSec` hold the same two values. */
  minDuration: number
  maxDuration: number
  minShotSec: number
  maxShotSec: number
  step?: 0.5
  minShots: number
  maxShots: number
}

/** Budgets of one segment, in spoken characters. */
export interface StoryboardSegmentDialogueCapacity {
  /** A fixed count, or a range such as "3–9". */
  shots: number | string
  targetMinChars: number
  targetMaxChars: number
  wuxiMaxChars: number
  heavyEmotionMaxChars: number
  hardWarnChars: number
  heavyHardWarnChars: number
}

type Range = readonly [min: number, max: number]

const SHOT_COUNTS: Record<StoryboardShotPacing, Record<StoryboardDuration, Range>> = {
  classic: { 15: [5, 5], 20: [7, 7], 30: [10, 10], 45: [15, 15] },
  'fast-cut': { 15: [5, 10], 20: [6, 13], 30: [8, 18], 45: [12, 27] },
  'acting-long-take': { 15: [1, 3], 20: [2, 4], 30: [2, 6], 45: [3, 9] },
}

const DIALOGUE_BUDGETS: Record<StoryboardDuration, Omit<StoryboardSegmentDialogueCapacity, 'shots'>> = {
  15: {
    targetMinChars: 20,
    targetMaxChars: 45,
    wuxiMaxChars: 30,
    heavyEmotionMaxChars: 32,
    hardWarnChars: 58,
    heavyHardWarnChars: 44,
  },
  20: {
    targetMinChars: 30,
    targetMaxChars: 60,
    wuxiMaxChars: 40,
    heavyEmotionMaxChars: 45,
    hardWarnChars: 78,
    heavyHardWarnChars: 58,
  },
  30: {
    targetMinChars: 45,
    targetMaxChars: 90,
    wuxiMaxChars: 60,
    heavyEmotionMaxChars: 65,
    hardWarnChars: 115,
    heavyHardWarnChars: 85,
  },
  45: {
    targetMinChars: 67,
    targetMaxChars: 135,
    wuxiMaxChars: 90,
    heavyEmotionMaxChars: 97,
    hardWarnChars: 172,
    heavyHardWarnChars: 127,
  },
}

function shotSeconds(pacing: StoryboardShotPacing, duration: StoryboardDuration): Range {
  if (pacing === 'acting-long-take') return [4, duration === '20' ? 12 : 15]
  return pacing === 'fast-cut' ? [1, 4] : [2, 4]
}

export function getStoryboardShotPacingLimits(duration?: string, shotPacing?: string): StoryboardShotPacingLimits {
  const pacing = choice(shotPacing, ['fast-cut', 'acting-long-take'], 'classic')
  const isLongTake = pacing === 'acting-long-take'
  const segment = choice(duration, STORYBOARD_DURATIONS, isLongTake ? '15' : '30')
  const [minShotSec, maxShotSec] = shotSeconds(pacing, segment)
  const [minShots, maxShots] = SHOT_COUNTS[pacing][segment]
  return {
    isFastCut: pacing === 'fast-cut',
    isLongTake,
    isActingLongTake: isLongTake,
    minDuration: minShotSec,
    maxDuration: maxShotSec,
    minShotSec,
    maxShotSec,
    ...(pacing !== 'classic' && { step: 0.5 }),
    minShots,
    maxShots,
  }
}

export function isStoryboardShotDurationAllowed(seconds: number, limits: StoryboardShotPacingLimits): boolean {
  return seconds >= limits.minShotSec && seconds <= limits.maxShotSec && (!limits.step || seconds % limits.step === 0)
}

export function getStoryboardSegmentDialogueCapacity(
  duration?: string,
  shotPacing?: string,
): StoryboardSegmentDialogueCapacity {
  const { minShots, maxShots, isLongTake } = getStoryboardShotPacingLimits(duration, shotPacing)
  const segment = choice(duration, STORYBOARD_DURATIONS, '15')
  const capacity = { shots: minShots === maxShots ? minShots : `${minShots}–${maxShots}`, ...DIALOGUE_BUDGETS[segment] }
  if (!isLongTake) return capacity
  const atRate = (charactersPerSecond: number) => Math.floor(Number(segment) * charactersPerSecond)
  return {
    ...capacity,
    targetMinChars: atRate(3.5),
    targetMaxChars: atRate(4.2),
    heavyEmotionMaxChars: atRate(3),
    hardWarnChars: atRate(3.5),
    heavyHardWarnChars: atRate(2.5),
  }
}
