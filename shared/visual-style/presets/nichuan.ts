/*
 * Builds the profile of a live-action preset. The texts go through presetProfile, which adds the
 * head ratios, the character sheet template and the downstream settings.
 */
import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

export const NICHUAN_PRESET_ID = 'nichuan'
export const NICHUAN_PRESET_NAME = '霓川电影仿真人'
export const NICHUAN_SHARED_PROMPT = '真人电影，霓川电影风格光影色彩。'
const NICHUAN_NEGATIVE_PROMPT =
  '3D动画、CG渲染、游戏画面、插画、二维平涂、卡通、建筑可视化、数字人、塑料皮肤、蜡像磨皮、网红脸、过度磨皮、字幕、平台水印、播放按钮、logo、乱码文字。'
/**
 * Scene, character and prop prompts are the shared prompt itself, so a change to
 * NICHUAN_SHARED_PROMPT reaches four fields of the profile at once.
 */
export const NICHUAN_SCENE_PROMPT = NICHUAN_SHARED_PROMPT
export const NICHUAN_CHARACTER_PROMPT = NICHUAN_SHARED_PROMPT
export const NICHUAN_PROP_PROMPT = NICHUAN_SHARED_PROMPT

export function createNichuanVisualStyleProfile(): VisualStyleProfile {
  // 'live-action' does more than label the profile: presetProfile derives the rec709 downstream
  // pair from it.
  return presetProfile({
    presetId: NICHUAN_PRESET_ID,
    name: NICHUAN_PRESET_NAME,
    renderMode: 'live-action',
    sharedPrompt: NICHUAN_SHARED_PROMPT,
    negativePrompt: NICHUAN_NEGATIVE_PROMPT,
    scene: {
      prompt: NICHUAN_SCENE_PROMPT,
      lighting: '冷暖混合色光与强烈明暗对比的电影布光，暗部有层次。',
      palette: '浓郁而有情绪的综合色彩，配合霓川式光影统一画面。',
      atmosphere: '真人电影空气感，保留真实摄影颗粒与克制的高光滚降。',
      camera: '16:9横版真人电影镜头语义，自然透视与适度景深，避免手机广角畸变。',
    },
    character: {
      prompt: NICHUAN_CHARACTER_PROMPT,
      skin: '真实演员皮肤，自然中国人肤色与霓川式电影调色，不做蜡像磨皮。',
      hair: '真实可打理、符合角色身份的电影级发型。',
      costume: '真实可穿着的电影级服装，干净整洁、维护完好、剪裁合体并符合角色身份。',
    },
    propPrompt: NICHUAN_PROP_PROMPT,
  })
}
