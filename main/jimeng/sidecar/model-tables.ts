// The models of the service, with the keys and benefits that it knows them by.
import type { JimengLocalModel } from '@shared/jimeng/models'
import { JimengError } from './error'

interface ModelConfig {
  id: string
  name: string
  description: string
  /** The service's own key. It does not follow the version in the name. */
  modelReqKey: string
  defaultResolution: string
}

/**
 * The type field tells image and video configs apart wherever both lists are joined.
 */
export interface JimengImageModelConfig extends ModelConfig {
  type: 'image'
  /** Highest first: the order in which a generation steps down. */
  supportedResolutions: string[]
  /**
   * The keys also make up supportedResolutions, so the two cannot disagree.
   */
  benefitCountByResolution: Record<string, number>
}

/** The fields that begin with "reference" are for videos with reference media, where these differ. */
export interface JimengVideoModelConfig extends ModelConfig {
  /**
   * Unlike for images, the resolutions run from the lowest up in the table below.
   */
  type: 'video'
  referenceModelReqKey?: string
  supportedResolutions: string[]
  referenceSupportedResolutions?: string[]
  benefits: Record<string, string>
  /**
   * The entry of benefits for defaultResolution, looked up by videoModel.
   */
  defaultBenefit: string
  referenceBenefits?: Record<string, string>
  referenceDefaultBenefit?: string
  /** Others always last 5 seconds. */
  supportsLongDuration: boolean
  /**
   * When set, it is the longest duration both with and without reference media, and
   * supportsLongDuration no longer counts.
   */
  maxDurationSeconds?: number
}

/** The lowest resolution is the usual one. */
function imageModel(
  version: string,
  modelReqKey: string,
  benefitCountByResolution: Record<string, number>,
): JimengImageModelConfig {
  // Object keys such as "4k" keep the order in which they are written, so the literal must name
  // the highest resolution first. From { '4k': 1, '2k': 3 } come the list 4k, 2k and the default
  // 2k.
  const supportedResolutions = Object.keys(benefitCountByResolution)
  // The id is derived from the version: "5.0 Lite" gives "jimeng-local/image-5.0-lite". Only the
  // first space becomes a hyphen, so a version with two spaces would keep one in its id.
  return {
    id: `jimeng-local/image-${version.toLowerCase().replace(' ', '-')}`,
    type: 'image',
    name: `Seedream ${version}`,
    description: `即梦图片生成模型 ${version}`,
    modelReqKey,
    defaultResolution: supportedResolutions.at(-1) ?? '',
    supportedResolutions,
    benefitCountByResolution,
  }
}

/**
 * The ids come from the versions, so two rows with the same version would share an id, and the
 * lookup would find only the first. The order here is also the order in the model list.
 */
export const STATIC_IMAGE_MODELS: readonly JimengImageModelConfig[] = [
  imageModel('5.0 Lite', 'high_aes_general_v50', { '4k': 1, '2k': 3 }),
  imageModel('4.7', 'high_aes_general_v43', { '4k': 1, '2k': 4 }),
  imageModel('4.6', 'high_aes_general_v42', { '4k': 1, '2k': 4 }),
  imageModel('4.5', 'high_aes_general_v40l', { '4k': 1, '2k': 4 }),
  imageModel('4.1', 'high_aes_general_v41', { '4k': 1, '2k': 4 }),
  imageModel('4.0', 'high_aes_general_v40', { '4k': 1, '2k': 4 }),
  imageModel('3.1', 'high_aes_general_v30l_art_fangzhou:general_v3.0_18b', { '1k': 1 }),
  imageModel('3.0', 'high_aes_general_v30l:general_v3.0_18b', { '1k': 1 }),
  imageModel('2.0 Pro', 'high_aes_general_v20_L:general_v2.0_L', { '1k': 1 }),
]

/**
 * What a row of the video table has to write. Derived fields cannot be given, and the two with
 * defaults may be left out.
 */
type VideoModel = Omit<JimengVideoModelConfig, Derived | 'defaultResolution' | 'supportsLongDuration'> &
  Partial<Pick<JimengVideoModelConfig, 'defaultResolution' | 'supportsLongDuration'>>
/**
 * These are computed in videoModel, so a row cannot contradict its own benefits.
 */
type Derived = 'type' | 'supportedResolutions' | 'defaultBenefit'

/**
 * Fills in 720p and long duration unless the row says otherwise. The resolutions follow the order
 * of the benefits, so the row of Seedance 2.0 VIP gives 720p, 1080p, 4k.
 */
function videoModel({ defaultResolution = '720p', supportsLongDuration = true, ...model }: VideoModel) {
  const supportedResolutions = Object.keys(model.benefits)
  // The default resolution has to be a key of benefits, or no benefit is found. That is why 3.0
  // Pro, which offers just 1080p, sets its own default.
  const defaultBenefit = model.benefits[defaultResolution] ?? ''
  return {
    ...model,
    type: 'video' as const,
    defaultResolution,
    supportsLongDuration,
    supportedResolutions,
    defaultBenefit,
  }
}

/**
 * One table serves videos with and without reference media, so a change here affects both.
 */
const SEEDANCE_25_BENEFITS = {
  '480p': 'seedance_25_480p_output',
  '720p': 'seedance_25_720p_output',
  '1080p': 'seedance_25_1080p_output',
}

/**
 * Lookups take the first row whose id or key matches, so both have to stay unique across the rows.
 * A row whose resolutions go beyond 720p only needs more benefits, unless its default changes too.
 */
export const STATIC_VIDEO_MODELS: readonly JimengVideoModelConfig[] = [
  videoModel({
    id: 'jimeng-local/video-seedance-2.5',
    name: 'Seedance 2.5',
    description: '即梦 Seedance 2.5 视频生成模型',
    modelReqKey: 'dreamina_seedance_45_pro',
    benefits: SEEDANCE_25_BENEFITS,
    referenceModelReqKey: 'dreamina_seedance_45_pro',
    referenceSupportedResolutions: Object.keys(SEEDANCE_25_BENEFITS),
    referenceBenefits: SEEDANCE_25_BENEFITS,
    referenceDefaultBenefit: 'seedance_25_720p_output',
    maxDurationSeconds: 30,
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-2.0',
    name: 'Seedance 2.0',
    description: '即梦 Seedance 2.0 普通版视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro',
    benefits: { '720p': 'dreamina_video_seedance_20_pro' },
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-2.0-fast-standard',
    name: 'Seedance 2.0 Fast',
    description: '即梦 Seedance 2.0 Fast 普通版视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro_fast',
    benefits: { '720p': 'dreamina_seedance_20_fast' },
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-2.0-mini',
    name: 'Seedance 2.0 Mini',
    description: '即梦 Seedance 2.0 Mini 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_mini',
    benefits: { '720p': 'seedance_20_mini_720p_output' },
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-2.0-fast',
    name: 'Seedance 2.0 Fast VIP',
    description: '即梦 Seedance 2.0 Fast VIP 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_vision',
    benefits: { '720p': 'seedance_20_fast_720p_output' },
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-2.0-pro',
    name: 'Seedance 2.0 VIP',
    description: '即梦 Seedance 2.0 VIP 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro_vision',
    benefits: {
      '720p': 'seedance_20_pro_720p_output',
      '1080p': 'seedance_20_pro_1080p_output',
      '4k': 'seedance_20_pro_4k_output',
    },
  }),
  videoModel({
    id: 'jimeng-local/video-seedance-1.5-pro',
    name: 'Seedance 1.5 Pro',
    description: '即梦 Seedance 1.5 Pro 视频生成模型',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_5_pro',
    benefits: { '720p': 'dreamina_video_seedance_15_pro' },
  }),
  videoModel({
    id: 'jimeng-local/video-3.0-pro',
    name: 'Jimeng Video 3.0 Pro',
    description: '即梦视频生成模型 3.0 Pro',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0_pro',
    defaultResolution: '1080p',
    benefits: { '1080p': 'basic_video_operation_vgfm_v_three_pro' },
  }),
  videoModel({
    id: 'jimeng-local/video-3.0',
    name: 'Jimeng Video 3.0',
    description: '即梦视频生成模型 3.0',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0',
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
  }),
  videoModel({
    id: 'jimeng-local/video-3.0-fast',
    name: 'Jimeng Video 3.0 Fast',
    description: '即梦视频生成模型 3.0 Fast',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0_fast',
    benefits: { '720p': 'basic_video_operation_vgfm_v_three', '1080p': 'basic_video_operation_vgfm_v_three_1080' },
  }),
  videoModel({
    id: 'jimeng-local/video-s2.0',
    name: 'Jimeng Video S2.0',
    description: '即梦视频生成模型 S2.0',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_lite',
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
    supportsLongDuration: false,
  }),
  videoModel({
    id: 'jimeng-local/video-2.0-pro',
    name: 'Jimeng Video 2.0 Pro',
    description: '即梦视频生成模型 2.0 Pro',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm1_0',
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
    supportsLongDuration: false,
  }),
]

/**
 * Maps an older key to the one in the table, so that callers which still pass
 * "dreamina_seedance_45" reach Seedance 2.5.
 */
const LEGACY_VIDEO_REQ_KEY_ALIASES: Record<string, string> = { dreamina_seedance_45: 'dreamina_seedance_45_pro' }

/**
 * Turns a failed lookup into an UNKNOWN_MODEL error that names the model as the caller gave it, so
 * the resolvers below never return undefined.
 */
function known<Config>(config: Config | undefined, model: string): Config {
  if (config) return config
  throw new JimengError('UNKNOWN_MODEL', `即梦本地没有模型“${model}”`)
}

/**
 * Images are found by id alone; the service's key is not accepted here, unlike for videos.
 */
export const resolveImageModelConfig = (model: string) =>
  known(
    STATIC_IMAGE_MODELS.find(({ id }) => id === model),
    model,
  )

/** By its id or by the service's key. */
export function resolveVideoModelConfig(model: string): JimengVideoModelConfig {
  // The alias is replaced before the search, and any other value passes unchanged, be it an id or
  // a key.
  const key = LEGACY_VIDEO_REQ_KEY_ALIASES[model] ?? model
  return known(
    STATIC_VIDEO_MODELS.find(({ id, modelReqKey }) => id === key || modelReqKey === key),
    model,
  )
}

/** In seconds, for a video without reference media. */
export const longestDuration = ({ maxDurationSeconds, supportsLongDuration }: JimengVideoModelConfig) =>
  maxDurationSeconds ?? (supportsLongDuration ? 10 : 5)

/** In seconds, for a video with reference media. */
export const longestReferenceDuration = ({ maxDurationSeconds = 15 }: JimengVideoModelConfig) => maxDurationSeconds

/**
 * Images come first, then videos, each in table order. The service's keys and benefits are left
 * out of what the host gets.
 */
export function listJimengModels(): JimengLocalModel[] {
  return [...STATIC_IMAGE_MODELS, ...STATIC_VIDEO_MODELS].map((config) => {
    const { id, type, name, description, supportedResolutions: resolutions, defaultResolution } = config
    const model = { id, type, name, description, resolutions, defaultResolution }
    // The check has to be on config, whose type narrows it to a video for the two duration
    // functions below.
    if (config.type === 'image') return model
    // Seedance 2.5 gives 30 and 30 seconds through its own maximum, Seedance 2.0 gives 10 and 15,
    // and Video S2.0, without long duration, gives 5 and 15.
    return {
      ...model,
      maxDuration: longestDuration(config),
      maxReferenceDuration: longestReferenceDuration(config),
    }
  })
}
