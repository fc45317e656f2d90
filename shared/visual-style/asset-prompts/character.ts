// A character's picture takes its style from the canvas style and the references, never from the profile's texts.
import { CHARACTER_ASSET_SHEET_PROMPT, NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT } from '../character-prompts'
import { linesOf, type PromptText } from '../prompt-text'
import type { AssetPromptInput } from './assembly'
import { CROWD_LAYOUTS, CROWD_SCALE_INSTRUCTIONS } from './crowd-layouts'

type CrowdScale = 'standard' | 'dozens' | 'hundreds'

const WHITE = '(?:纯白|全白|白色|雪白|象牙白|米白|奶白)'
const CLOTHING =
  '(?:服装|衣服|衣着|服饰|白衣|上衣|衬衫|长裙|裙子|裙装|西装|外套|袍服|长袍|短袍|裤子|下装|鞋履|鞋子|主色|衣层|为主)'
const WHITE_CLOTHING = new RegExp(`${WHITE}.{0,20}${CLOTHING}|${CLOTHING}.{0,20}${WHITE}|白[衣衫袍]`)

/** How many there are, not how old they are. */
const HUNDREDS = /(?:上百|百余|数百|几百|成百|上千|千余|数千)(?![年岁载])|百人以上|千人以上|百名以上/
/** 12人 are no dozens: each of them is drawn as described, and the layout of dozens would ask for thirty. */
const DOZENS = [
  /(?:[数几二三四五六七八九]十|十几|(?<!\d)(?:[2-9]\d|\d{3,}))\s*(?:[余多]\s*)?[名人]/,
  /大规模|宗门大会|门派大会|武林大会|大会群像|大型集会|会场方阵|前中后排|多排方阵/,
  /全场(?:弟子|门人|长老|观众|宾客|群众)/,
]

/** White clothes would vanish on the white sheet. */
export function characterNeedsGrayBackground(description: PromptText): boolean {
  return WHITE_CLOTHING.test(linesOf(description).join(' '))
}

/** Image models take an order with a picture for an edit of that picture. */
const REFERENCE_RULE =
  '风格参考图规则：随附的图片只说明画风，只继承其媒介、画法、材质质感、色彩和光影；本次是按上文描述画一个新角色，不是修改参考图，不得沿用其中的人物、五官、发型、服装、姿势、构图、背景或文字。'

/** The styles speak of actors, skin and make-up. */
const CREATURE_STYLE_RULE =
  '下面的画风只取媒介、质感、光影与色彩，其中关于人物面孔、皮肤、妆发和服装的要求不适用于本角色。'

function characterPrompt(
  { assetDescription, characterCanvasStyle, visualForm, referenceCount }: AssetPromptInput,
  template: PromptText,
): string {
  const gray = characterNeedsGrayBackground(assetDescription)
  const layout = linesOf(template).map((line) =>
    gray ? line.replaceAll('纯白色无缝背景', '纯灰色无缝背景').replaceAll('纯白背景', '纯灰背景') : line,
  )
  const canvasStyle = characterCanvasStyle?.prompt.trim()
  const isCreature = visualForm === 'non-human'
  const style = [canvasStyle && isCreature && CREATURE_STYLE_RULE, canvasStyle, referenceCount && REFERENCE_RULE]
  return [...linesOf(assetDescription), ...style, ...layout].filter(Boolean).join('\n\n')
}

export function compileCharacterAssetPrompt(input: AssetPromptInput): string {
  const humanSheet = input.outputPrompt ?? CHARACTER_ASSET_SHEET_PROMPT
  return characterPrompt(input, input.visualForm === 'non-human' ? NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT : humanSheet)
}

export function crowdPromptScale({ assetDescription }: AssetPromptInput): CrowdScale {
  const text = linesOf(assetDescription).join('\n')
  if (HUNDREDS.test(text)) return 'hundreds'
  return DOZENS.some((pattern) => pattern.test(text)) ? 'dozens' : 'standard'
}

export function crowdAssetLayoutPrompt(input: AssetPromptInput): string {
  const form = input.visualForm ?? 'human'
  const scale = crowdPromptScale(input)
  if (scale === 'standard') return CROWD_LAYOUTS[form].group
  return `${CROWD_LAYOUTS[form].largeGroup}\n\n${CROWD_SCALE_INSTRUCTIONS[form][scale]}`
}

export function compileCrowdAssetPrompt(input: Omit<AssetPromptInput, 'outputPrompt'>): string {
  return characterPrompt(input, crowdAssetLayoutPrompt(input))
}
