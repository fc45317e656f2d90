// A scene follows its own palette, else its family's, else the project's.
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { SceneFamilyRecord } from './types'

const MAX_COLOR_RULE_LENGTH = 8000
/**
 * Needs six hex digits, so #fff is not seen as a colour. Without the g flag, test keeps no
 * position between lines.
 */
const COLOUR = /#[\da-f]{6}/i
/** However a model numbers its sections: 四、 （四） 第四部分 */
const FOURTH_SECTION = /^[^\p{L}\p{N}]*(?:四[\s、.．：:）)]|第四(?:部分|段|步|节))/u
/** Such as "### 4. 色板资产图提示词" or "【Negative Prompt】". */
const OF_THE_CARD = /^[^，。；：]{0,30}(?:提示词|资产图|Prompt)[^\p{L}\p{N}]*(?:：|$)/iu

export interface EffectivePalette {
  source: 'scene' | 'family' | 'project' | 'none'
  label: string
  prompt: string
  imagePath: string
}

/**
 * Scenes and families both carry these four fields, so one function can read either.
 */
type PaletteOwner = Pick<SceneFamilyRecord, 'name' | 'colorPaletteMode' | 'colorPaletteImages' | 'colorPalettePrompt'>

function ownPalette(
  source: 'scene' | 'family',
  owner: PaletteOwner | undefined,
  unnamed: string,
): EffectivePalette | undefined {
  const imagePath = owner?.colorPaletteImages.map((path) => path.trim()).find(Boolean)
  // A palette counts only with override mode and a picture that is not blank. A prompt alone is
  // not enough, and undefined passes the choice on to the next level.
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

/** From its fourth section on, a plan describes the palette card; a scene must not turn into one. */
function withoutCard(plan: string): string {
  const lines = plan.split('\n')
  const firstColour = lines.findIndex((line) => COLOUR.test(line))
  // The first line is never a cut, or a plan that opens with such a heading would come out empty.
  // A card heading counts only after the first colour line: with #AABBCC on the second line and 4.
  // 色板资产图提示词 on the third, the first two lines stay. A fourth section needs no colour before it.
  const isCard = (line: string, at: number) =>
    at > 0 && (FOURTH_SECTION.test(line) || (firstColour >= 0 && at > firstColour && OF_THE_CARD.test(line)))
  const end = lines.findIndex(isCard)
  return lines.slice(0, end < 0 ? lines.length : end).join('\n')
}

export function effectivePaletteColorRule({ source, label, prompt }: EffectivePalette): string {
  // The card is removed before the length limit applies, so its text cannot use up the 8000
  // characters.
  const colours = withoutCard(prompt.trim()).slice(0, MAX_COLOR_RULE_LENGTH).trim()
  // A palette without usable text gives an empty rule, not the introduction with nothing after it.
  if (source === 'none' || !colours) return ''
  return `当前生效色卡：${label}。以下内容仅作为场景调色约束，不触发色卡资产图生成；只继承其综合色彩规律和HEX颜色关系，不改变场景结构、空间身份、材质功能或剧情事实。\n${colours}`
}
