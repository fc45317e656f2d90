// What the dialog tells of the choices in words.
import { STORYBOARD_GENRES } from '@shared/storyboard/catalog'
import { getStoryboardShotPacingLimits } from '@shared/storyboard/pacing'
import type { StoryboardCreativeConfig, StoryboardDuration, StoryboardShotPacing } from '@shared/storyboard/types'
import {
  ASPECT_RATIO_OPTIONS,
  AUDIO_POLICY_OPTIONS,
  EMOTION_IMPACT_TIERS,
  PRODUCTION_MEDIUM_OPTIONS,
  SHOT_PACING_OPTIONS,
  STYLE_OPTIONS,
  WILD_CAMERA_TIERS,
} from './option-cards'
import type { StoryboardSetup } from './setup'

export function storyboardDurationHint(
  duration: StoryboardDuration,
  shotPacing: StoryboardShotPacing = 'classic',
): string {
  const { minShots, maxShots, minShotSec, maxShotSec } = getStoryboardShotPacingLimits(duration, shotPacing)
  const shots = `${minShots}–${maxShots}`
  return {
    'acting-long-take': `演技长镜（真人）：${duration} 秒片段安排 ${shots} 个分镜，每镜 ${minShotSec}–${maxShotSec} 秒、0.5 秒步进，强调连续表演与自然停顿。`,
    'fast-cut': `弹性快剪：单个视频片段为 ${duration} 秒、${shots} 个分镜，支持 1–1.5 秒快切（每镜 1–4 秒、0.5 秒步进），适合整段多镜直出。`,
    classic: `本次自动分镜的单个视频片段为 ${duration} 秒、${minShots} 个分镜，每镜 2–4 秒。`,
  }[shotPacing]
}

const labelOf = <Value>(rows: readonly { value: Value; label: string }[], value: Value) =>
  rows.find((row) => row.value === value)?.label ?? ''

/** Label and value of each line of the recipe. */
export function recipeSummary(setup: StoryboardSetup, { genre }: StoryboardCreativeConfig): [string, string][] {
  const count = setup.segmentCount === 'unlimited' ? '不限段数' : `${setup.segmentCount} 段`
  return [
    ['规格', `每段 ${setup.duration} 秒 · ${count}`],
    [
      '载体',
      `${labelOf(PRODUCTION_MEDIUM_OPTIONS, setup.productionMedium)} · ${labelOf(ASPECT_RATIO_OPTIONS, setup.aspectRatio)}`,
    ],
    ['节奏', labelOf(SHOT_PACING_OPTIONS, setup.shotPacing)],
    ['表演', labelOf(STYLE_OPTIONS, setup.style)],
    ['运镜', labelOf(WILD_CAMERA_TIERS, setup.wildCameraLevel)],
    ['情绪', labelOf(EMOTION_IMPACT_TIERS, setup.emotionImpactLevel)],
    ['声音', labelOf(AUDIO_POLICY_OPTIONS, setup.audioPolicy)],
    ['题材', STORYBOARD_GENRES.find(({ id }) => id === genre)?.label ?? ''],
  ]
}
