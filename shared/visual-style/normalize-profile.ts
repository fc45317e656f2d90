import {
  asList,
  asRecord,
  choice,
  clamp,
  isOneOf,
  isRecord,
  recordList,
  textFields,
  trimmedList,
  type UnknownRecord,
} from '@shared/values'
import { BUILT_IN_VISUAL_STYLE_PRESETS } from './built-in-presets'
import { CHARACTER_ASSET_SHEET_PROMPT } from './character-prompts'
import { createCountyMarketRiseVisualStyleProfile } from './presets/county-market-rise'
import { ADULT_HEAD_RATIO } from './presets/preset-profile'
import { createSemiRealGuofengVisualStyleProfile } from './presets/semi-real-guofeng'
import { normalizeReference } from './references'
import { normalizeSceneArtDirection } from './scene-art-direction'
import { cleanText, storedCount, storedNumber } from './stored-values'
import {
  type CharacterCanvasStyle,
  COLOR_MANAGEMENTS,
  CUSTOM_VISUAL_STYLE_PRESET_ID,
  MATERIAL_WORKFLOWS,
  VISUAL_STYLE_RENDER_MODES,
  type VisualStyleCharacterRules,
  type VisualStyleProfile,
  type VisualStyleProjectPalette,
  type VisualStyleRenderMode,
  type VisualStyleSceneRules,
} from './types'

const MIN_CHILD_HEAD_RATIO = 3
const MAX_CHILD_HEAD_RATIO = 7

// Built once, as every project is normalized at each load and save. Only texts and numbers are ever taken from them.
const PRESET_PROFILES = new Map<unknown, VisualStyleProfile>(
  BUILT_IN_VISUAL_STYLE_PRESETS.map(({ id, create }) => [id, create()]),
)
const DEFAULT_PROFILES: Record<VisualStyleRenderMode, VisualStyleProfile> = {
  'stylized-3d': createSemiRealGuofengVisualStyleProfile(),
  'live-action': createCountyMarketRiseVisualStyleProfile(),
}

/** Null for whatever has no valid render mode; any other gap is filled from the profile's preset. */
export function normalizeVisualStyleProfile(value: unknown): VisualStyleProfile | null {
  if (!isRecord(value) || !isOneOf(value.renderMode, VISUAL_STYLE_RENDER_MODES)) return null
  const isCustom = value.presetId === CUSTOM_VISUAL_STYLE_PRESET_ID
  const fallback = isCustom
    ? DEFAULT_PROFILES[value.renderMode]
    : (PRESET_PROFILES.get(value.presetId) ?? DEFAULT_PROFILES['stylized-3d'])
  const characterCanvasStyle = normalizeCanvasStyle(asRecord(value.characterCanvasStyle))
  const projectPalette = normalizeProjectPalette(asRecord(value.projectPalette))
  const ownTexts = trimmedList(value.ownTexts)
  const formerStyles = asRecord(value.formerStyles)
  const downstream = asRecord(value.downstream)

  return {
    schemaVersion: 1,
    presetId: isCustom ? CUSTOM_VISUAL_STYLE_PRESET_ID : fallback.presetId,
    ...(isCustom && PRESET_PROFILES.has(value.madeFrom) && { madeFrom: cleanText(value.madeFrom) }),
    name: cleanText(value.name, fallback.name),
    renderMode: fallback.renderMode,
    styleConstraint: isCustom ? cleanText(value.styleConstraint) : '',
    sharedPrompt: cleanText(value.sharedPrompt, fallback.sharedPrompt),
    negativePrompt: cleanText(value.negativePrompt, fallback.negativePrompt),
    scene: normalizeSceneRules(asRecord(value.scene), fallback.scene),
    character: normalizeCharacterRules(asRecord(value.character), fallback.character),
    ...(characterCanvasStyle && { characterCanvasStyle }),
    propPrompt: cleanText(value.propPrompt, fallback.propPrompt),
    ...(ownTexts.length > 0 && { ownTexts }),
    ...(projectPalette && { projectPalette }),
    ...(value.formerStyles !== undefined && { formerStyles: textFields(formerStyles, ...Object.keys(formerStyles)) }),
    references: asList(value.references).flatMap((entry) => normalizeReference(entry) ?? []),
    downstream: {
      materialWorkflow: choice(downstream.materialWorkflow, MATERIAL_WORKFLOWS, fallback.downstream.materialWorkflow),
      colorManagement: choice(downstream.colorManagement, COLOR_MANAGEMENTS, fallback.downstream.colorManagement),
    },
  }
}

function normalizeSceneRules(scene: UnknownRecord, fallback: VisualStyleSceneRules): VisualStyleSceneRules {
  const artDirection = normalizeSceneArtDirection(scene.artDirection)
  return {
    ...(artDirection && { artDirection }),
    prompt: cleanText(scene.prompt, fallback.prompt),
    lighting: cleanText(scene.lighting, fallback.lighting),
    palette: cleanText(scene.palette, fallback.palette),
    atmosphere: cleanText(scene.atmosphere, fallback.atmosphere),
    camera: cleanText(scene.camera, fallback.camera),
    surfaceAging: 'controlled',
  }
}

function normalizeCharacterRules(
  character: UnknownRecord,
  fallback: VisualStyleCharacterRules,
): VisualStyleCharacterRules {
  const childHeadRatio = storedNumber(character.childHeadRatio, fallback.childHeadRatio)
  return {
    prompt: cleanText(character.prompt, fallback.prompt),
    adultHeadRatio: ADULT_HEAD_RATIO,
    childHeadRatio: clamp(childHeadRatio, MIN_CHILD_HEAD_RATIO, MAX_CHILD_HEAD_RATIO),
    skin: cleanText(character.skin, fallback.skin),
    hair: cleanText(character.hair, fallback.hair),
    costume: cleanText(character.costume, fallback.costume),
    // The layout checks rely on this one template, so older stored layouts are replaced.
    assetSheetPrompt: CHARACTER_ASSET_SHEET_PROMPT,
  }
}

function normalizeCanvasStyle(style: UnknownRecord): CharacterCanvasStyle | undefined {
  const id = cleanText(style.id)
  const prompt = cleanText(style.prompt)
  if (!id || !prompt) return undefined
  return {
    id,
    category: cleanText(style.category, '3D风格'),
    name: cleanText(style.name, '画布图片风格'),
    description: cleanText(style.description),
    prompt,
    preview: cleanText(style.preview),
    renderMode: choice(style.renderMode, VISUAL_STYLE_RENDER_MODES, 'stylized-3d'),
  }
}

function normalizeProjectPalette(palette: UnknownRecord): VisualStyleProjectPalette | undefined {
  const prompt = cleanText(palette.prompt)
  if (!prompt) return undefined
  const imagePath = cleanText(palette.imagePath)
  const earlierCards = recordList(palette.earlierCards)
    .map((card) => ({ prompt: cleanText(card.prompt), imagePath: cleanText(card.imagePath) }))
    .filter((card) => card.prompt)
  return {
    prompt,
    imagePath,
    enabled: palette.enabled === true && imagePath !== '',
    sourceReferenceCount: storedCount(palette.sourceReferenceCount),
    updatedAt: cleanText(palette.updatedAt),
    ...(earlierCards.length > 0 && { earlierCards }),
  }
}
