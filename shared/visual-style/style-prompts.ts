// What a profile gives to the prompts of one scene, prop or character.

import {
  createMaleXianxiaChibiCompanionVisualStyleProfile,
  createMaleXianxiaXuanhuanVisualStyleProfile,
  XIANXIA_GENRE_BANS,
} from './presets/male-xianxia'
import { joinLines, labelled, negativeList } from './prompt-text'
import { resolveSceneArtDirection } from './scene-art-direction'
import { sceneArtDesignText } from './scene-art-prompts'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleProfile, type VisualStyleRenderMode } from './types'

/** The presets whose texts paint their own genre's architecture. */
const GENRE_BOUND_PROFILES = [
  createMaleXianxiaXuanhuanVisualStyleProfile(),
  createMaleXianxiaChibiCompanionVisualStyleProfile(),
]

const NEUTRAL_SHARED_PROMPT =
  '中式半写实3D动画CG（stylized realism），高品质国漫动画渲染；采用动画化的柔和PBR，大形清楚，材质变化低频，高光柔和滚降，没有照片纹理或廉价游戏感。' +
  '场所的主体、尺度、阶层、已有构件与材料来自正文和场景族组，未指定的表面工艺与装饰遵循本场景的环境设计，没有设计的依正文。'

const NEUTRAL_SCENE_TEXTS = {
  prompt:
    '电影级半写实3D动画环境，以大形、轮廓、材质分区与色块塑造可供表演的空间；保留已确认的出入口、表演区、陈设和动线。' +
    '尺度与材料服从正文，画风预设不额外添加殿宇、悬崖或云阶。装饰丰富度落实在已有构件的工艺、收边、层次与纹样主次上，通路保持可用，焦点保持清楚；' +
    '灵力、阵法与异象只在剧情需要时出现，损毁只按已确认的事实呈现。',
  lighting:
    '主光的来源、时间与方向遵循场景事实；未写明时沿用项目的冷色环境补光与少量暖色局部光，高光柔和，暗部可读。' +
    '已有灯具和反射以动画方式表现，局部能量光不得压过空间，不凭空添加神光或灯具。',
  atmosphere:
    '细腻清透的动画空气感与自然的空气透视，纵深符合室内外的实际尺度；云海、山岚、体积光束和粒子只在地点与剧情支持时出现，不遮挡主体、表演区或动线。',
  camera:
    '16:9横版，透视自然，比例稳定，景别与焦段随空间和镜头任务确定，不做超广角拉伸；四个视角只改变机位的方向与高度，保持同一布局和同一组材质锚点。',
}

/** A custom style that is not filmed can be 2D as well as 3D, and says so itself. */
export type VisualStyleMedium = VisualStyleRenderMode | 'drawn'

export const mediumOf = ({ presetId, renderMode }: VisualStyleProfile): VisualStyleMedium =>
  presetId === CUSTOM_VISUAL_STYLE_PRESET_ID && renderMode === 'stylized-3d' ? 'drawn' : renderMode

const MEDIA: Readonly<Record<VisualStyleMedium, string>> = {
  'live-action': '真人实拍',
  'stylized-3d': '风格化3D动画',
  drawn: '风格化动画',
}

export const firstWords = ({ sharedPrompt }: VisualStyleProfile) => sharedPrompt.replace(/[。；\n].*/s, '')

/** The name of such a style may be left from a preset. */
export const inOwnWords = (profile: VisualStyleProfile, usual: string) =>
  mediumOf(profile) === 'drawn' ? firstWords(profile) : usual

/** 女频3D（风格化3D动画）. */
export const describeMedium = (profile: VisualStyleProfile) =>
  `${inOwnWords(profile, profile.name)}（${MEDIA[mediumOf(profile)]}）`

const MEDIUM_BANS: Readonly<Record<VisualStyleRenderMode, string>> = {
  'live-action': '3D动画、CG渲染、游戏画面、插画、二维平涂、卡通、建筑可视化',
  'stylized-3d': '真人实拍、纯照片质感、真人影视剧照、摄影棚实拍、建筑摄影、照片级建筑可视化',
}
const PRODUCT_SHOT_BANS = '电商商品广告、产品目录摄影、摄影棚产品照、反射台商品展示、促销海报式道具图'

/** Where a scene has a design of its own, the genre-bound default texts give way. Texts that the user edited stay. */
export function resolveSceneVisualStyleProfile(
  profile: VisualStyleProfile,
  familyDirection?: unknown,
): VisualStyleProfile {
  const artDirection = resolveSceneArtDirection(profile.scene.artDirection, familyDirection)
  if (profile.renderMode !== 'stylized-3d' || !artDirection) return profile
  if (artDirection.presetId !== 'facts' && !sceneArtDesignText(artDirection)) return profile

  const isDefault = (field: 'sharedPrompt' | 'negativePrompt') =>
    GENRE_BOUND_PROFILES.some((preset) => preset[field] === profile[field])
  const sceneText = (field: keyof typeof NEUTRAL_SCENE_TEXTS) =>
    GENRE_BOUND_PROFILES.some((preset) => preset.scene[field] === profile.scene[field])
      ? NEUTRAL_SCENE_TEXTS[field]
      : profile.scene[field]
  return {
    ...profile,
    sharedPrompt: isDefault('sharedPrompt') ? NEUTRAL_SHARED_PROMPT : profile.sharedPrompt,
    negativePrompt: isDefault('negativePrompt') ? withoutGenreBans(profile.negativePrompt) : profile.negativePrompt,
    scene: {
      ...profile.scene,
      artDirection,
      prompt: sceneText('prompt'),
      lighting: sceneText('lighting'),
      atmosphere: sceneText('atmosphere'),
      camera: sceneText('camera'),
    },
  }
}

function withoutGenreBans(negativePrompt: string): string {
  const terms = negativePrompt.replace(/。$/, '').split('、')
  return negativeList(
    ...terms.filter((term) => !XIANXIA_GENRE_BANS.includes(term)),
    '杂乱无层次的纹样堆砌、装饰遮挡通路',
  )
}

export function buildVisualStyleNegativePrompt(
  profile: VisualStyleProfile | null | undefined,
  scope: 'scene' | 'prop' | 'character',
  sceneArtDirection?: unknown,
): string {
  if (!profile) return ''
  const { negativePrompt } = scope === 'scene' ? resolveSceneVisualStyleProfile(profile, sceneArtDirection) : profile
  const bans = scope === 'prop' ? PRODUCT_SHOT_BANS : MEDIUM_BANS[profile.renderMode]
  return [negativePrompt.trim(), bans].filter(Boolean).join('；')
}

/** For the prompt that writes a character's look, from which its pictures are then drawn. */
export function buildCharacterVisualStyleContext(profile: VisualStyleProfile, isOverseas = false): string {
  const { character } = profile
  return joinLines([
    labelled('最终媒介', inOwnWords(profile, MEDIA[profile.renderMode])),
    labelled('人物风格', character.prompt),
    // The presets cast in China.
    labelled('皮肤', isOverseas ? character.skin.replace('中国人肤色', '肤色') : character.skin),
    labelled('头发', character.hair),
    labelled('服装', character.costume),
  ])
}

/** For prompts that write a scene's description. Takes the profile as adapted to that scene. */
export function buildSceneVisualStyleContext(profile: VisualStyleProfile | null | undefined): string {
  if (!profile) return ''
  return joinLines([
    labelled('项目视觉风格', inOwnWords(profile, profile.name)),
    labelled('场景美术参考', profile.scene.prompt),
    labelled('光线参考', profile.scene.lighting),
    labelled('整体配色参考', profile.scene.palette),
    labelled('空气感参考', profile.scene.atmosphere),
  ])
}
