// The two all-round live-action styles. They fix the manner of shooting only; era and genre come from the story.
import { negativeList } from '../prompt-text'
import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

export const NATURAL_LIFE_PRESET_ID = 'natural-life'

const NATURAL_LIFE_SHARED_PROMPT =
  '生活质感的真人影视摄影：可信的中国演员、实景空间、真正能穿的服装和能用的道具。' +
  '光线有来处，肤色自然，材质保留正常使用的质感，构图平实而讲究，像在人物身边观察生活。' +
  '年代、地域、职业与家境依正文，通过建筑、器物和衣着的具体式样来交代，不靠泛黄滤镜或脏乱表现年代与清贫。' +
  '人物、场景与道具保持同一部现实题材剧集的曝光、色彩和服化道水准，不是3D动画、数字人或广告片。'

const NATURAL_LIFE_NEGATIVE_PROMPT = negativeList(
  '3D动画、CG渲染、数字人、游戏画面、插画、二维平涂、卡通',
  '蜡像皮肤、塑料皮肤、过度磨皮、网红脸、千人一面、不合身份的浓妆、老人年轻化、假发感',
  '影楼摆拍、样板间、广告式布光、过度HDR、泛黄怀旧滤镜、苦难滤镜、刻意脏乱、暗部死黑、窗户过曝、手机广角畸变',
  '年代穿帮、无依据的奢华陈设、多余手指、肢体扭曲、道具悬浮、照搬参考图人物身份、照搬参考图具体场所',
  '乱码文字、字幕、logo、水印、播放按钮、短视频界面',
)

const NATURAL_LIFE_SCENE_PROMPT =
  '真人实景拍摄的生活空间，建筑、家具和日用品符合正文的年代、地域与收入，摆放看得出住户的习惯，整洁而有人气。' +
  '入口、出口、主要功能面、前中后景、演员调度区和行走路线清楚；使用痕迹只出现在经常接触的位置，破损与污迹以正文为准，不做成样板间或怀旧展馆。'

export function createNaturalLifeVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: NATURAL_LIFE_PRESET_ID,
    name: '生活质感仿真人',
    renderMode: 'live-action',
    sharedPrompt: NATURAL_LIFE_SHARED_PROMPT,
    negativePrompt: NATURAL_LIFE_NEGATIVE_PROMPT,
    scene: {
      prompt: NATURAL_LIFE_SCENE_PROMPT,
      lighting: '以天光、窗光和符合年代的现场灯具为光源，补光不露痕迹；中低反差，肤色正常，窗外留有层次，暗部可读。',
      palette:
        '米白、木色、砖色、靛蓝与草木绿等生活本色，饱和度适中，白平衡自然；年代色来自服装和器物，不来自整体滤镜。',
      atmosphere: '真实的空气透视与自然的光线衰减，季节和早晚可感；蒸汽、炊烟只在有来源时少量出现，不遮挡人脸。',
      camera:
        '16:9横版；28至35mm交代环境，35至50mm用于家庭群戏与对话，75至85mm捕捉反应；人眼高度，约F2.8至F5.6的景深，无手机广角畸变。',
    },
    character: {
      prompt:
        '现实题材剧集的真人选角与定妆，面孔、体态和手部符合角色的年龄、地域、职业与经历。' +
        '主角耐看而有亲和力，配角各有特征，老人和孩子就是本来的年纪；不统一成偶像脸，也不丑化普通人。',
      skin: '自然的中国人肤色，保留克制的毛孔、细纹与日晒差异，底妆轻薄；不磨皮，不泛油光，不做医学式特写。',
      hair: '符合年代、职业和打理条件的真实发型，发际线自然，有少量碎发与合乎年龄的白发，无假发套感。',
      costume:
        '当时当地买得到、穿得出门的衣服，干净合身，面料有自然褶皱；以颜色和搭配区分人物，工装只用于劳动场合，破损以正文为准。',
    },
    propPrompt:
      '真实可用的生活道具，式样、材料与包装符合年代和购买力，尺寸、重量感与使用痕迹可信；' +
      '不出现晚于故事年代的物品、虚构商标、乱码包装或塑料模型感。',
  })
}

export const COMMERCIAL_POLISHED_PRESET_ID = 'commercial-polished'

const COMMERCIAL_POLISHED_SHARED_PROMPT =
  '精致的真人商业影视摄影：上镜而有辨识度的中国演员，完整的妆发造型，剪裁考究的服装，经过美术设计的实景与道具。' +
  '布光干净立体，高光受控，肤色准确，面料、石材、木作和金属的质地清楚，人物与背景分离明确。' +
  '现代或古装、身份与财力依正文，地位差异由空间尺度、用料和合体程度体现，不靠金色与名牌堆砌。' +
  '人物、场景与道具保持同一部精品剧集的调色和制作水准，不是3D动画、数字人、影楼写真或商品广告。'

const COMMERCIAL_POLISHED_NEGATIVE_PROMPT = negativeList(
  '3D动画、CG渲染、数字人、游戏画面、插画、二维平涂、卡通、建筑效果图',
  '蜡像皮肤、塑料皮肤、过度磨皮、惨白肤色、网红脸、千人一面、油亮高光、头套边缘',
  '影楼写真、廉价化纤戏服、不合体西装、土豪金装修、名牌堆砌、无层次的大平光、高光过曝、过度HDR、暗部死黑、手机广角畸变',
  '古今混搭、多余手指、肢体扭曲、道具悬浮、照搬参考图人物身份、照搬参考图服装与陈设',
  '乱码文字、字幕、logo、水印、播放按钮、短视频界面',
)

const COMMERCIAL_POLISHED_SCENE_PROMPT =
  '精品商业剧集的真人实景，空间线条利落，材质分区明确，主位与主背景面经过设计，能从站位看出人物的权力关系。' +
  '入口、出口、主要功能面、前中后景、演员调度区和行走路线清楚；时代、规模和档次服从正文，陈设少而准确，有真实使用的逻辑，不像楼盘效果图或影楼布景。'

export function createCommercialPolishedVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: COMMERCIAL_POLISHED_PRESET_ID,
    name: '精致商业仿真人',
    renderMode: 'live-action',
    sharedPrompt: COMMERCIAL_POLISHED_SHARED_PROMPT,
    negativePrompt: COMMERCIAL_POLISHED_NEGATIVE_PROMPT,
    scene: {
      prompt: COMMERCIAL_POLISHED_SCENE_PROMPT,
      lighting:
        '有方向的大面积柔光作主光，适量补光与细轮廓光分离人物，符合时代的现场灯具点出纵深；中等反差，玻璃、金属与丝缎的高光受控，暗部干净。',
      palette:
        '象牙白、暖灰、炭黑与深木色为底，藏蓝、墨绿、酒红或香槟色按人物阵营点色；调色统一通透，肤色不随环境偏色。',
      atmosphere: '洁净通透、有纵深的影视空气感，背景柔和退后而仍可辨认；不用浓烟、炫光和柔焦掩盖空间。',
      camera:
        '16:9横版；24至35mm建立空间，50mm用于对峙与对话，85至100mm用于情绪特写；机位稳定，垂直线端正，约F2至F4的景深，无广角畸变。',
    },
    character: {
      prompt:
        '精品商业剧集的真人选角与定妆，五官上镜、仪态良好，气场符合身份；主角、对手、长辈与职员在脸型、年龄和造型上彼此分明。' +
        '妆容精致而贴合时代与场合，不统一成网红脸或总裁脸。',
      skin: '干净细腻的真实皮肤，薄透底妆下仍见纹理与年龄，额头和鼻梁高光受控，肤色自然；不做蜡像磨皮。',
      hair: '经专业造型的真实头发，轮廓利落、发丝有光泽；古装发髻结构可信，发际线自然，发饰合乎身份。',
      costume:
        '剪裁合体、熨烫平整，羊毛、真丝、皮革或织锦的质地清楚，配饰少而准确；形制与档次符合时代、职位和场合，不露奢侈品标志。',
    },
    propPrompt:
      '经得起特写的真实影视道具，做工、重量感与开合结构可信，金属、玻璃、珠宝和纸张的反光受控；' +
      '时代与价位依正文，不出现虚构商标、乱码文字、廉价仿品感或商品广告式陈列。',
  })
}
