// What the description and the pictures of one scene take from its family and from the project's style.
import { joinLines, linesOf } from '@shared/visual-style/prompt-text'
import { resolveSceneDesign } from '@shared/visual-style/scene-design'
import {
  buildSceneVisualStyleContext,
  buildVisualStyleNegativePrompt,
  resolveSceneVisualStyleProfile,
} from '@shared/visual-style/style-prompts'
import type { SceneArtDirection, VisualStyleProfile } from '@shared/visual-style/types'
import { resolveExplicitSceneBaseId } from './asset-state'
import { isReferenceOnlyStyleMode } from './reference-only'
import type { SceneFamilyRecord, SceneLocationRecord } from './types'

/** A stored scene, or the editor's form. */
export type PromptedScene = Pick<
  SceneLocationRecord,
  'name' | 'type' | 'description' | 'familyRole' | 'tags' | 'assetState'
> &
  Partial<Pick<SceneLocationRecord, 'visualDescription' | 'evidence' | 'sourceRefs' | 'sceneFacts'>>

export interface SceneArtContext {
  sceneArtDirection?: SceneArtDirection
  sceneArtSource: string
  sceneArtReason: string
  /** Empty for a base state. */
  sceneBaseVisualDescription: string
  sceneNegativePrompt: string
  sceneVisualStyleContext: string
}

export interface SceneSurroundings {
  family?: SceneFamilyRecord
  profile: VisualStyleProfile | null
  /** The project's scenes. */
  scenes: readonly SceneLocationRecord[]
  projectGenre: string
  worldviewEntries: readonly { title: string; content: string }[]
}

const REFERENCE_ONLY_CONTEXT = '纯参考图模式：媒介、光影与综合色彩由参考图决定，文字只编写空间事实和已定的表面设计。'

function designOf(
  scene: PromptedScene | undefined,
  { family, profile, projectGenre, worldviewEntries }: SceneSurroundings,
) {
  const livingStandard = scene?.assetState.livingStandard
  const snippets = [...(scene?.evidence ?? []), ...(scene?.sourceRefs ?? [])].map(({ snippet }) => snippet)
  const blueprint = family?.spatialBlueprint
  return resolveSceneDesign({
    projectDirection: profile?.scene.artDirection,
    familyDirection: blueprint?.artDirection,
    sceneIdentity: linesOf(scene?.name, scene?.familyRole, scene?.type).join(' '),
    livingStandard,
    // What the description begins with says most.
    sceneFacts: joinLines(
      linesOf(scene?.description, livingStandard, scene?.tags, snippets, scene?.sceneFacts?.colorAndMaterial),
    ),
    familyFacts: joinLines(
      linesOf(family?.name, family?.description, family?.sharedVisualRules, blueprint?.materialContinuityRules),
    ),
    projectFacts: joinLines([projectGenre, ...worldviewEntries.map(({ title, content }) => `${title} ${content}`)]),
  })
}

/** The profile with the direction that was resolved for one scene in the place of the project's choice. */
export function withSceneArtDirection(
  profile: VisualStyleProfile | null,
  artDirection: SceneArtDirection | undefined,
): VisualStyleProfile | null {
  return profile && { ...profile, scene: { ...profile.scene, artDirection } }
}

export function sceneArtGenerationContext(
  scene: PromptedScene | undefined,
  surroundings: SceneSurroundings,
): SceneArtContext {
  const { direction, source, reason } = designOf(scene, surroundings)
  const profile = withSceneArtDirection(surroundings.profile, direction)
  const baseId = scene && resolveExplicitSceneBaseId(scene)
  const referenceOnly = isReferenceOnlyStyleMode(surroundings.family)
  return {
    sceneArtDirection: direction,
    sceneArtSource: source,
    sceneArtReason: reason,
    sceneBaseVisualDescription: surroundings.scenes.find(({ id }) => id === baseId)?.visualDescription ?? '',
    sceneNegativePrompt: referenceOnly ? '' : buildVisualStyleNegativePrompt(profile, 'scene', direction),
    sceneVisualStyleContext: referenceOnly
      ? REFERENCE_ONLY_CONTEXT
      : buildSceneVisualStyleContext(profile && resolveSceneVisualStyleProfile(profile, direction)),
  }
}
