// The scene adaptation knows these two presets by their exact texts: a stored profile that carries an earlier
// wording counts as edited by the user and no longer gives way to a scene's own design.
import { negativeList } from '../prompt-text'
import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

/** Bans that keep the genre pure. They would fight a design that the user chose, so scene images drop them. */
export const XIANXIA_GENRE_BANS: readonly string[] = [
  '西式中世纪盔甲',
  '西式魔幻',
  '欧式城堡',
  '哥特教堂',
  '日式和风',
  '现代科技',
  '赛博朋克',
  '霓虹灯带',
  '人人华服金甲',
  '宗门身份混乱',
  '境界等级错误',
  '过度繁复纹样',
  '田园种田风',
  '苦难生活流',
]

export const MALE_XIANXIA_XUANHUAN_PRESET_ID = 'male-xianxia-xuanhuan'

export const MALE_XIANXIA_XUANHUAN_SHARED_PROMPT =
  '男频东方仙侠玄幻的国漫半写实3D动画CG，动画电影成片级完成度，苍青冷峻的史诗基调。' +
  '剪影挺拔，块面硬朗，以人与天地的尺度对比表现修行之路；宗门、阵营与境界的高低由形制、用料和纹样等级区分。' +
  '材质采用动画化的柔化PBR，玄铁、古铜、玉石、山岩与织物分区清楚，纹理低频，高光克制；灵力有明确的来源、属性色和流向，只作焦点。' +
  '人物、场景与道具共用同一套造型和光色体系，不使用照片质感或廉价游戏特效；服装、器物与力量表现以正文为准。'

export const MALE_XIANXIA_XUANHUAN_NEGATIVE_PROMPT = negativeList(
  '真人实拍、摄影照片、真人古装剧照、扫描级毛孔、二维平涂、低多边形、廉价页游画面、塑料玩具感',
  '蜡像皮肤、油亮高光、网红古偶脸、廉价cosplay、满头飞丝、无依据的兽耳与魔纹',
  ...XIANXIA_GENRE_BANS,
  '通体发光、无意义符文、特效遮挡主体、浓雾吞没空间、暗部死黑、超广角拉伸',
  '多余手指、肢体扭曲、兵器穿模、照搬参考图人物身份、照搬参考图服装与建筑',
  '乱码文字、字幕、logo、水印、游戏界面、播放按钮',
)

export const MALE_XIANXIA_XUANHUAN_SCENE_PROMPT =
  '电影级东方仙侠玄幻半写实3D动画场景。宗门殿宇、山门、悬崖、云阶、洞府与秘境依山势展开，飞檐、石柱与层叠台基构成雄浑的大形，远山和云海拉开天地尺度。' +
  '空间有明确的入口、主位、对峙或演武区域与通路，前中后景清楚；苍青山石、深色木构、玄铁和古铜分区呈现。' +
  '规模与等级服从正文，外门居所不画成仙宫；阵法、灵脉和异象只在剧情需要的位置发光。'

export function createMaleXianxiaXuanhuanVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: MALE_XIANXIA_XUANHUAN_PRESET_ID,
    name: '男频仙侠玄幻3D',
    renderMode: 'stylized-3d',
    sharedPrompt: MALE_XIANXIA_XUANHUAN_SHARED_PROMPT,
    negativePrompt: MALE_XIANXIA_XUANHUAN_NEGATIVE_PROMPT,
    scene: {
      prompt: MALE_XIANXIA_XUANHUAN_SCENE_PROMPT,
      lighting:
        '以方向明确的冷色天光或侧逆向神光为主光，冷色环境光补光，辅以少量暖色灯火或灵力点光；中高反差，暗部可读，能量光不得压过人物与空间。',
      palette: '苍青、墨蓝、月白、银灰、玄铁、古铜为主，朱砂、玉色与克制金色作为门派、境界和能量属性点色。',
      atmosphere:
        '以分层云海、山岚、体积光束、空气透视和明度递减的远山建立天地尺度；雾气不遮蔽空间关系，粒子不遮挡主体。',
      camera:
        '16:9横版；24至28mm用于宗门与世界的建立镜头，35至50mm用于调度与对话，85mm用于人物特写；气势宏大，但不以超广角拉伸人物。',
    },
    character: {
      prompt:
        '国漫半写实的男频仙侠人物，剪影英挺，骨相概括清楚；主角、女性、长老、反派、少年与普通弟子共用同一套动画渲染体系。' +
        '女性保持干练的半写实比例，不使用网红古偶脸。气质、非人特征和服装等级由身份、种族、宗门、境界与职责决定；' +
        '没有正文依据不添加兽耳、角、翅膀或魔纹，不让所有人都穿帝王金甲。',
      skin: '柔和的动画式次表面散射，干净少油，面部块面比生活题材略硬朗；无摄影级毛孔、痘印、老年斑或真人式磨皮。',
      hair: '自然成组的发束，头顶与发髻结构清楚，各向异性高光宽而柔；长发有重量、有分组，不出现大量飞散的单根发丝。',
      costume:
        '按宗门、境界、职业与战斗职责组织内衬、外袍、护肩、护腕、佩饰和靴履；剪裁与局部装饰严格依照正文，不添加未写明的结构。' +
        '东方交领的穿着逻辑清楚，纹样和金属件克制；不使用西式板甲、舞台戏服或廉价cosplay造型。',
    },
    propPrompt:
      '法器、刀剑、玉简、丹炉、符箓、阵盘与宗门器物符合世界观、境界品阶和材料来源，结构可以实际使用；' +
      '品阶由轮廓、材质、使用痕迹和小范围的能量核心体现，不通体发光，不堆无意义的符文，不做成西式魔幻装备。',
  })
}

export const MALE_XIANXIA_CHIBI_COMPANION_PRESET_ID = 'male-xianxia-chibi-companion'

export const MALE_XIANXIA_CHIBI_COMPANION_SHARED_PROMPT =
  '男频仙侠萌娃陪伴题材的国漫半写实3D动画CG，动画电影成片级完成度，造型柔润，仙气中带着家的温度。' +
  '成人修长俊朗，幼童圆润矮小，两者保持各自的年龄比例，以身高差和体量差表现守护与陪伴。' +
  '皮肤、发束、衣褶、建筑和器物共用同一套柔化PBR、圆润倒角、低频纹理与冷暖光，像出自同一部动画作品，不是写实人物与卡通玩偶的拼贴。' +
  '仙门清雅，魔域深沉而不恐怖；年龄、身份、服装与器物以正文为准，不使用照片质感。'

export const MALE_XIANXIA_CHIBI_COMPANION_NEGATIVE_PROMPT = negativeList(
  '真人实拍、摄影照片、真人儿童照片、扫描级毛孔、二维平涂、低多边形、廉价手游画面、塑料玩具感',
  '全员Q版、成人幼态化、幼童成人比例、幼童成熟面孔、幼童成人化妆造、成人与幼童画风割裂、蜡像皮肤、网红古偶脸、塑料发片',
  ...XIANXIA_GENRE_BANS,
  '血腥恐怖、蓝紫光污染、轮廓光过曝、通体发光、特效遮挡表情、俯拍大头畸变',
  '多余手指、肢体扭曲、衣物穿模、照搬参考图人物身份、照搬参考图服装与道具',
  '乱码文字、字幕、logo、水印、游戏界面、播放按钮',
)

export const MALE_XIANXIA_CHIBI_COMPANION_SCENE_PROMPT =
  '电影级柔润国漫3D仙侠场景。仙门殿阁、云阶、山间庭院、洞府与魔宫保持东方形制，轮廓舒展，边角温润，玉石、木作与纱帘质地柔和。' +
  '建筑按成人尺度建造，已有门槛、台阶和桌案能衬出幼童的矮小；留出成人与孩子并行、蹲身交谈和玩耍的区域，入口与通路清楚，低处同样有可看的细节。' +
  '规模、阵营与陈设服从正文，不改成儿童乐园或玩具屋。'

export function createMaleXianxiaChibiCompanionVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: MALE_XIANXIA_CHIBI_COMPANION_PRESET_ID,
    name: '男频仙侠萌娃陪伴3D',
    renderMode: 'stylized-3d',
    sharedPrompt: MALE_XIANXIA_CHIBI_COMPANION_SHARED_PROMPT,
    negativePrompt: MALE_XIANXIA_CHIBI_COMPANION_NEGATIVE_PROMPT,
    scene: {
      prompt: MALE_XIANXIA_CHIBI_COMPANION_SCENE_PROMPT,
      lighting:
        '冷色天空环境光配暖色侧逆光、柔和的门窗光或少量现场灯火；高光柔和滚降，阴影清透，成人与幼童的面部始终可读；不以蓝紫霓虹或过曝轮廓光代替形体塑造。',
      palette:
        '正道与仙门用月白、雾蓝、青灰、银灰和少量淡金；魔域与暗线用炭黑、酒红、紫黑、古铜和克制的紫色点光；整体中低饱和，阵营层次分明而同属一部动画作品。',
      atmosphere:
        '柔和体积雾、分层云海、远山的空气透视与轻盈光粒；雾气、光束和能量特效不得遮挡体型反差、表情与行动路线。',
      camera:
        '16:9横版；28至35mm建立成人与孩子共同活动的空间，50mm用于陪伴与对话的双人镜头，70至85mm用于情绪特写；' +
        '构图同时容纳成人的修长比例与孩子的低矮身高，不用俯拍畸变放大孩子的头部。',
    },
    character: {
      prompt:
        '柔润圆融的国漫3D人物。成年男主与其他成人保持7.5至8头身的俊朗半写实比例，骨相清楚，肩颈利落，不幼态化，不统一成Q版；' +
        '幼童保持约3.5至4.5头身，大头大眼、圆脸颊、小鼻小嘴、四肢短小，是明确而健康的幼儿形象，绝不使用成人比例、成熟面孔或性感化造型。' +
        '两者形体不同，但皮肤柔和度、发束分组、衣褶尺度、材质粗糙度与冷暖光关系一致。' +
        '年龄、身份、宗门、境界和服装来自正文；参考图只决定动画化程度与材质语言，不决定身份、五官、发型细节或服装。',
      childHeadRatio: 4,
      skin: '瓷般细滑的哑光动画皮肤，次表面散射柔和，少油，无摄影级毛孔；成人保留清楚的骨骼块面，孩子脸颊更圆、体块更软，两者的着色与高光响应相同。',
      hair: '清楚的成组发束，头顶轮廓稳定，各向异性高光宽而柔；成人长发修长有重量，孩子的发束更圆、更简洁；没有飞散的单根发丝、塑料发片或真人假发感。',
      costume:
        '成人按宗门、身份与境界穿着修长衣层、交领、护腕和克制的纹样，剪裁与局部装饰严格依照正文；孩子沿用同阵营的配色与材质，轮廓更圆、结构更简、便于活动。' +
        '不让成人个个披金甲，不给孩子穿成人式华服，不使用西式板甲，不无依据地照搬参考图服装。',
    },
    propPrompt:
      '法器、刀剑、玉佩、药瓶、食盒、护身符、玩具、灵兽用品与起居陈设符合正文的身份、境界、使用者年龄和实际拿取方式；' +
      '成人与孩子的道具可在大小、圆润度和复杂度上形成反差，但共用柔化PBR、低频纹理与克制的金属、玉石高光。' +
      '不通体发光，不堆无意义的符文，没有廉价游戏图标或塑料玩具感，不照搬参考图中的具体道具、文字与装饰。',
  })
}
