// From a vision model's reply to an analysis, and from that to a profile.
import { findWholeRecord } from '@shared/ai/extract-json'
import { asRecord, nowIso, scalarText, type UnknownRecord } from '@shared/values'
import { CHARACTER_ASSET_SHEET_PROMPT } from './character-prompts'
import { inferVisualStyleRenderMode } from './custom-profile'
import { ADULT_HEAD_RATIO, DEFAULT_CHILD_HEAD_RATIO, downstreamFor } from './presets/preset-profile'
import { explicitStyleWishes, sanitizeCharacterSkinPrompt, sanitizeCustomVisualStylePositiveText } from './sanitizers'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleAnalysis, type VisualStyleProfile } from './types'

const MAX_NAME_LENGTH = 80

function parseJsonObjectText(reply: string): UnknownRecord {
  const found = findWholeRecord(reply)
  if (!found) throw new Error('视觉模型没有返回JSON视觉圣经')
  return found.data
}

/** What the model has left out is blank. Fails only where it has described no style at all. */
export function parseVisualStyleAnalysisResponse(reply: string, constraint = ''): VisualStyleAnalysis {
  const root = parseJsonObjectText(reply)
  const scene = asRecord(root.scene)
  const character = asRecord(root.character)
  const seenMode = inferVisualStyleRenderMode(scalarText(root.renderMode).replaceAll('_', '-'))
  const renderMode = inferVisualStyleRenderMode(constraint, seenMode)
  const wishes = explicitStyleWishes(constraint)
  const positive = (record: UnknownRecord, key: string) =>
    sanitizeCustomVisualStylePositiveText(scalarText(record[key]), { ...wishes, character: record === character })

  if (![root.sharedPrompt, scene.prompt, character.prompt].some((text) => scalarText(text)))
    throw new Error('视觉模型的回答里没有视觉风格')

  return {
    name: scalarText(root.name).slice(0, MAX_NAME_LENGTH),
    renderMode,
    sharedPrompt: positive(root, 'sharedPrompt'),
    negativePrompt: scalarText(root.negativePrompt),
    scene: {
      prompt: positive(scene, 'prompt'),
      lighting: scalarText(scene.lighting),
      palette: positive(scene, 'palette'),
      atmosphere: positive(scene, 'atmosphere'),
      camera: scalarText(scene.camera),
    },
    character: {
      prompt: positive(character, 'prompt'),
      skin: sanitizeCharacterSkinPrompt(scalarText(character.skin), renderMode),
      hair: scalarText(character.hair),
      costume: positive(character, 'costume'),
    },
    propPrompt: positive(root, 'propPrompt'),
    palettePrompt: positive(root, 'palettePrompt'),
  }
}

const filled = <Part extends object>(current: Part, analyzed: Partial<Part>): Part => ({
  ...current,
  ...Object.fromEntries(Object.entries(analyzed).filter(([, text]) => text !== '')),
})

/**
 * A proposal for the author to review. What the analysis has left out stays as it is. Its palette is a plan: without a
 * picture, and switched off.
 */
export function applyVisualStyleAnalysis(
  current: VisualStyleProfile,
  analysis: VisualStyleAnalysis,
  constraint = '',
): VisualStyleProfile {
  const renderMode = inferVisualStyleRenderMode(constraint, analysis.renderMode)
  const { name, sharedPrompt, negativePrompt, propPrompt, palettePrompt } = analysis
  return {
    ...filled(current, { name, sharedPrompt, negativePrompt, propPrompt }),
    schemaVersion: 1,
    presetId: CUSTOM_VISUAL_STYLE_PRESET_ID,
    madeFrom: undefined,
    renderMode,
    styleConstraint: constraint.trim(),
    scene: { ...filled(current.scene, analysis.scene), surfaceAging: 'controlled' },
    character: {
      ...filled(current.character, analysis.character),
      adultHeadRatio: ADULT_HEAD_RATIO,
      childHeadRatio: DEFAULT_CHILD_HEAD_RATIO,
      assetSheetPrompt: CHARACTER_ASSET_SHEET_PROMPT,
    },
    projectPalette: palettePrompt
      ? {
          prompt: palettePrompt,
          imagePath: '',
          enabled: false,
          sourceReferenceCount: current.references.filter(({ enabled }) => enabled).length,
          updatedAt: nowIso(),
        }
      : undefined,
    downstream: downstreamFor(renderMode),
  }
}
