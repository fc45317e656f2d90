// A derived state is drawn from the picture of its base, so that the place stays the same place.
import { uniqueTrimmedList } from '@shared/values'
import { joinLines } from '@shared/visual-style/prompt-text'
import type { PromptedScene } from './art-context'
import { resolveExplicitSceneBaseId, sceneShouldRunAsDerivedState } from './asset-state'
import type { SceneImageMode } from './image-modes'
import type { SceneGenerationInput } from './image-prompt'
import { isReferenceOnlyStyleMode, sceneReferenceImagePaths } from './reference-only'
import type { SceneLocationRecord } from './types'

export type SceneReferenceSource = 'base-scene' | 'style-reference' | 'none'

const KEEP_THE_PLACE =
  '除目标状态明确要求变化的部分外，保持原图空间结构、建筑关系和材质体系；时代背景、世界观及未受变化影响的空间锚点保持连续。'

/**
 * Keyed by mode, so a new SceneImageMode does not compile until it has lines here. The grid lines
 * insist on nine cells because the attached base picture could otherwise pull the answer back to
 * one full scene.
 */
const CONTINUITY_LINES: Record<SceneImageMode, string[]> = {
  single: [
    '基于这张基础状态场景图生成目标状态图。',
    KEEP_THE_PLACE,
    '只改变目标状态允许变化的部分，禁止加入无关新元素。',
  ],
  'nine-grid': [
    '基于这张基础状态场景图生成目标状态的九宫格分镜板，不是单张场景图。',
    '输出必须是一张 16:9 横版 3 行 x 3 列九宫格，共 9 个等大画格，并带清晰白色分隔线。',
    KEEP_THE_PLACE,
    '九个画格只改变机位、景别和展示重点；目标状态允许变化的部分可以体现在九格里，禁止退化成单张完整场景图。',
  ],
}

export const SCENE_ROUTE_LABELS: Record<SceneReferenceSource, string> = {
  'style-reference': '当前图片线路·纯参考图风格',
  'base-scene': '高清修图·基础状态延续',
  none: '默认模型·文生图',
}

export function baseSceneOf(scene: PromptedScene, scenes: readonly SceneLocationRecord[]) {
  const baseId = resolveExplicitSceneBaseId(scene)
  // An id that no listed scene bears gives undefined, just as having no base does.
  return baseId ? scenes.find(({ id }) => id === baseId) : undefined
}

/**
 * The family's reference-only mode wins even when a base picture exists. An empty image path
 * counts as no base.
 */
export function sceneReferenceSource(input: SceneGenerationInput, baseImage?: string): SceneReferenceSource {
  if (isReferenceOnlyStyleMode(input.family)) return 'style-reference'
  return baseImage ? 'base-scene' : 'none'
}

/** The prompt and the ordered references of a request. Throws when a picture that it needs is missing. */
export function withSceneContinuity(
  { prompt, mode, scene }: { prompt: string; mode: SceneImageMode; scene: PromptedScene },
  input: SceneGenerationInput,
  base: { image?: string } | undefined,
): { prompt: string; imagePaths: string[] } {
  const source = sceneReferenceSource(input, base?.image)
  // A derived state must not fall back to plain text-to-image, as nothing would tie it to its
  // place. In a reference-only family the source is "style-reference", so this check lets a
  // derived state through without a base.
  if (source === 'none' && sceneShouldRunAsDerivedState(scene)) {
    // A base without a picture and no base at all call for different steps from the user, hence
    // two messages.
    const lack = base ? '依赖的基础图尚未生成，请先生成基础状态图' : '缺少基础状态依赖，请先选择基础状态'
    throw new Error((scene.name || '该变化状态') + lack)
  }
  const { styleReferencePaths, palette } = input
  const imagePaths = sceneReferenceImagePaths(styleReferencePaths, palette.imagePath, source === 'style-reference')
  if (source !== 'base-scene') return { prompt, imagePaths }
  // The base picture leads the list, since the lines put before the prompt speak of "这张基础状态场景图";
  // style and palette references follow it.
  return {
    prompt: joinLines([...CONTINUITY_LINES[mode], prompt]),
    imagePaths: uniqueTrimmedList([base?.image, ...imagePaths]),
  }
}
