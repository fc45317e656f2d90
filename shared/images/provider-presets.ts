/*
 * Holds a table of image providers with their default model and address, and looks one up by its
 * stored value. The cloud entry alone accepts reference pictures; the others come from a helper
 * that switches these off. A lookup that finds nothing ends at the custom entry, so callers get a
 * preset in every case.
 */
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'

export interface ImageProviderPreset {
  /** What the setting `imageProvider` holds. */
  value: string
  label: string
  model: string
  /**
   * Empty for the cloud entry, and for the custom one, whose hint asks the user to fill it in.
   */
  baseUrl: string
  hint: string
  supportsImageReferences: boolean
}

const outsideLine = (value: string, label: string, model: string, baseUrl: string, hint: string) => ({
  value,
  label,
  model,
  baseUrl,
  hint,
  supportsImageReferences: false,
})

const SILICONFLOW = 'https://api.siliconflow.cn/v1'
/**
 * Kept as a constant because the table and the fallback of the lookup share this object.
 */
const ANY_OTHER_LINE = outsideLine(
  'custom-openai-compatible',
  '通用 OpenAI 兼容接口',
  '',
  '',
  '自定义 OpenAI 兼容的图片生成接口，请手动填写模型名和 Base URL。',
)

export const imageProviderPresets: readonly ImageProviderPreset[] = [
  {
    value: CLOUD_IMAGE_PROVIDER,
    label: '云端GPT 作图专线 V2',
    model: CLOUD_IMAGE_MODEL,
    baseUrl: '',
    hint: '使用砚舟写作账号鉴权，直接调用 tansyreel 作图 API V2；实际专线由云端管理页配置。',
    supportsImageReferences: true,
  },
  outsideLine(
    'gpt-image-openai',
    'GPT-Image-2 (OpenAI)',
    'gpt-image-2',
    'https://api.openai.com/v1',
    'OpenAI 官方图片生成接口，默认使用 gpt-image-2。需要 OpenAI API Key。',
  ),
  outsideLine(
    'gpt-image-yunwu',
    'GPT-Image-2 (云雾 AI)',
    'gpt-image-1',
    'https://yunwu.ai/v1',
    '云雾 AI 中转，兼容 OpenAI 格式。适合国内用户使用 GPT-Image 系列模型。',
  ),
  outsideLine(
    'flux-siliconflow',
    'FLUX.1 (SiliconFlow)',
    'black-forest-labs/FLUX.1-schnell',
    SILICONFLOW,
    'SiliconFlow 提供的 FLUX.1 系列模型。模型示例：FLUX.1-schnell / FLUX.1-dev。',
  ),
  outsideLine(
    'doubao-seedream',
    'Doubao Seedream 3.0 (火山引擎)',
    'doubao-seedream-3.0',
    'https://ark.cn-beijing.volces.com/api/v3',
    '字节跳动火山引擎旗下的 Seedream 图片生成模型。',
  ),
  outsideLine(
    'kolors-siliconflow',
    'Kolors (快手可图)',
    'Kwai-Kolors/Kolors',
    SILICONFLOW,
    'SiliconFlow 提供的快手 Kolors 可图模型，适合生成高质量中文风格封面。',
  ),
  ANY_OTHER_LINE,
]

/**
 * The match is exact: 'GPT-Image-OpenAI' misses 'gpt-image-openai' and gives the custom preset, as
 * undefined does. Compare the `value` of the answer to notice such a miss.
 */
export function getImageProviderPreset(provider: string | undefined): ImageProviderPreset {
  return imageProviderPresets.find(({ value }) => value === provider) ?? ANY_OTHER_LINE
}
