import { joinLines, labelled, linesOf, type PromptText } from '../prompt-text'
import { sanitizeSceneVisualDescriptionText, sceneSafeProfile } from '../sanitizers'
import { resolveSceneArtDirection } from '../scene-art-direction'
import { buildSceneArtDirectionPrompt, buildSceneArtMoodPrompt } from '../scene-art-prompts'
import { mediumOf, resolveSceneVisualStyleProfile, type VisualStyleMedium } from '../style-prompts'
import { exceptNames } from '../word-patterns'
import { type AssetPromptInput, compilePrompt, type SceneImageFacts } from './assembly'
import { buildSceneSurfacePolicy, SCENE_CLEAN_PLATE_RULE } from './surfaces'

/** An empty room has no face to show its medium, and so slides into architectural photography or a rendering. */
export const SCENE_MEDIA_LOCKS: Readonly<Record<VisualStyleMedium, string>> = {
  'stylized-3d':
    '整幅画面必须是风格化3D动画电影的CG场景，建筑、陈设、植被与天空出自同一套造型和渲染；不得成为真人实拍、照片、建筑效果图或二维插画。',
  'live-action':
    '整幅画面必须是摄影机在实景或影视置景中拍下的真人影视空镜，光线与材料符合物理；不得成为3D动画、游戏画面、建筑效果图或插画。',
  drawn:
    '整幅画面的媒介与画法以项目统一视觉风格为准，建筑、陈设、植被与天空出自同一套画法；不得成为真人实拍、照片或建筑效果图。',
}

const REFERENCE_RULES: Readonly<Record<VisualStyleMedium, string>> = {
  'live-action':
    '场景风格参考图规则：只继承真人摄影方式、布光、曝光、空气感、色彩关系、真实材质和阶层完成度；不得复制参考图中的具体演员、具体建筑、构图、招牌、字幕、平台标识或播放控件。',
  drawn: '',
  'stylized-3d':
    '场景风格参考图规则：只继承适用于项目3D动画媒介的造型、光影、空气感、色彩关系和材质软硬度；若参考图含真人或照片质感，必须转译为项目当前风格化3D CG渲染，不得继承真人实拍或照片媒介；不得复制参考图中的具体人物、场景构图、字幕、平台标识或播放控件。',
}

export function formatSceneFacts(facts: SceneImageFacts = {}): string {
  const depths = [facts.foreground, facts.midground, facts.background].map((text) => text?.trim())
  const [foreground, midground, background] = depths.map((text) => text || '未指定')
  return joinLines([
    labelled('地点与时间', facts.locationTime),
    labelled('空间骨架', facts.spatialSkeleton),
    labelled('地面、墙面与主要材质', facts.materials),
    labelled('家具、门窗、载具和关键陈设', facts.fixtures),
    depths.some(Boolean) ? `前景：${foreground}；中景：${midground}；后景：${background}` : '',
    labelled('光源、色温与主色', facts.lighting),
    labelled('空气感与生活痕迹', facts.atmosphere),
    labelled('摄影与镜头', facts.camera),
  ])
}

export function compileSceneAssetPrompt(input: AssetPromptInput): string {
  const profile =
    input.profile && sceneSafeProfile(resolveSceneVisualStyleProfile(input.profile, input.sceneArtDirection))
  const direction = resolveSceneArtDirection(profile?.scene.artDirection, input.sceneArtDirection)
  const artLine = buildSceneArtDirectionPrompt(direction, 'image')
  const surfaceBlock = (facts: PromptText) =>
    joinLines([
      buildSceneSurfacePolicy({ ...input, facts, profile }),
      SCENE_CLEAN_PLATE_RULE,
      buildSceneArtMoodPrompt(direction),
    ])
  if (!profile) return joinLines([compilePrompt(input, { styleLines: [artLine] }), surfaceBlock(input.facts)])

  const { renderMode, scene } = profile
  const medium = mediumOf(profile)
  const inMedium = (text: PromptText) => {
    const joined = joinLines(linesOf(text))
    return renderMode === 'stylized-3d' ? exceptNames(joined, input.names, sanitizeSceneVisualDescriptionText) : joined
  }
  const facts = linesOf(formatSceneFacts(input.sceneFacts), input.facts)
  const texts = {
    facts: inMedium(facts),
    assetDescription: inMedium(input.assetDescription),
    legacyPrefix: inMedium(input.legacyPrefix),
  }
  const styleLines = [
    artLine,
    labelled('场景风格', scene.prompt),
    labelled('光线', scene.lighting),
    labelled('整体色彩倾向', scene.palette),
    labelled('空气感', scene.atmosphere),
    labelled('镜头语义', scene.camera),
    input.referenceCount ? REFERENCE_RULES[medium] : '',
  ]
  return compilePrompt(
    { ...input, ...texts, profile },
    { styleLines, mediaLock: SCENE_MEDIA_LOCKS[medium], finalConstraint: surfaceBlock(facts) },
  )
}
