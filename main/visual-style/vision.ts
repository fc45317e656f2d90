// What a vision model reads from pictures: the project's visual bible, or the palette of a scene.

import type { ModelClient } from '@main/ai/model/client'
import { resolveWorkspaceImageValueToDataUrl } from '@main/assets/image-values'
import { assertAmong, storedImagesOf } from '@main/assets/stored-images'
import { withBillingProject } from '@main/cloud/headers'
import type { WorkspaceStore } from '@main/workspace/store'
import { extractJsonObject, needsSalvage } from '@shared/ai/extract-json'
import { readManuscript } from '@shared/ai/manuscript'
import { refusalIn, refusedBy } from '@shared/ai/refusal'
import { REMEDY } from '@shared/ai/remedy'
import { replyInForm } from '@shared/ai/reply-form'
import type { AiSettingsInput } from '@shared/ai/types'
import { isImageDataUrl } from '@shared/images/references'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, trimmedText, type UnknownRecord, uniqueTrimmedList } from '@shared/values'
import { parseVisualStyleAnalysisResponse } from '@shared/visual-style/analysis'
import {
  buildCustomVisualStyleAnalysisPrompt,
  CUSTOM_VISUAL_STYLE_ANALYSIS_SYSTEM_PROMPT,
  VISUAL_BIBLE_FORM,
} from '@shared/visual-style/analysis-prompts'
import { SCENE_PALETTE_SYSTEM_PROMPT } from '@shared/visual-style/palette-prompts'
import { MAX_STYLE_CONSTRAINT_LENGTH } from '@shared/visual-style/profile-changes'
import { referenceImagePath } from '@shared/visual-style/references'
import { CUSTOM_VISUAL_STYLE_PRESET_ID } from '@shared/visual-style/types'
import { isReferenceFile } from './reference-files'

const ANALYSIS_MAX_TOKENS = 6000
const PALETTE_MAX_TOKENS = 4200
const MAX_PALETTE_IMAGES = 10
/** 10 MB as base64, with room to spare. */
const MAX_UPLOAD_CHARACTERS = 14 * 1024 * 1024

export interface VisionSources {
  workspace: Pick<WorkspaceStore, 'assets' | 'readProject'>
  model: Pick<
    ModelClient,
    | 'aiGenerateTextFromImages'
    | 'hydrateCloudWritingModelSettings'
    | 'normalizeSettings'
    | 'prepareGptVisualAnalysisModelSettings'
  >
  signal: AbortSignal
}

/** A reason that says itself what to do needs no other advice. */
function withAdvice(failure: string, error: unknown, advice: string): string {
  const reason = getErrorMessage(error, failure)
  return `${failure}：${reason}${reason.includes(REMEDY) ? '' : `。${advice}`}`
}

async function look(
  { workspace, model, signal }: VisionSources,
  request: {
    projectId: string
    settings: AiSettingsInput
    system: string
    text: string
    images: string[]
    maxTokens: number
  },
): Promise<string> {
  const { projectId, settings, system, text, images, maxTokens } = request
  const imageDataUrls = await Promise.all(
    images.map((image) => resolveWorkspaceImageValueToDataUrl(workspace.assets, image)),
  )
  const reply = await withBillingProject(projectId, () =>
    model.aiGenerateTextFromImages(
      model.normalizeSettings(settings),
      { system, text, imageDataUrls },
      maxTokens,
      signal,
    ),
  )
  const refusal = refusalIn(reply)
  if (refusal) throw refusedBy(refusal)
  return reply
}

export async function analyzeReferences(sources: VisionSources, request: UnknownRecord) {
  const projectId = trimmedText(request.projectId)
  const styleConstraint = trimmedText(request.styleConstraint, MAX_STYLE_CONSTRAINT_LENGTH)
  if (!projectId) throw new Error('缺少项目 ID')
  const profile = (await sources.workspace.readProject(projectId))?.workspace.visualStyleProfile
  if (profile?.presetId !== CUSTOM_VISUAL_STYLE_PRESET_ID) throw new Error('请先选择“自定义视觉风格”并上传参考图')
  const references = profile.references.filter(({ enabled }) => enabled)
  if (!references.length) throw new Error('请至少启用一张已裁剪的视觉风格参考图')

  try {
    if (
      !references.every((reference) =>
        isReferenceFile(referenceImagePath(reference), { projectId, referenceId: reference.id }),
      )
    ) {
      throw new Error('参考图路径不属于当前项目的视觉风格目录')
    }
    const settings: AiSettingsInput = { ...asRecord(request.settings) }
    const line = await sources.model.prepareGptVisualAnalysisModelSettings(settings)
    const text = buildCustomVisualStyleAnalysisPrompt({
      styleConstraint,
      referenceRoles: references.map(({ role }) => role),
    })
    const reply = await look(sources, {
      projectId,
      settings,
      system: CUSTOM_VISUAL_STYLE_ANALYSIS_SYSTEM_PROMPT,
      text,
      images: references.map(referenceImagePath),
      maxTokens: ANALYSIS_MAX_TOKENS,
    })
    // A reply that was cut is read as far as it goes. The palette plan is its longest text, and the last.
    const told = needsSalvage(reply) ? JSON.stringify(extractJsonObject(reply)) : reply
    const analysis = parseVisualStyleAnalysisResponse(replyInForm(told, VISUAL_BIBLE_FORM), styleConstraint)
    return { analysis, referenceCount: references.length, model: line.model, modelLabel: line.label }
  } catch (error) {
    const advice = '该功能固定使用 GPT 多图视觉模型，请检查 GPT 线路是否可用，以及参考图是否已同步到本机。'
    throw new Error(withAdvice('自定义视觉圣经分析失败', error, advice))
  }
}

export async function extractPalettePrompt(sources: VisionSources, request: UnknownRecord): Promise<string> {
  const projectId = trimmedText(request.projectId)
  const text = trimmedText(request.prompt)
  const stored = uniqueTrimmedList([...asList(request.imagePaths), request.imagePath])
  const uploads = uniqueTrimmedList(request.referenceImageDataUrls)
  const images = [...uploads, ...stored]
  if (!text || !projectId || !images.length) throw new Error('缺少文字模型配置、提取提示词、项目 ID 或参考图片')
  if (images.length > MAX_PALETTE_IMAGES) throw new Error(`场景色卡每次最多综合 ${MAX_PALETTE_IMAGES} 张参考图片`)
  if (!uploads.every(isImageDataUrl)) throw new Error('上传的族组色卡参考图格式无效')
  if (uploads.some(({ length }) => length > MAX_UPLOAD_CHARACTERS)) throw new Error('单张族组色卡参考图不能超过 10MB')
  const own = storedImagesOf(projectId, (await sources.workspace.readProject(projectId))?.workspace)
  const sceneId = trimmedText(request.sceneId)
  const allowed = sceneId ? own.media('scene', sceneId) : own.familyMedia(trimmedText(request.familyId))
  assertAmong(projectId, allowed, stored, '只能从当前项目已保存的场景图或场景/共享视觉参考图提取色卡提示词')

  try {
    const settings: AiSettingsInput = { ...asRecord(request.settings) }
    await sources.model.hydrateCloudWritingModelSettings(settings)
    const reply = await look(sources, {
      projectId,
      settings,
      system: SCENE_PALETTE_SYSTEM_PROMPT,
      text,
      images,
      maxTokens: PALETTE_MAX_TOKENS,
    })
    const prompt = readManuscript(reply, { isPrompt: true })
    if (!prompt) throw new Error('图片已提交，但模型没有返回可用的色卡提示词')
    return prompt
  } catch (error) {
    throw new Error(withAdvice('色卡提示词提取失败', error, '请确认当前文字模型支持图片理解。'))
  }
}
