// The styles of character pictures. A prompt says how a figure is made, never who it is or how the sheet is laid out.
import type { CharacterCanvasStyle } from './types'

export type CanvasImageStyle = CharacterCanvasStyle

/** The people are made in the medium of their project until the author chooses otherwise. */
export const DEFAULT_CHARACTER_CANVAS_STYLE_IDS = { 'stylized-3d': 'style-524', 'live-action': 'style-551' } as const

/** Ordinary people without make-up are no cast for a polished series. */
export const CANVAS_STYLE_IDS_OF_PRESETS: Readonly<Record<string, string>> = { 'commercial-polished': 'style-552' }

/** The people of a custom style, by what that calls itself. */
const DRAWN_STYLES: readonly [words: RegExp, id: string][] = [
  [/[黏粘]土/, 'style-528'],
  [/3D|三维|CG/i, DEFAULT_CHARACTER_CANVAS_STYLE_IDS['stylized-3d']],
  [/水墨/, 'style-542'],
  [/工笔|重彩/, 'style-541'],
  [/厚涂/, 'style-533'],
  [/二维|2D|漫画|赛璐璐|平涂|手绘/i, 'style-531'],
]

export const drawnStyleId = (style: string) => DRAWN_STYLES.find(([words]) => words.test(style))?.[1]

const LIVE_ACTION = '真人风格'

/** Ids are stored in projects, so they never change. */
function style(id: string, category: string, name: string, description: string, prompt: string): CanvasImageStyle {
  const renderMode = category === LIVE_ACTION ? 'live-action' : 'stylized-3d'
  return { id, category, name, description, prompt, preview: `/creative-presets/${id}.webp`, renderMode }
}

export const canvasImageStyles: readonly CanvasImageStyle[] = [
  style(
    DEFAULT_CHARACTER_CANVAS_STYLE_IDS['stylized-3d'],
    '3D风格',
    '国漫半写实',
    '骨相清楚、材质柔和，古今题材都稳妥。',
    '高品质半写实3D国漫动画风格：骨相与面部块面清楚，五官适度理想化；皮肤干净细腻，带柔和的次表面透光；头发成组成束，高光概括；布料、皮革与金属以柔化的PBR区分，衣褶有重量。动画电影成片级渲染，不是真人照片，没有塑料感或游戏捏脸感。',
  ),
  style(
    'style-525',
    '3D风格',
    '柔光精致',
    '肤质柔润、色彩通透，适合甜宠与古言。',
    '精致柔润的3D动画风格：面部转折圆润，眼睛清亮有层次，肤色通透并带自然血色；发束轻盈顺滑，丝绸、薄纱与针织层次细腻；整体高明度、低反差，高光柔和滚降。保留年龄与性别特征，不磨成千人一面，不是真人照片。',
  ),
  style(
    'style-526',
    '3D风格',
    '玄幻史诗',
    '轮廓硬朗、材质厚重，适合仙侠与高武。',
    '东方玄幻史诗3D动画风格：雕塑般硬朗的面部结构与挺拔剪影，眉眼锐利；织锦、皮革、玉石与金属厚重分明，已有纹样精细而有主次；色调沉稳，明暗对比清楚，暗部可读。电影级CG完成度，不额外添加光效、粒子或甲胄。',
  ),
  style(
    'style-527',
    '3D风格',
    '合家欢动画',
    '造型圆润、色块明快，适合喜剧与萌宝。',
    '合家欢3D动画电影风格：以圆润清楚的大形概括人物，眼睛略大，特征适度夸张而年龄可辨；皮肤柔软哑光，头发蓬松成块，织物有可触的绒感；色块明快温暖，阴影柔和。不是塑料玩具，也不是真人照片。',
  ),
  style(
    'style-528',
    '3D风格',
    '黏土定格',
    '手作肌理、朴拙可爱，适合童话与轻喜剧。',
    '手工黏土定格动画风格：造型简练敦厚，五官由小块黏土塑成，表面哑光，留有细微的指纹与刀痕；头发是成条的塑形块，服装像缩小的毛毡与棉布，针脚可见；颜色温和饱满，呈现微缩人偶的实体感。',
  ),
  style(
    'style-531',
    '2D风格',
    '赛璐璐动画',
    '线条利落、两层明暗，适合校园与热血。',
    '二维赛璐璐动画风格：闭合而有粗细变化的干净线稿，平涂固有色，一到两层硬边阴影；眼睛刻画清楚，头发分成明确的发片并带块状高光；衣褶简练，配色清爽。动画设定稿的完成度，没有3D渲染或照片纹理。',
  ),
  style(
    'style-532',
    '2D风格',
    '都市条漫',
    '身形修长、上色通透，适合现言与豪门。',
    '精致彩色条漫风格：纤细流畅的线条，修长的比例，下颌与手部轮廓利落；平涂之上叠加柔和渐变，肤色清透，眼睛与嘴唇细致点染；服装剪裁清楚，配色时尚克制。二维绘画，没有3D或照片质感。',
  ),
  style(
    'style-533',
    '2D风格',
    '厚涂原画',
    '体积扎实、笔触可见，适合奇幻与权谋。',
    '半写实厚涂角色原画风格：不依赖线稿，以色块和冷暖塑造扎实的体积；面部精细收拾，衣物保留肯定的笔触，边缘有虚有实；金属、皮革与织物各有画法，色彩浓郁统一。数字绘画，不是照片或3D渲染。',
  ),
  style(
    'style-541',
    '国风绘画',
    '工笔重彩',
    '细线勾勒、矿物设色，适合宫廷与神话。',
    '中国工笔重彩人物画风格：匀细有力的线条勾出五官、发丝与衣纹，层层分染，几乎不画投影；设色取石青、石绿、朱砂与赭石的矿物质感，并服从角色的固有配色；已有纹样工整细密，气质典雅。没有题款、印章或纸张边框。',
  ),
  style(
    'style-542',
    '国风绘画',
    '水墨淡彩',
    '墨分浓淡、笔意疏朗，适合武侠与志怪。',
    '水墨淡彩人物风格：有提按顿挫的墨线立骨，头发与衣袍以浓淡干湿的墨色写出，再罩一层清淡的固有色；五官与手用细笔交代准确，服装结构清楚，晕染不溢出轮廓。没有山水衬景、泼墨飞溅、题款或印章。',
  ),
  style(
    DEFAULT_CHARACTER_CANVAS_STYLE_IDS['live-action'],
    LIVE_ACTION,
    '生活写实',
    '素颜感与自然肤质，适合年代与家庭。',
    '真人现实题材影视定妆照风格：可信的普通人选角，年龄感准确，保留自然的皮肤纹理与轻微的不对称，妆容近乎素颜；发丝自然，服装是合体洁净的真实面料；色彩还原准确，曝光柔和。不磨皮，不用美颜滤镜，没有CG感。',
  ),
  style(
    'style-552',
    LIVE_ACTION,
    '都市精品剧',
    '妆造精致、商业质感，适合职场与豪门。',
    '真人精品影视剧定妆照风格：上镜而有辨识度的演员面孔，干净精致的影视妆发，皮肤保留细微纹理；服装剪裁考究，熨烫平整，面料质感清楚；高光受控，肤色通透，商业影视摄影的完成度。不是网红滤镜，也不是3D渲染。',
  ),
  style(
    'style-553',
    LIVE_ACTION,
    '古装影视',
    '考究服化、电影影调，适合古言与历史。',
    '真人古装影视定妆照风格：东方演员面孔，妆容含蓄，发际线与发髻自然可信；衣料有真实的织纹、厚度与垂坠，已有的刺绣与饰物呈现手工质感；色彩沉静，影调细腻如电影胶片。没有影楼感、廉价化纤反光或CG感。',
  ),
]

export function findCanvasImageStyle(id: string | undefined): CanvasImageStyle | undefined {
  return canvasImageStyles.find((entry) => entry.id === id)
}
