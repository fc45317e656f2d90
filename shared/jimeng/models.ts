import type { JimengTaskType } from './tasks'

export const JIMENG_IMAGE_RATIOS = ['21:9', '16:9', '3:2', '4:3', '1:1', '3:4', '2:3', '9:16'] as const
export const JIMENG_VIDEO_RATIOS = ['21:9', '16:9', '4:3', '1:1', '3:4', '9:16'] as const

/** A model of the author's own Jimeng account, as lists show it. */
export interface JimengLocalModel {
  id: string
  type: JimengTaskType
  name: string
  description: string
  resolutions: string[]
  defaultResolution: string
  /** In seconds, for a video without reference media. Up to 10, the service makes videos of 5 or 10 seconds only. */
  maxDuration?: number
  /** In seconds, for a video with reference media. */
  maxReferenceDuration?: number
}
