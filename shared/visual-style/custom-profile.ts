import { trimmedText } from '@shared/values'
import { normalizeVisualStyleProfile } from './normalize-profile'
import { downstreamFor } from './presets/preset-profile'
import { createSemiRealGuofengVisualStyleProfile } from './presets/semi-real-guofeng'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleProfile, type VisualStyleRenderMode } from './types'

const REFUSES_LIVE_ACTION = /(?:不要|拒绝|禁止|排除|不是|非)\s*(?:真人|实拍|摄影|live[ -]?action|real actor)/
const REFUSES_3D = /(?:不要|拒绝|禁止|排除|不是|非)\s*(?:3d|三维|动画|动漫cg|stylized)/
const ASKS_LIVE_ACTION = /真人|实拍|摄影|影视剧|电视剧|live[ -]?action|real actor/
const ASKS_3D = /\b3d\b|三维|动画|动漫cg|3d\s*cg|stylized/

const REFUSAL =
  '不[要能得许想做用是像带含]|不喜欢|讨厌|拒绝|禁止|避免|排除|防止|杜绝|去掉|减少|没有|并非|而非|[切请]勿|(?<![特区分差])别|少[一点些用]|非(?![常凡])|无(?![人限])'
const COMPARISON = '(?<![图影头肖雕偶成录])像(?!素)|类似|接近|参考|借鉴|模仿|仿|媲美|堪比|比(?=[^，。；]{1,8}更)'
/** What somebody refuses or compares with, to the end of the clause: 避免真人照片感, 像电视剧. */
const NOT_ASKED_FOR = new RegExp(
  `(?:${REFUSAL}|${COMPARISON})(?:(?!而[是要]|但|改[为用成]|换成)[^，。；！,;!\\n])*`,
  'g',
)

/** The medium that the user's constraint asks for; `fallback` when it asks for both or neither. */
export function inferVisualStyleRenderMode(
  constraint: string,
  fallback: VisualStyleRenderMode = 'stylized-3d',
): VisualStyleRenderMode {
  const text = trimmedText(constraint).toLowerCase()
  const wish = text.replace(NOT_ASKED_FOR, '')
  const liveAction = ASKS_LIVE_ACTION.test(wish) && !REFUSES_LIVE_ACTION.test(text)
  const stylized = ASKS_3D.test(wish) && !REFUSES_3D.test(text)
  if (liveAction === stylized) return fallback
  return liveAction ? 'live-action' : 'stylized-3d'
}

export function customVisualStyleName(name: string): string {
  return `${name.replace(/（自定义）$/, '')}（自定义）`
}

/** What a profile takes along when it becomes a custom one. */
export const originOf = ({ presetId, madeFrom }: VisualStyleProfile): Pick<VisualStyleProfile, 'madeFrom'> =>
  presetId === CUSTOM_VISUAL_STYLE_PRESET_ID ? (madeFrom ? { madeFrom } : {}) : { madeFrom: presetId }

export function createCustomVisualStyleProfile(source?: unknown, constraint = ''): VisualStyleProfile {
  const base = normalizeVisualStyleProfile(source) ?? createSemiRealGuofengVisualStyleProfile()
  const renderMode = inferVisualStyleRenderMode(constraint, base.renderMode)
  return {
    ...base,
    ...(source ? originOf(base) : {}),
    presetId: CUSTOM_VISUAL_STYLE_PRESET_ID,
    name: source ? customVisualStyleName(base.name) : '自定义视觉风格（待分析）',
    renderMode,
    styleConstraint: trimmedText(constraint),
    downstream: downstreamFor(renderMode),
  }
}
