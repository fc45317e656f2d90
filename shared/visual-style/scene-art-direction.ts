import { choice, isOneOf, isRecord, trimmedText } from '@shared/values'
import { findSceneArtPreset, SCENE_RICHNESS_LABELS } from './scene-art-presets'
import {
  FACILITY_USES,
  SCENE_ART_MODES,
  SCENE_ART_RICHNESS_LEVELS,
  SCENE_FACILITY_COMPLEXITIES,
  type SceneArtDirection,
} from './types'

export const MAX_SCENE_ART_CUSTOM_PROMPT_LENGTH = 1000

export function normalizeSceneArtDirection(value: unknown): SceneArtDirection | undefined {
  if (!isRecord(value)) return undefined
  const preset = findSceneArtPreset(value.presetId)
  const presetId = preset?.id ?? choice(value.presetId, SCENE_ART_MODES, undefined)
  if (!presetId) return undefined

  const direction: SceneArtDirection = {
    presetId,
    richness: choice(value.richness, SCENE_ART_RICHNESS_LEVELS, preset?.richness ?? 'refined'),
    customPrompt: trimmedText(value.customPrompt, MAX_SCENE_ART_CUSTOM_PROMPT_LENGTH),
  }
  if (isOneOf(value.richnessOverride, SCENE_ART_RICHNESS_LEVELS)) direction.richnessOverride = value.richnessOverride
  if (isOneOf(value.facilityComplexity, SCENE_FACILITY_COMPLEXITIES))
    direction.facilityComplexity = value.facilityComplexity
  if (isOneOf(value.facilityUse, FACILITY_USES)) direction.facilityUse = value.facilityUse
  if (value.isMatched === true) direction.isMatched = true
  return direction
}

export function sceneArtDirectionName(direction: SceneArtDirection): string {
  return findSceneArtPreset(direction.presetId)?.name ?? '自定义'
}

export function describeSceneArtDirection(value: unknown): string {
  const direction = normalizeSceneArtDirection(value)
  if (!direction || direction.presetId === 'auto') return '按场景自动匹配'
  if (direction.presetId === 'facts') return '仅按已有资料'
  return `${sceneArtDirectionName(direction)} · ${SCENE_RICHNESS_LABELS[direction.richness]}`
}

/** A family's own selection replaces the project's as a whole. */
export function resolveSceneArtDirection(
  projectDirection: unknown,
  familyDirection: unknown,
): SceneArtDirection | undefined {
  return normalizeSceneArtDirection(familyDirection) ?? normalizeSceneArtDirection(projectDirection)
}
