// What a batch dialog says about the style that the batch will use.
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { AssetEntityType } from '@shared/images/types'
import {
  findSceneArtPreset,
  SCENE_FACILITY_LABELS,
  SCENE_RICHNESS_LABELS,
} from '@shared/visual-style/scene-art-presets'
import type { SceneArtDirection, VisualStyleProfile } from '@shared/visual-style/types'

export interface BatchStyleInput {
  scope: AssetEntityType
  profile: VisualStyleProfile | null
  /** The scope's unified prefix. */
  prefix: string
  takesReferences: boolean
  characterStyle?: { name: string }
  sceneReferenceOnly?: boolean
}

function styleDetail({ scope, profile, prefix, takesReferences, characterStyle }: BatchStyleInput): string {
  const label = scope === 'character' ? '人物' : ASSET_KINDS[scope].label
  // What the author has written there stands first in the order, also above the style of the people.
  if (!profile && (prefix.trim() || !(scope === 'character' && characterStyle))) {
    if (!prefix.trim()) return `未填写${label}统一前缀，将使用基础图鉴提示词`
    return `${label}${scope === 'scene' ? '补充要求' : '统一前缀'}：${prefix.trim()}`
  }
  const setting = scope === 'scene' ? '项目画风' : `${label}专项风格`
  const count = profile?.references.filter(
    ({ enabled, role }) => enabled && (role === 'shared' || role === scope),
  ).length
  if (!count) return `${setting} · 使用当前预设的结构化文本`
  return `${setting} · ${takesReferences ? `本次会使用 ${count} 张参考图` : '当前线路仅使用预设文本，不发送参考图'}`
}

export function describeBatchStyle(input: BatchStyleInput): { name: string; detail: string } {
  const { scope, profile, characterStyle, sceneReferenceOnly } = input
  if (scope === 'scene' && sceneReferenceOnly)
    return { name: '参考图画风（纯参考图模式）', detail: '本次画法、光影与色彩使用已启用的参考图' }
  const name = (scope === 'character' && characterStyle?.name) || profile?.name || '旧版三前缀（兼容模式）'
  return { name, detail: styleDetail(input) }
}

export function describeBatchSceneDesign(direction: SceneArtDirection | undefined) {
  const byScene = '按场景自动确定'
  const complexity = direction?.facilityComplexity
  const facilities = complexity ? SCENE_FACILITY_LABELS[complexity] : '按场景用途与阶层自动确定'
  if (!direction || direction.presetId === 'auto') {
    const override = direction?.richnessOverride
    return { name: '按各场景自动匹配', richness: override ? SCENE_RICHNESS_LABELS[override] : byScene, facilities }
  }
  const { presetId, customPrompt } = direction
  if (presetId === 'facts') return { name: '仅按已有资料', richness: '按已有资料', facilities: '仅保留已有' }
  if (presetId === 'custom' && !customPrompt.trim())
    return { name: '自定义尚未填写，暂不生效', richness: byScene, facilities }
  const name = presetId === 'custom' ? '自定义环境设计' : (findSceneArtPreset(presetId)?.name ?? '按正文已有资料')
  return { name, richness: SCENE_RICHNESS_LABELS[direction.richness], facilities }
}
