import type { AiRunUsage } from '@shared/knowledge/types'
import type { AiSettingsInput } from './types'

export interface ImageRequestOptions {
  aspectRatio?: string
  quality?: string
  /** Such as "cover" or "palette". */
  requestKind?: string
  renderMode?: string
  qualityIntent?: string
}

export interface GenerateImageRequest extends ImageRequestOptions {
  /** With a project, the run stands in its log. */
  projectId?: string
  settings: AiSettingsInput
  prompt: string
  size?: string
}

export interface GeneratedImageResult {
  dataUrl: string
  sourceUrl?: string
  revisedPrompt?: string
  usage?: AiRunUsage
}
