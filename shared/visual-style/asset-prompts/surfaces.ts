// Wear and dirt appear where the story or the author asks for them, and nowhere else.
import { affirmativeVisualFacts } from '../affirmative-facts'
import { linesOf } from '../prompt-text'
import { EXPLICIT_CUSTOM_DISTRESS_STYLE_RE } from '../sanitizers'
import { mediumOf } from '../style-prompts'
import type { AssetPromptInput } from './assembly'

const STATED_DAMAGE =
  /废墟|废弃|残破|残垣|坍塌|倒塌|损毁|烧毁|焦黑|荒废|年久失修|剥落|龟裂|锈蚀|锈迹|霉斑|积灰|蛛网|血迹|弹孔|碎(?:裂|片|了|落)|打碎|被砸|砸[毁烂坏碎]|掀翻|翻倒|冲毁|炸毁|狼藉|破洞|开裂|裂缝|破[庙屋窗墙瓦]|[熏烧]黑|烧焦|焚毁|脱落|断壁|弹痕|漏雨|发霉|蒙尘|灰尘|污渍|油[渍污]|(?:爆炸|轰炸|火灾|地震)后/

export const SCENE_CLEAN_PLATE_RULE =
  '空场景底板规则：画面中没有任何人物、人群、背影、剪影、肢体或人的倒影，也没有字幕、说明文字、水印、标志和界面元素；表演区与通道保持空出，供之后放入角色。'

const SURFACES = {
  'stylized-3d':
    '大面干净完整，材质靠色块、粗糙度和柔和的低频变化来区分；细节集中在结构转折、收边与视觉焦点，不满铺噪点、碎纹或照片贴图。',
  'live-action':
    '材料保有本来的纹理、接缝与反光，尺度准确，使用痕迹轻微且只在常被触碰之处；不过度锐化，也不抹成塑料般的光面。',
  drawn: '材料各有清楚可辨的质感，大面完整，细节集中在结构转折、收边与视觉焦点。',
}

const STATED_DISTRESS_RULE =
  '资料写明的破损、污迹或陈旧如实呈现，只落在写明的位置，程度不加码，并看得出成因；其余表面保持完整，空间结构与通路仍然清楚。'
const NO_DISTRESS_RULE =
  '资料没有写明损坏，场所即处于正常维护之中：不自行添加裂缝、剥落、锈迹、霉斑、污渍、垃圾或满地杂物，不靠脏乱表现年代与清贫。'

export function sceneHasExplicitSurfaceDistressIntent(input: AssetPromptInput): boolean {
  const { facts, assetDescription, outputPrompt, legacyPrefix, profile } = input
  const lines = linesOf(facts, assetDescription, outputPrompt, legacyPrefix, profile?.styleConstraint)
  const stated = affirmativeVisualFacts(lines.join('\n'))
  return EXPLICIT_CUSTOM_DISTRESS_STYLE_RE.test(stated) || STATED_DAMAGE.test(stated)
}

export function buildSceneSurfacePolicy(input: AssetPromptInput): string {
  const wear = sceneHasExplicitSurfaceDistressIntent(input) ? STATED_DISTRESS_RULE : NO_DISTRESS_RULE
  return `场景表面细节规则：${SURFACES[input.profile ? mediumOf(input.profile) : 'drawn']}${wear}`
}
