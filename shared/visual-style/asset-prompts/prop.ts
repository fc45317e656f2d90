import { joinLines, labelled, linesOf, type PromptText } from '../prompt-text'
import { replacePositiveSceneStyleTerm } from '../sanitizers'
import { exceptNames, type RewriteTable } from '../word-patterns'
import { type AssetPromptInput, compilePrompt } from './assembly'

const CONTINUITY_RULE =
  '道具视觉连续性：必须与项目视觉圣经中的人物、场景和其他资产共享同一套画法、材质语言、纹理密度、光影逻辑、色彩关系和完成度；不得自行改变项目媒介，不得变成另一部作品的资产。'
const REFERENCE_RULE =
  '道具风格参考图规则：只继承项目视觉圣经允许的画法、材质软硬度、色彩关系、光影逻辑、纹样密度和完成度；不得复制参考图中的具体人物、场景构图、已有道具身份、字幕、平台标识或播放控件。'
const WHITE_GROUND_RULE =
  '道具白底规则：道具始终使用白色或浅灰背景，单个物件完整居中，轮廓、结构、材质和文字细节清楚可见；背景只用于隔离主体，不得改变项目当前媒介、画法、材质语言或渲染方式。'

// One object on white is a step from a product photograph. Only wording about the medium goes: a prop may well be
// a photograph or a camera, and its scratches are facts of the story.
const INPUT_REWRITES: RewriteTable = [
  [/(?:产品|商品|静物|商业|电商)(?:摄影|实拍|照片)|棚拍/g, '道具设定图'],
  [/(?:照片|摄影)级(?:写实|真实)?|超写实/g, '动画电影级'],
  [/(?<!半)(?:写实|真实)(?=材质|质感|纹理)/g, '可信的动画化'],
]
const STYLE_REWRITES: RewriteTable = [...INPUT_REWRITES, [/(?<![半书描])写实(?:风格?)?/g, '半写实动画风格']]

const animated = (text: string, table: RewriteTable) =>
  table.reduce((current, [pattern, replacement]) => replacePositiveSceneStyleTerm(current, pattern, replacement), text)

export function compilePropAssetPrompt(input: AssetPromptInput): string {
  const { profile } = input
  if (!profile) return compilePrompt(input)
  const inMedium = (text: PromptText, table: RewriteTable) =>
    exceptNames(joinLines(linesOf(text)), input.names, (joined) =>
      animated(joined, profile.renderMode === 'stylized-3d' ? table : []),
    )
  const styleLines = [
    labelled('道具风格', inMedium(profile.propPrompt, STYLE_REWRITES)),
    labelled('项目色谱', profile.scene.palette),
    CONTINUITY_RULE,
    input.referenceCount ? REFERENCE_RULE : '',
    WHITE_GROUND_RULE,
  ]
  return compilePrompt(
    {
      ...input,
      referenceStyleMode: 'visual-bible',
      facts: inMedium(input.facts, INPUT_REWRITES),
      assetDescription: inMedium(input.assetDescription, INPUT_REWRITES),
      outputPrompt: inMedium(input.outputPrompt, INPUT_REWRITES),
      legacyPrefix: inMedium(input.legacyPrefix, STYLE_REWRITES),
    },
    { styleLines },
  )
}
