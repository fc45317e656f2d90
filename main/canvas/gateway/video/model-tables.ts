// What single models of three lines can do. The cloud's catalog comes first; this fills what it leaves open.

/** What one request may ask of a model. What is absent is not known, and left to the cloud. */
export interface ModelCapabilities {
  /** In seconds, both included. */
  minDuration?: number
  maxDuration?: number
  allowedDurations?: readonly number[]
  defaultDuration?: number
  ratios?: readonly string[]
  resolutions?: readonly string[]
  defaultResolution?: string
  maxImages?: number
  maxVideos?: number
  maxAudios?: number
  /** Of one reference, of whatever kind. */
  maxReferenceBytes?: number
  /** Whether sound can be made along with the pictures. */
  supportsGenerateAudio?: boolean
  /** Takes a first and a last frame. */
  supportsFrameMode?: boolean
  /** A first or last frame goes with no other reference. */
  frameExclusive?: boolean
  /** Takes videos and audios in the same request. */
  audioVisual?: boolean
}

const MIB = 1024 * 1024
const words = (text: string) => text.split(' ')

function model(
  [minDuration, maxDuration]: [min: number, max: number],
  [maxImages, maxVideos, maxAudios]: [images: number, videos: number, audios: number],
  ratios: string,
  resolutions = '',
  defaultResolution = words(resolutions)[0],
): ModelCapabilities {
  return {
    minDuration,
    maxDuration,
    maxImages,
    maxVideos,
    maxAudios,
    ratios: words(ratios),
    ...(resolutions && { resolutions: words(resolutions), defaultResolution }),
  }
}

const WAN = {
  supportsGenerateAudio: false,
  frameExclusive: false,
  audioVisual: false,
  supportsFrameMode: false,
  maxReferenceBytes: 20 * MIB,
}
const JOINT = { supportsGenerateAudio: true, frameExclusive: true, audioVisual: true }
const SEVEN_RATIOS = '16:9 9:16 1:1 4:3 3:4 21:9 adaptive'

export const MANAGED_SEEDANCE_GLOBALAI_CAPABILITIES: Readonly<Record<string, ModelCapabilities>> = {
  'wan3.0-prime-r2v': { ...model([3, 30], [10, 5, 5], '16:9 9:16', '480p 720p 1080p'), ...WAN },
  'wan3.0-r2v': { ...model([3, 30], [10, 5, 5], '16:9 9:16', '480p 720p 1080p'), ...WAN },
  'seedance-2.5-c1': {
    ...model([4, 30], [30, 10, 10], '9:16 16:9 1:1 21:9 4:3 3:4', '720p 480p'),
    ...{ supportsGenerateAudio: false, frameExclusive: true, audioVisual: false },
  },
  'sd_2.0_special': { ...model([4, 15], [9, 3, 3], SEVEN_RATIOS, '720p 1080p 2k 4k'), ...JOINT },
  'sd_2.0_discount': { ...model([4, 15], [9, 3, 3], SEVEN_RATIOS, '480p 720p 1080p', '720p'), ...JOINT },
  'sd_2.5_special_v1': { ...model([4, 30], [30, 10, 10], SEVEN_RATIOS, '720p 1080p'), ...JOINT },
  'sd_2.5_discount_v1': { ...model([4, 30], [30, 10, 10], SEVEN_RATIOS, '480p 720p', '720p'), ...JOINT },
  'seedance-2.5-c3': {
    ...model([4, 29], [30, 0, 10], '16:9 1:1 9:16', '720p'),
    ...{ supportsGenerateAudio: true, frameExclusive: true, audioVisual: false },
  },
  'minimax-h3-768p': {
    ...model([10, 15], [9, 3, 3], '16:9 9:16 1:1 4:3 3:4 21:9 3:2 2:3', '768p'),
    ...{ supportsGenerateAudio: false, frameExclusive: false, audioVisual: false },
  },
}

const MANAGED_SEEDANCE_MEAICC_RATIOS = '16:9 9:16 1:1 4:3 3:4'
const FOUR_DURATIONS = { allowedDurations: [5, 10, 15, 30] }

export const MANAGED_SEEDANCE_MEAICC_CAPABILITIES: Readonly<Record<string, ModelCapabilities>> = {
  'sd-2-c1': { ...model([5, 30], [9, 0, 0], MANAGED_SEEDANCE_MEAICC_RATIOS), ...FOUR_DURATIONS },
  'sd-2-c2': { ...model([5, 30], [9, 3, 3], MANAGED_SEEDANCE_MEAICC_RATIOS), ...FOUR_DURATIONS },
  'sd-2-c4': { ...model([5, 30], [9, 3, 3], MANAGED_SEEDANCE_MEAICC_RATIOS), ...FOUR_DURATIONS },
  'sd-2-c5': { ...model([5, 30], [9, 3, 3], MANAGED_SEEDANCE_MEAICC_RATIOS), ...FOUR_DURATIONS },
  'sd-2-c6': { ...model([5, 30], [4, 3, 1], MANAGED_SEEDANCE_MEAICC_RATIOS), ...FOUR_DURATIONS },
  'sd-2-c8': { ...model([10, 15], [9, 3, 3], MANAGED_SEEDANCE_MEAICC_RATIOS), allowedDurations: [10, 15] },
  'sd-2-fast': { ...model([10, 10], [9, 0, 0], MANAGED_SEEDANCE_MEAICC_RATIOS), allowedDurations: [10] },
  'sd-2.5-c1': model([4, 30], [10, 0, 0], MANAGED_SEEDANCE_MEAICC_RATIOS),
}

const SILENT = { supportsGenerateAudio: false }
const SOUNDING = { supportsGenerateAudio: true }
const SIX_RATIOS = '1:1 16:9 9:16 4:3 3:4 21:9'

export const MANAGED_SEEDANCE_MIAOWUAI_CAPABILITIES: Readonly<Record<string, ModelCapabilities>> = {
  'seedance-2.5-deal': { ...model([4, 30], [9, 3, 3], '1:1 16:9 9:16 3:4 4:3', '720p'), ...SILENT },
  'seedance-2.0-特惠': { ...model([4, 15], [9, 3, 3], '1:1 16:9 9:16 4:3 3:4', '720p'), ...SOUNDING },
  'seedance-2.0m': { ...model([4, 15], [9, 3, 3], '1:1 16:9 9:16 4:3 3:4', '720p'), ...SOUNDING },
  'seedance-2.5m': { ...model([4, 25], [9, 3, 3], '1:1 16:9 9:16 4:3 3:4', '480p'), ...SOUNDING },
  'seedance-2.5-pro': { ...model([4, 30], [30, 0, 10], '16:9 9:16 4:3 3:4 1:1', '480p'), ...SOUNDING },
  'wan3.0-video': { ...model([5, 30], [10, 5, 5], '16:9 9:16 1:1', '480p'), ...SOUNDING },
  'seedance-2.0-mini-deal': { ...model([5, 15], [9, 0, 3], '16:9 9:16 4:3 3:4 1:1', '480p'), ...SOUNDING },
  'video-editing': { ...model([5, 30], [10, 1, 0], SIX_RATIOS, '720p'), ...SILENT },
  'dola-seedance-2.5': { ...model([4, 30], [30, 0, 10], SIX_RATIOS, '720p'), ...SOUNDING },
  'doubao-seedance-2.5': { ...model([5, 30], [9, 0, 0], '16:9 9:16', '720p'), ...SILENT },
  'doubao-seedance-2.0-fast': { ...model([5, 15], [9, 0, 0], '16:9 9:16', '720p'), ...SILENT },
  'jimeng-seedance-2.5': { ...model([4, 30], [30, 0, 10], '16:9 9:16 4:3 3:4 21:9 1:1', '720p'), ...SOUNDING },
  'minimax-h3': { ...model([5, 15], [5, 0, 3], '9:16 16:9 4:3 3:4 1:1', '720p'), ...SOUNDING },
  'seedance-2.0-deal': { ...model([4, 15], [9, 0, 0], '16:9 9:16', '720p'), ...SILENT },
  'minimax-h3-max': { ...model([5, 15], [9, 0, 3], SIX_RATIOS, '720p'), ...SOUNDING },
  'dola-seedance-2.0-fast': { ...model([4, 15], [9, 0, 3], SIX_RATIOS, '720p'), ...SOUNDING },
}
