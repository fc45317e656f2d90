// A scene follows its own palette, else its family's, else the project's.
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { SceneFamilyRecord } from './types'

const MAX_COLOR_RULE_LENGTH = 8000

export interface EffectivePalette {
  source: 'scene' | 'family' | 'project' | 'none'
  label: string
  prompt: string
  imagePath: string
}

type PaletteOwner = Pick<SceneFamilyRecord, 'name' | 'colorPaletteMode' | 'colorPaletteImages' | 'colorPalettePrompt'>

function ownPalette(
  source: 'scene' | 'family',
  owner: PaletteOwner | undefined,
  unnamed: string,
): EffectivePalette | undefined {
  const imagePath = owner?.colorPaletteImages.map((path) => path.trim()).find(Boolean)
  if (owner?.colorPaletteMode !== 'override' || !imagePath) return undefined
  return { source, label: `${owner.name.trim() || unnamed}色卡`, prompt: owner.colorPalettePrompt.trim(), imagePath }
}

function projectPalette(profile: VisualStyleProfile | null): EffectivePalette {
  const palette = profile?.projectPalette
  if (!palette?.enabled || !palette.imagePath.trim())
    return { source: 'none', label: '未启用色卡', prompt: '', imagePath: '' }
  return { source: 'project', label: '项目通用色卡', prompt: palette.prompt, imagePath: palette.imagePath.trim() }
}

export function resolveFamilyPaletteDisplay(
  family: PaletteOwner | undefined,
  profile: VisualStyleProfile | null,
): EffectivePalette {
  return ownPalette('family', family, '本场景族组') ?? projectPalette(profile)
}

export function resolveEffectiveScenePalette(
  scene: PaletteOwner | undefined,
  family: PaletteOwner | undefined,
  profile: VisualStyleProfile | null,
): EffectivePalette {
  return ownPalette('scene', scene, '本场景') ?? resolveFamilyPaletteDisplay(family, profile)
}

export function effectivePaletteColorRule({ source, label, prompt }: EffectivePalette): string {
  // From its fourth section on, a plan describes the palette card; a scene must not turn into one.
  const colours = prompt
    .trim()
    .replace(/\n[^\p{L}\p{N}\n]*四[、.．：:][\s\S]*/u, '')
    .slice(0, MAX_COLOR_RULE_LENGTH)
    .trim()
  if (source === 'none' || !colours) return ''
  return `当前生效色卡：${label}。以下内容仅作为场景调色约束，不触发色卡资产图生成；只继承其综合色彩规律和HEX颜色关系，不改变场景结构、空间身份、材质功能或剧情事实。\n${colours}`
}
