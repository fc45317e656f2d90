// Sample answers about the look of things. The studio checks their form, so a filled-in template would not do.
import { SCENE_GRAPH_AUTO_SECTION_HEADERS } from '@shared/scenes/auto-description'
import { CUSTOM_VISUAL_STYLE_ANALYSIS_SYSTEM_PROMPT } from '@shared/visual-style/analysis-prompts'
import {
  PALETTE_COLOURS,
  PALETTE_PLAN_SECTIONS,
  SCENE_PALETTE_SYSTEM_PROMPT,
} from '@shared/visual-style/palette-prompts'

const NOTE = '（本地云的示例，不是模型的创作。）'

const APPEARANCE =
  '【示例】女性，约22至26岁，渡口账房，身形清瘦，肩背挺直。鹅蛋脸，肤色温润，平直细眉，深褐色长眼，鼻梁秀挺，不施浓妆。黑发中分，在脑后挽成低髻，横插一支乌木簪。' +
  `身穿黛青色交领窄袖长衫，领口压浅青细边，衣身自然垂落；下着深灰长裙，脚穿黑色软底鞋。整体以黛青为主，气质沉静而警觉。${NOTE}`

const STRUCTURE =
  '一间进深十二步、宽八步的两层木构厅堂。入口在近端正中，是两扇敞开的木门，门边立一只青釉水缸；左墙并排两扇直棂窗，窗下各摆一张方桌和四条长凳；' +
  '右侧是一列齐胸高的乌木柜台，背后的格架上排着酒坛；远端一道木梯折向二楼回廊。堂心留出四步见方的表演区，从门口到木梯的通路保持空出。'
const MATERIALS =
  '地面铺青灰方砖，砖缝平直；墙面是暖米色的细灰面，下段围深色木裙板；梁柱与木梯保留顺直的木纹，罩一层哑光清漆。柜台的材质最深最润，边角包窄铜条，水缸与酒坛带柔和的釉光。整体色调以木棕和青灰为主，纹理集中在结构转折处。'
const LIGHTING =
  '时间是雨后的傍晚，天气转晴。主光是从左墙两扇窗斜射进来的暖色夕照，在堂心落下两块带窗棂影子的光斑；辅光是门外偏冷的天光，柜台上方一盏油灯只照亮台面。冷暖在通路上交汇，梯下与回廊的暗部保留层次，空气清透而略带水汽。'

/**
 * Matched by position with SCENE_GRAPH_AUTO_SECTION_HEADERS, so the order and the number of
 * entries must follow that list.
 */
const AUTO_SECTIONS = [
  STRUCTURE,
  '机位在入口内一步，以人眼高度平视远端。前景右侧是柜台的转角，中景是空出的堂心，后景是木梯。左侧两张方桌沿窗排开。',
  '机位在入口上方，向远端斜俯。方桌与柜台分列左右，堂心居中。整个空间的通路从门口直达木梯。',
  '机位在木梯脚下，反向回望入口。柜台位于画面左侧，两扇窗位于右侧。敞开的门与水缸居于后景正中。',
  '机位在二楼回廊，反向俯视厅堂。前景是一段栏杆，中景是堂心的两块光斑。门与水缸位于画面上缘。',
  MATERIALS,
  LIGHTING,
  '禁止出现人物，禁止出现背影与剪影，禁止现代电器，禁止玻璃幕墙，禁止塑料制品，禁止门窗数量变化，禁止陈设移位，禁止光源方向矛盾，禁止杂物堵住通路，禁止透视扭曲，禁止画格编号，禁止水印与字幕。',
]

/**
 * Matched by position with PALETTE_COLOURS. A colour added there needs a value here, or its swatch
 * would read "undefined".
 */
const HEX_VALUES = [
  '#3E5C66',
  '#8A6A4B',
  '#1C252E',
  '#F6E9D0',
  '#E3B596',
  '#7F9A9C',
  '#B8432F',
  '#9A9488',
  '#5F7F9B',
  '#D9A05B',
  '#5A3D2B',
]
const SWATCHES = PALETTE_COLOURS.map(([name, use], index) => `${index + 1}. ${name} ${HEX_VALUES[index]}：${use}`)

/**
 * The headers set the length: a section without a header is dropped silently, and a header without
 * a section is followed by "undefined".
 */
const headed = (headers: readonly string[], sections: string[], gap: string) =>
  headers.map((header, index) => `${header}${gap}${sections[index]}`).join('\n')

const PALETTE_PLAN = headed(
  PALETTE_PLAN_SECTIONS,
  [
    `【示例】黛青与木棕为底，暖光冷影，中低饱和度，暗部偏蓝。${NOTE}`,
    SWATCHES.join('\n'),
    '主色与辅助色铺大面，点缀色不超过画面的二十分之一；暗部保留层次，避开荧光色。',
    '16:9横版电影色板，浅灰底，11个等大色块按上述顺序排列，每块只标注颜色类型、HEX色值和使用场景。',
    '人物、场景、海报构图、长段文字、渐变色块、水印。',
  ],
  '\n',
)

/**
 * Its palettePrompt is the very text that a request for a palette alone gets.
 */
const STYLE_ANALYSIS = {
  name: '示例：黛青暖灯',
  renderMode: 'stylized-3d',
  sharedPrompt: `【示例】大形清楚、材质柔和的电影级画面，人物、场景与道具共用同一种完成度。${NOTE}`,
  negativePrompt: '媒介漂移、塑料感、肢体错误、复制参考图中的人物、字幕、水印、标志、播放按钮、界面元素。',
  scene: {
    prompt: '示例：空间层次分明，细节集中在结构转折与视觉焦点。',
    lighting: '示例：单一暖色主光配冷色环境光，暗部可读。',
    palette: '示例：黛青与木棕为主，少量朱红点缀。',
    atmosphere: '示例：空气清透，远景略带水汽。',
    camera: '示例：人眼高度，透视自然，景深适中。',
  },
  character: {
    prompt: '示例：东方骨相，五官适度理想化，剪影好认。',
    skin: '示例：肤色干净温润，明暗过渡柔和。',
    hair: '示例：发束成组，高光概括。',
    costume: '示例：整洁合体，以廓形和配色区分身份。',
  },
  propPrompt: '示例：结构可信，材质分区清楚，与场景同一画法。',
  palettePrompt: PALETTE_PLAN,
}

function sampleCharacterCard(prompt: string) {
  // The lookahead passes over a field that still holds the placeholder "（待生成）", so the sample
  // value is used instead. "- 角色名称：林晚" gives 林晚, while "- 角色名称：（待生成）" gives undefined.
  const stated = (label: string) => new RegExp(`^- ${label}：(?!（待生成）)(.+)$`, 'm').exec(prompt)?.[1]
  return {
    name: stated('角色名称') ?? '示例角色',
    role: stated('角色定位') ?? '示例：渡口账房',
    description: `【示例】替渡口记了十年账，两岸谁欠谁都在心里。算盘打得极精，却总在月底悄悄抹掉穷人的船钱。留在这里，是为了等三年前那条没有靠岸的船。${NOTE}`,
    tags: ['示例', '外冷内热', '知情人'],
  }
}

/**
 * Only a prompt that asks for the four-panel format gets the headed sections. Any other gets one
 * paragraph made of the same structure, materials and lighting, so both describe the same hall.
 */
function sampleSceneDescription(prompt: string): string {
  if (!prompt.includes('按四宫格格式写')) return `无人物空场景。【示例】${STRUCTURE}${MATERIALS}${LIGHTING}${NOTE}`
  return `无人物空场景，同一厅堂四个机位的16:9四宫格。【示例】${NOTE}\n${headed(SCENE_GRAPH_AUTO_SECTION_HEADERS, AUTO_SECTIONS, '')}`
}

/**
 * The task type decides first; the last two answers are recognised by a system prompt that must
 * stand in the prompt word for word. The palette plan is plain text where the others are JSON, and
 * undefined means that no sample here fits.
 */
export function sampleAssetAnswer(taskType: string, prompt: string): string | undefined {
  if (taskType === 'character-enhance') return JSON.stringify(sampleCharacterCard(prompt))
  if (taskType === 'character-appearance') return JSON.stringify({ appearanceDescription: APPEARANCE })
  if (taskType === 'scene-visual-description')
    return JSON.stringify({ visualDescription: sampleSceneDescription(prompt) })
  if (prompt.includes(CUSTOM_VISUAL_STYLE_ANALYSIS_SYSTEM_PROMPT)) return JSON.stringify(STYLE_ANALYSIS)
  return prompt.includes(SCENE_PALETTE_SYSTEM_PROMPT) ? PALETTE_PLAN : undefined
}
