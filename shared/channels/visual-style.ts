import type { AiSettingsInput } from '../ai/types'
import type { VisualStyleAnalysis, VisualStyleReference, VisualStyleReferenceCrop } from '../visual-style/types'
import { request } from './define'

export interface ScenePalettePromptRequest {
  settings: AiSettingsInput
  /** The instruction that goes with the images. */
  prompt: string
  projectId: string
  /** The stored images must belong to this scene's media or, without one, to this family's. */
  sceneId?: string
  familyId?: string
  imagePath?: string
  imagePaths?: string[]
  referenceImageDataUrls?: string[]
}

export const visualStyleRequests = {
  /** Writes the files only; the page lists the reference in its profile. */
  saveVisualStyleReferenceImage: request<
    { dataUrl: string; projectId: string; referenceId: string; crop?: VisualStyleReferenceCrop },
    Pick<VisualStyleReference, 'sourcePath' | 'cleanPath' | 'crop'> & { sourceSize: { width: number; height: number } }
  >('plotvane:save-visual-style-reference-image', '保存视觉风格参考图失败'),
  /** Reads the enabled references of the project's custom profile, and stores nothing. */
  analyzeVisualStyleReferences: request<
    { settings: AiSettingsInput; projectId: string; styleConstraint?: string },
    { analysis: VisualStyleAnalysis; referenceCount: number; model: string; modelLabel: string }
  >('plotvane:analyze-visual-style-references', '自定义视觉圣经分析失败'),
  deleteVisualStyleReferenceImages: request<{ projectId: string; referenceId: string; paths: string[] }>(
    'plotvane:delete-visual-style-reference-images',
    '删除视觉风格参考图失败',
  ),
  extractSceneColorPalettePrompt: request<ScenePalettePromptRequest, { prompt: string }>(
    'plotvane:extract-scene-color-palette-prompt',
    '色卡提示词提取失败',
  ),
}
