// What the planning prompt says about the modules that a segment may be given.
import { STORYBOARD_MODULES } from './catalog'
import { HEAVY_FOCUSED_MODULE_IDS, SOLO_FOCUSED_MODULE_IDS } from './module-classes'
import type { StoryboardModuleId, StoryboardOptions } from './types'

const PRIVATE_CHAT_NOTE = '；原手机文字消息Q版演绎可作为该私聊模块的媒介表达变体，语音与电话不套用此表现'

function classWord(id: StoryboardModuleId): string {
  if (SOLO_FOCUSED_MODULE_IDS.has(id)) return '重专项·单段聚焦'
  return HEAVY_FOCUSED_MODULE_IDS.has(id) ? '常规专项·有限合批' : '轻量模块'
}

function moduleSection(ids: readonly StoryboardModuleId[], isExtreme: boolean): string[] {
  const lines = STORYBOARD_MODULES.filter(({ id }) => ids.includes(id)).map(({ id, label, hint }) => {
    const advice = id === 'private-chat' ? hint.replace(/。$/, '') + PRIVATE_CHAT_NOTE : hint
    return `- \`${id}\`（${label}｜${classWord(id)}）：${advice}`
  })
  if (lines.length) return ['### 本次已授权的表现模块（仅允许从中选择 `id`）', ...lines]
  return [
    '### 本次已授权的表现模块',
    isExtreme ? '- 无。仅可按下方规则标记情绪档。' : '- 无。所有视频段的 `"modules"` 都必须是 `[]`。',
  ]
}

export function buildAuthorizedModuleCatalogForPlan(options: StoryboardOptions): string {
  const isExtreme = options.emotionImpactLevel === 'extreme'
  const ifExtreme = (...lines: string[]) => (isExtreme ? lines : [])
  return [
    '以下仅列出本次用户已授权的专项模块与武戏能力。未列出的能力一律禁止启用。',
    '请逐段独立判断：纯日常或普通对话段必须保持 `"modules": []` 与 `"useWuxi": false`；只标记该段剧情真正触发的模块（建议 0–2 个），不得把整套授权照抄给每一段。',
    ...ifExtreme('情绪冲击参考只用于一到两个真正的核心高潮段；温和的开场、铺垫与挑衅段一律不用。'),
    '',
    ...moduleSection(options.creative?.modules ?? [], isExtreme),
    ...ifExtreme(
      '',
      '### 顶层情绪档的逐段路由',
      '- 本次已开启极致漫剧情绪爆发。阶段1只可在一到两个核心高潮段的 `modules` 中标记内部路由 `emotion-impact`，使其参考只进入这些段的生产批次；它不是可勾选的表现模块。',
    ),
    '',
    '### 本次武戏增强授权',
    options.wuxiEnabled
      ? '- 已授权 `useWuxi`。只有确实包含交手过招、斗法或高强度打斗的段落才设为 `true`；普通文戏、对话、铺垫与收尾段必须为 `false`。'
      : '- 未授权 `useWuxi`。所有视频段的 `"useWuxi"` 都必须是 `false`。',
  ].join('\n')
}
