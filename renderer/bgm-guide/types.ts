import type { BGM_GUIDE_TRACKS } from './data/tracks'

export const BGM_GUIDE_STAGES = ['铺垫', '加压', '转折', '高潮', '回落', '集尾'] as const

export type BgmGuideStage = (typeof BGM_GUIDE_STAGES)[number]
export type BgmTrackId = keyof typeof BGM_GUIDE_TRACKS

export interface BgmGuideSelection {
  trackId: BgmTrackId
  version: string
  segment: string
  /** Why the primary choice is chosen; when to switch to the alternate. */
  reason: string
}

export interface BgmGuideItem {
  id: string
  emotion: string
  sceneType: string
  /** What the audience feels. */
  audience: string
  stage: BgmGuideStage
  /** From 1 to 5. */
  intensity: number
  style: string
  songName: string
  keywords: string
  /** Where the music enters and is cut in the picture. */
  timing: string
  source: string
  avoid: string
  /** How dialogue and live sound are handled. */
  soundPlan: string
  /** How the music hands over to the next cue. */
  handoff: string
  /** A supplementary scene. */
  added: boolean
  primary: BgmGuideSelection
  alternate: BgmGuideSelection
}

export interface BgmGuideGenre {
  name: string
  description: string
  items: BgmGuideItem[]
}

export interface BgmGuideResult {
  genreName: string
  item: BgmGuideItem
}
