import { createGuomanSemiRealVisualStyleProfile, createRefinedSoftVisualStyleProfile } from './presets/common-3d'
import {
  createCommercialPolishedVisualStyleProfile,
  createNaturalLifeVisualStyleProfile,
} from './presets/common-live-action'
import { createCountyMarketRiseVisualStyleProfile } from './presets/county-market-rise'
import { createApocalypseRoadSurvivalVisualStyleProfile, createFemale3DVisualStyleProfile } from './presets/female-3d'
import {
  createMaleXianxiaChibiCompanionVisualStyleProfile,
  createMaleXianxiaXuanhuanVisualStyleProfile,
} from './presets/male-xianxia'
import { createNichuanVisualStyleProfile } from './presets/nichuan'
import { createRuralFemaleEntrepreneurshipVisualStyleProfile } from './presets/rural-female-entrepreneurship'
import { createSemiRealGuofengVisualStyleProfile } from './presets/semi-real-guofeng'
import type { VisualStyleProfile } from './types'

interface BuiltInVisualStylePreset {
  /** Stored in projects, so it never changes. */
  id: string
  name: string
  group: '常用画风' | '专项画风'
  summary: string
  /** A new profile with the same texts at every call. */
  create: () => VisualStyleProfile
}

function preset(
  group: BuiltInVisualStylePreset['group'],
  create: () => VisualStyleProfile,
  summary: string,
): BuiltInVisualStylePreset {
  const { presetId, name } = create()
  return { id: presetId, name, group, summary, create }
}

/** In the order of the style picker. */
export const BUILT_IN_VISUAL_STYLE_PRESETS: readonly BuiltInVisualStylePreset[] = [
  preset(
    '常用画风',
    createGuomanSemiRealVisualStyleProfile,
    '清楚骨相、成组发束、柔化PBR；适配仙侠玄幻、高武与古装历史，时代由正文决定。',
  ),
  preset(
    '常用画风',
    createRefinedSoftVisualStyleProfile,
    '柔润皮肤、细腻衣层、通透光影；适配甜宠、豪门、古言与萌宝，年龄与身份依正文。',
  ),
  preset(
    '常用画风',
    createNaturalLifeVisualStyleProfile,
    '可信选角、自然皮肤、生活摄影；适配年代、家庭、乡村与现实逆袭。',
  ),
  preset(
    '常用画风',
    createCommercialPolishedVisualStyleProfile,
    '精致服化、受控高光、商业影视摄影；适配豪门、职场、商战与古装言情。',
  ),
  preset('专项画风', createMaleXianxiaXuanhuanVisualStyleProfile, '苍青史诗版仙侠玄幻圣经，保留原有男频视觉。'),
  preset('专项画风', createFemale3DVisualStyleProfile, '保留原女频3D人物、场景与道具专项规则。'),
  preset(
    '专项画风',
    createApocalypseRoadSurvivalVisualStyleProfile,
    '沿用女频3D的半写实动漫渲染，以公路纵深、克制冷暖光和荒凉压抑感表现求生张力。',
  ),
  preset('专项画风', createSemiRealGuofengVisualStyleProfile, '古风柔光版半写实3D圣经。'),
  preset(
    '专项画风',
    createMaleXianxiaChibiCompanionVisualStyleProfile,
    '成人与幼态角色保持不同年龄比例、统一柔润CG渲染。',
  ),
  preset('专项画风', createCountyMarketRiseVisualStyleProfile, '县域经营、交易与成长阶段的现实商业短剧。'),
  preset('专项画风', createRuralFemaleEntrepreneurshipVisualStyleProfile, '乡村女性创业与家庭成长的自然摄影。'),
  preset('专项画风', createNichuanVisualStyleProfile, '保留原真人电影光影与色彩圣经。'),
]

/** The preset's profile; for any other id that of the library's default preset. */
export function createBuiltInVisualStyleProfile(presetId: string): VisualStyleProfile {
  const entry = BUILT_IN_VISUAL_STYLE_PRESETS.find(({ id }) => id === presetId)
  return entry ? entry.create() : createSemiRealGuofengVisualStyleProfile()
}
