// How the choices of the environment design change a direction. What the author set beside the preset stays.
import { labelledOptions } from '@renderer/design/options'
import { normalizeSceneArtDirection } from '@shared/visual-style/scene-art-direction'
import {
  findSceneArtPreset,
  SCENE_FACILITY_LABELS,
  SCENE_RICHNESS_LABELS,
} from '@shared/visual-style/scene-art-presets'
import type { SceneArtDirection } from '@shared/visual-style/types'

/** A family without a direction of its own follows the project. */
export const INHERITED = 'inherited'
export const AUTOMATIC = 'automatic'
export const PICKED = 'picked'

export const SCENE_ART_MODE_LABELS = {
  [INHERITED]: '跟随项目',
  auto: '按场景自动匹配',
  [PICKED]: '指定美术',
  custom: '自定义',
  facts: '仅按已有资料',
}
export const RICHNESS_OPTIONS = labelledOptions({ [AUTOMATIC]: '按场景自动确定', ...SCENE_RICHNESS_LABELS })
export const FACILITY_OPTIONS = labelledOptions({ [AUTOMATIC]: '按场景用途与阶层自动确定', ...SCENE_FACILITY_LABELS })

export function modeOf(direction: SceneArtDirection | undefined, inherits: boolean): string {
  if (!direction) return inherits ? INHERITED : 'auto'
  return findSceneArtPreset(direction.presetId) ? PICKED : direction.presetId
}

/** A preset brings its own richness. An id that is none gives no direction. */
export function withPreset(direction: SceneArtDirection | undefined, presetId: string): SceneArtDirection | undefined {
  if (direction?.presetId === presetId) return direction
  const { customPrompt, facilityComplexity } = direction ?? {}
  return normalizeSceneArtDirection({ presetId, customPrompt, facilityComplexity })
}

export function withChanges(
  direction: SceneArtDirection | undefined,
  changes: Partial<Record<keyof SceneArtDirection, string>>,
) {
  return normalizeSceneArtDirection({ presetId: 'auto', ...direction, ...changes })
}
