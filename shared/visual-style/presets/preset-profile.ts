/*
 * Turns the texts of one built-in preset into a whole profile. presetProfile copies the texts,
 * sets the values that presets do not choose, and asks downstreamFor for the settings that follow
 * from the render mode.
 */
import { CHARACTER_ASSET_SHEET_PROMPT } from '../character-prompts'
import type {
  VisualStyleCharacterRules,
  VisualStyleDownstream,
  VisualStyleProfile,
  VisualStyleRenderMode,
  VisualStyleSceneRules,
} from '../types'

export const ADULT_HEAD_RATIO = 7.5
export const DEFAULT_CHILD_HEAD_RATIO = 5.5

/** What differs from one built-in preset to the next. */
interface PresetTexts
  extends Pick<
    VisualStyleProfile,
    'presetId' | 'name' | 'renderMode' | 'sharedPrompt' | 'negativePrompt' | 'propPrompt'
  > {
  /**
   * A preset cannot set these two: surfaceAging is fixed in presetProfile, and artDirection stays
   * absent until a project chooses one.
   */
  scene: Omit<VisualStyleSceneRules, 'artDirection' | 'surfaceAging'>
  character: Pick<VisualStyleCharacterRules, 'prompt' | 'skin' | 'hair' | 'costume'> & { childHeadRatio?: number }
}

export function downstreamFor(renderMode: VisualStyleRenderMode): VisualStyleDownstream {
  // A mode other than 'live-action' gets the 3D pair.
  return renderMode === 'live-action'
    ? { materialWorkflow: 'live-action-production', colorManagement: 'rec709-log-compatible' }
    : { materialWorkflow: 'gltf-metallic-roughness', colorManagement: 'filmic-agx-aces-compatible' }
}

/**
 * Each call returns new scene, character and references objects, so a caller may edit the result
 * without touching the preset.
 */
export function presetProfile(texts: PresetTexts): VisualStyleProfile {
  // The default stands in for undefined alone. A given ratio passes through without a range check.
  const { prompt, childHeadRatio = DEFAULT_CHILD_HEAD_RATIO, skin, hair, costume } = texts.character
  return {
    schemaVersion: 1,
    presetId: texts.presetId,
    name: texts.name,
    renderMode: texts.renderMode,
    styleConstraint: '',
    sharedPrompt: texts.sharedPrompt,
    negativePrompt: texts.negativePrompt,
    scene: { ...texts.scene, surfaceAging: 'controlled' },
    character: {
      prompt,
      adultHeadRatio: ADULT_HEAD_RATIO,
      childHeadRatio,
      skin,
      hair,
      costume,
      assetSheetPrompt: CHARACTER_ASSET_SHEET_PROMPT,
    },
    propPrompt: texts.propPrompt,
    references: [],
    downstream: downstreamFor(texts.renderMode),
  }
}
