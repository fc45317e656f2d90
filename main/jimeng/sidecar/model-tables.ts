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

export interface JimengImageModelConfig extends ModelConfig {
  type: 'image'
  /** Highest first: the order in which a generation steps down. */
  supportedResolutions: string[]
  benefitCountByResolution: Record<string, number>
}

/** The fields that begin with "reference" are for videos with reference media, where these differ. */
export interface JimengVideoModelConfig extends ModelConfig {
  type: 'video'
  referenceModelReqKey?: string
  supportedResolutions: string[]
  referenceSupportedResolutions?: string[]
  benefits: Record<string, string>
  defaultBenefit: string
  referenceBenefits?: Record<string, string>
  referenceDefaultBenefit?: string
  /** Others always last 5 seconds. */
  supportsLongDuration: boolean
  maxDurationSeconds?: number
}

export const STATIC_IMAGE_MODELS: readonly JimengImageModelConfig[] = [
  {
    id: 'jimeng-local/image-5.0-lite',
    type: 'image',
    name: 'Seedream 5.0 Lite',
    description: '即梦图片生成模型 5.0 Lite',
    modelReqKey: 'high_aes_general_v50',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 3, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-4.7',
    type: 'image',
    name: 'Seedream 4.7',
    description: '即梦图片生成模型 4.7',
    modelReqKey: 'high_aes_general_v43',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 4, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-4.6',
    type: 'image',
    name: 'Seedream 4.6',
    description: '即梦图片生成模型 4.6',
    modelReqKey: 'high_aes_general_v42',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 4, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-4.5',
    type: 'image',
    name: 'Seedream 4.5',
    description: '即梦图片生成模型 4.5',
    modelReqKey: 'high_aes_general_v40l',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 4, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-4.1',
    type: 'image',
    name: 'Seedream 4.1',
    description: '即梦图片生成模型 4.1',
    modelReqKey: 'high_aes_general_v41',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 4, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-4.0',
    type: 'image',
    name: 'Seedream 4.0',
    description: '即梦图片生成模型 4.0',
    modelReqKey: 'high_aes_general_v40',
    defaultResolution: '2k',
    supportedResolutions: ['4k', '2k'],
    benefitCountByResolution: { '2k': 4, '4k': 1 },
  },
  {
    id: 'jimeng-local/image-3.1',
    type: 'image',
    name: 'Seedream 3.1',
    description: '即梦图片生成模型 3.1',
    modelReqKey: 'high_aes_general_v30l_art_fangzhou:general_v3.0_18b',
    defaultResolution: '1k',
    supportedResolutions: ['1k'],
    benefitCountByResolution: { '1k': 1 },
  },
  {
    id: 'jimeng-local/image-3.0',
    type: 'image',
    name: 'Seedream 3.0',
    description: '即梦图片生成模型 3.0',
    modelReqKey: 'high_aes_general_v30l:general_v3.0_18b',
    defaultResolution: '1k',
    supportedResolutions: ['1k'],
    benefitCountByResolution: { '1k': 1 },
  },
  {
    id: 'jimeng-local/image-2.0-pro',
    type: 'image',
    name: 'Seedream 2.0 Pro',
    description: '即梦图片生成模型 2.0 Pro',
    modelReqKey: 'high_aes_general_v20_L:general_v2.0_L',
    defaultResolution: '1k',
    supportedResolutions: ['1k'],
    benefitCountByResolution: { '1k': 1 },
  },
]

export const STATIC_VIDEO_MODELS: readonly JimengVideoModelConfig[] = [
  {
    id: 'jimeng-local/video-seedance-2.5',
    type: 'video',
    name: 'Seedance 2.5',
    description: '即梦 Seedance 2.5 视频生成模型',
    modelReqKey: 'dreamina_seedance_45_pro',
    defaultResolution: '720p',
    supportedResolutions: ['480p', '720p', '1080p'],
    benefits: {
      '480p': 'seedance_25_480p_output',
      '720p': 'seedance_25_720p_output',
      '1080p': 'seedance_25_1080p_output',
    },
    defaultBenefit: 'seedance_25_720p_output',
    supportsLongDuration: true,
    referenceModelReqKey: 'dreamina_seedance_45_pro',
    referenceSupportedResolutions: ['480p', '720p', '1080p'],
    referenceBenefits: {
      '480p': 'seedance_25_480p_output',
      '720p': 'seedance_25_720p_output',
      '1080p': 'seedance_25_1080p_output',
    },
    referenceDefaultBenefit: 'seedance_25_720p_output',
    maxDurationSeconds: 30,
  },
  {
    id: 'jimeng-local/video-seedance-2.0',
    type: 'video',
    name: 'Seedance 2.0',
    description: '即梦 Seedance 2.0 普通版视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'dreamina_video_seedance_20_pro' },
    defaultBenefit: 'dreamina_video_seedance_20_pro',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-seedance-2.0-fast-standard',
    type: 'video',
    name: 'Seedance 2.0 Fast',
    description: '即梦 Seedance 2.0 Fast 普通版视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro_fast',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'dreamina_seedance_20_fast' },
    defaultBenefit: 'dreamina_seedance_20_fast',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-seedance-2.0-mini',
    type: 'video',
    name: 'Seedance 2.0 Mini',
    description: '即梦 Seedance 2.0 Mini 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_mini',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'seedance_20_mini_720p_output' },
    defaultBenefit: 'seedance_20_mini_720p_output',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-seedance-2.0-fast',
    type: 'video',
    name: 'Seedance 2.0 Fast VIP',
    description: '即梦 Seedance 2.0 Fast VIP 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_vision',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'seedance_20_fast_720p_output' },
    defaultBenefit: 'seedance_20_fast_720p_output',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-seedance-2.0-pro',
    type: 'video',
    name: 'Seedance 2.0 VIP',
    description: '即梦 Seedance 2.0 VIP 视频生成模型',
    modelReqKey: 'dreamina_seedance_40_pro_vision',
    defaultResolution: '720p',
    supportedResolutions: ['720p', '1080p', '4k'],
    benefits: {
      '720p': 'seedance_20_pro_720p_output',
      '1080p': 'seedance_20_pro_1080p_output',
      '4k': 'seedance_20_pro_4k_output',
    },
    defaultBenefit: 'seedance_20_pro_720p_output',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-seedance-1.5-pro',
    type: 'video',
    name: 'Seedance 1.5 Pro',
    description: '即梦 Seedance 1.5 Pro 视频生成模型',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_5_pro',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'dreamina_video_seedance_15_pro' },
    defaultBenefit: 'dreamina_video_seedance_15_pro',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-3.0-pro',
    type: 'video',
    name: 'Jimeng Video 3.0 Pro',
    description: '即梦视频生成模型 3.0 Pro',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0_pro',
    defaultResolution: '1080p',
    supportedResolutions: ['1080p'],
    benefits: { '1080p': 'basic_video_operation_vgfm_v_three_pro' },
    defaultBenefit: 'basic_video_operation_vgfm_v_three_pro',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-3.0',
    type: 'video',
    name: 'Jimeng Video 3.0',
    description: '即梦视频生成模型 3.0',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
    defaultBenefit: 'basic_video_operation_vgfm_v_three',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-3.0-fast',
    type: 'video',
    name: 'Jimeng Video 3.0 Fast',
    description: '即梦视频生成模型 3.0 Fast',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_3_0_fast',
    defaultResolution: '720p',
    supportedResolutions: ['720p', '1080p'],
    benefits: { '720p': 'basic_video_operation_vgfm_v_three', '1080p': 'basic_video_operation_vgfm_v_three_1080' },
    defaultBenefit: 'basic_video_operation_vgfm_v_three',
    supportsLongDuration: true,
  },
  {
    id: 'jimeng-local/video-s2.0',
    type: 'video',
    name: 'Jimeng Video S2.0',
    description: '即梦视频生成模型 S2.0',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm_lite',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
    defaultBenefit: 'basic_video_operation_vgfm_v_three',
    supportsLongDuration: false,
  },
  {
    id: 'jimeng-local/video-2.0-pro',
    type: 'video',
    name: 'Jimeng Video 2.0 Pro',
    description: '即梦视频生成模型 2.0 Pro',
    modelReqKey: 'dreamina_ic_generate_video_model_vgfm1_0',
    defaultResolution: '720p',
    supportedResolutions: ['720p'],
    benefits: { '720p': 'basic_video_operation_vgfm_v_three' },
    defaultBenefit: 'basic_video_operation_vgfm_v_three',
    supportsLongDuration: false,
  },
]

const LEGACY_VIDEO_REQ_KEY_ALIASES: Record<string, string> = { dreamina_seedance_45: 'dreamina_seedance_45_pro' }

function known<Config>(config: Config | undefined, model: string): Config {
  if (config) return config
  throw new JimengError('UNKNOWN_MODEL', `即梦本地没有模型“${model}”`)
}

export const resolveImageModelConfig = (model: string) =>
  known(
    STATIC_IMAGE_MODELS.find(({ id }) => id === model),
    model,
  )

/** By its id or by the service's key. */
export function resolveVideoModelConfig(model: string): JimengVideoModelConfig {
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

export function listJimengModels(): JimengLocalModel[] {
  return [...STATIC_IMAGE_MODELS, ...STATIC_VIDEO_MODELS].map((config) => {
    const { id, type, name, description, supportedResolutions: resolutions, defaultResolution } = config
    const model = { id, type, name, description, resolutions, defaultResolution }
    if (config.type === 'image') return model
    return {
      ...model,
      maxDuration: longestDuration(config),
      maxReferenceDuration: longestReferenceDuration(config),
    }
  })
}
