import type { BgmSourceId } from './sources'

interface BgmGuideTrack {
  name: string
  artist: string
  search: string
  mood: string
  /** How the version was checked. */
  verification: string
  /** The length of the main version. */
  duration?: string
  sources: BgmSourceId[]
}

const VERIFICATION = '公有领域的知名乐曲；未联网核对具体录音、时长和链接，使用前请试听并确认录音授权。'

/** A track with the version and the passage that the guide's scenes use of it. */
interface BgmCue extends BgmGuideTrack {
  style: string
  version: string
  segment: string
}

type CueFacts = Omit<BgmCue, 'verification' | 'sources'>

const cueFrom =
  (source: BgmSourceId) =>
  (facts: CueFacts): BgmCue => ({ ...facts, verification: VERIFICATION, sources: [source, 'S3'] })
export const classical = cueFrom('S1')
export const chinese = cueFrom('S2')
