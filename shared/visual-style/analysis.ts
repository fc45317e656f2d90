// From a vision model's reply to an analysis, and from that to a profile.
import { findWholeRecord } from '@shared/ai/extract-json'
import { asRecord, nowIso, scalarText, type UnknownRecord } from '@shared/values'
import { CHARACTER_ASSET_SHEET_PROMPT } from './character-prompts'
import { inferVisualStyleRenderMode } from './custom-profile'
import { ADULT_HEAD_RATIO, DEFAULT_CHILD_HEAD_RATIO, downstreamFor } from './presets/preset-profile'
import { explicitStyleWishes, sanitizeCharacterSkinPrompt, sanitizeCustomVisualStylePositiveText } from './sanitizers'
import { normalizeSceneArtDirection } from './scene-art-direction'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleAnalysis, type VisualStyleProfile } from './types'

const MAX_NAME_LENGTH = 80

function parseJsonObjectText(reply: string): UnknownRecord {
  const found = findWholeRecord(reply)
  if (!found) throw new Error('视觉模型没有返回JSON视觉圣经')
  return found.data
}

export function requiredAnalysisText(record: UnknownRecord, key: string): string {
  const text = scalarText(record[key])
  if (!text) throw new Error(`视觉圣经分析结果缺少 ${key}`)
  return text
}

export function parseVisualStyleAnalysisResponse(reply: string, constraint = ''): VisualStyleAnalysis {
  const root = parseJsonObjectText(reply)
  const scene = asRecord(root.scene)
  const character = asRecord(root.character)
  const seenMode = inferVisualStyleRenderMode(scalarText(root.renderMode).replaceAll('_', '-'))
  const renderMode = inferVisualStyleRenderMode(constraint, seenMode)
  const wishes = explicitStyleWishes(constraint)
  const positive = (record: UnknownRecord, key: string) =>
    sanitizeCustomVisualStylePositiveText(requiredAnalysisText(record, key), {
      ...wishes,
      character: record === character,
    })

  return {
    name: requiredAnalysisText(root, 'name').slice(0, MAX_NAME_LENGTH),
    renderMode,
    sharedPrompt: positive(root, 'sharedPrompt'),
    negativePrompt: requiredAnalysisText(root, 'negativePrompt'),
    scene: {
      prompt: positive(scene, 'prompt'),
      lighting: requiredAnalysisText(scene, 'lighting'),
      palette: positive(scene, 'palette'),
      atmosphere: positive(scene, 'atmosphere'),
      camera: requiredAnalysisText(scene, 'camera'),
    },
    character: {
      prompt: positive(character, 'prompt'),
      skin: sanitizeCharacterSkinPrompt(requiredAnalysisText(character, 'skin'), renderMode),
      hair: requiredAnalysisText(character, 'hair'),
      costume: positive(character, 'costume'),
    },
    propPrompt: positive(root, 'propPrompt'),
    palettePrompt: positive(root, 'palettePrompt'),
  }
}

/** A proposal for the author to review. Its palette is a plan: without a picture, and switched off. */
export function applyVisualStyleAnalysis(
  current: VisualStyleProfile,
  analysis: VisualStyleAnalysis,
  constraint = '',
): VisualStyleProfile {
  const renderMode = inferVisualStyleRenderMode(constraint, analysis.renderMode)
  const artDirection = normalizeSceneArtDirection(current.scene.artDirection)
  return {
    ...current,
    schemaVersion: 1,
    presetId: CUSTOM_VISUAL_STYLE_PRESET_ID,
    name: analysis.name,
    renderMode,
    styleConstraint: constraint.trim(),
    sharedPrompt: analysis.sharedPrompt,
    negativePrompt: analysis.negativePrompt,
    scene: { ...(artDirection && { artDirection }), ...analysis.scene, surfaceAging: 'controlled' },
    character: {
      ...analysis.character,
      adultHeadRatio: ADULT_HEAD_RATIO,
      childHeadRatio: DEFAULT_CHILD_HEAD_RATIO,
      assetSheetPrompt: CHARACTER_ASSET_SHEET_PROMPT,
    },
    propPrompt: analysis.propPrompt,
    projectPalette: {
      prompt: analysis.palettePrompt,
      imagePath: '',
      enabled: false,
      sourceReferenceCount: current.references.filter(({ enabled }) => enabled).length,
      updatedAt: nowIso(),
    },
    references: current.references.map((reference) => ({ ...reference, crop: { ...reference.crop } })),
    downstream: downstreamFor(renderMode),
  }
}
