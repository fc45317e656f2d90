// The two all-round 3D styles. They fix the manner of painting only; era and genre come from the story.
import { negativeList } from '../prompt-text'
import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

export const GUOMAN_SEMI_REAL_PRESET_ID = 'guoman-semi-real'

const GUOMAN_SEMI_REAL_SHARED_PROMPT =
  '国漫半写实3D动画CG，动画电影成片级完成度。造型先立剪影和大形，再以清楚的块面转折交代结构；人物骨相分明，头发成组成束。' +
  '材质采用柔化PBR，布、皮、木、石、金属各有可辨的粗糙度，纹理低频而干净，高光柔和滚降，细节集中在视觉焦点。' +
  '人物、场景与道具共用同一套造型概括程度、材质响应和光色关系。画风只规定怎么画，时代、地域、阶层与力量体系全部由正文决定，不默认古装或仙侠。'

const GUOMAN_SEMI_REAL_NEGATIVE_PROMPT = negativeList(
  '真人实拍、摄影照片、照片贴图、扫描级毛孔、二维平涂、赛璐璐描边、低多边形、廉价页游画面、塑料玩具感',
  '蜡像皮肤、油亮高光、千人一面、网红锥子脸、成人幼态化、塑料发片、满头飞丝',
  '时代混搭、无依据的铠甲与法阵、通体发光、特效遮挡主体、过度锐化、暗部死黑、超广角畸变',
  '多余手指、肢体扭曲、衣物穿模、物体悬浮、照搬参考图人物身份、照搬参考图服装与建筑',
  '乱码文字、字幕、logo、水印、游戏界面、播放按钮',
)

const GUOMAN_SEMI_REAL_SCENE_PROMPT =
  '电影级国漫半写实3D动画场景，以清楚的体块、轮廓和材质分区搭出可供表演的空间，前景、中景、背景层次分明，出入口、主表演区与通路一眼可读。' +
  '建筑形制、尺度、陈设和技术水平服从正文的时代与阶层；主体构件刻画到位，次要区域概括留白。能量、阵法与异象只在剧情写明时出现。'

export function createGuomanSemiRealVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: GUOMAN_SEMI_REAL_PRESET_ID,
    name: '国漫半写实3D',
    renderMode: 'stylized-3d',
    sharedPrompt: GUOMAN_SEMI_REAL_SHARED_PROMPT,
    negativePrompt: GUOMAN_SEMI_REAL_NEGATIVE_PROMPT,
    scene: {
      prompt: GUOMAN_SEMI_REAL_SCENE_PROMPT,
      lighting:
        '方向明确的主光塑造体积，柔和环境光托起暗部，克制的轮廓光分离主体与背景；中等偏高反差，阴影有色彩、有细节，时间与光源依正文。',
      palette:
        '以中低饱和的青灰、墨色、米白和材质本色组织大色块，冷暖分明；高饱和色只留给身份标志与剧情焦点，正文写明的颜色优先。',
      atmosphere:
        '清透的动画空气感，远景逐层降低对比与细节；雾、光束和粒子只在地点与天气需要时少量使用，不遮挡主体和空间关系。',
      camera:
        '16:9横版；28至35mm建立空间，50mm用于调度与对话，85mm用于人物特写；透视自然，垂直线稳定，不做超广角拉伸。',
    },
    character: {
      prompt:
        '国漫半写实人物，成人约7.5头身，眉弓、颧骨、鼻梁与下颌的块面清楚，五官适度美化而各有辨识点。' +
        '年龄、体型与气质依正文，主角、配角、老人和孩子共用同一套动画渲染，不共用同一张脸；没有依据不添加非人特征。',
      skin: '柔和的动画式次表面散射，干净哑光，骨点处有轻微冷暖变化；年龄由块面和概括的纹路表现，无摄影级毛孔与油光。',
      hair: '主发束、次发束与少量碎发层级清楚，发际线和后脑结构完整，高光宽而柔，长发有重量。',
      costume:
        '服装依时代、身份与用途设计，剪影鲜明、层次清楚、褶皱概括，织物、皮革和金属分区明确；剪裁与装饰以正文为准，不添加未写明的结构。',
    },
    propPrompt:
      '国漫半写实3D道具，轮廓易认，结构可用，尺寸与使用者相称；与人物、场景共用柔化PBR和细节密度。' +
      '品级由用料与工艺体现，时代和技术水平依正文，不通体发光，不添加无意义的符文。',
  })
}

export const REFINED_SOFT_PRESET_ID = 'refined-soft'

const REFINED_SOFT_SHARED_PROMPT =
  '精致柔润的半写实3D动画CG，动画电影成片级完成度。造型线条流畅，转折圆润而不失结构；皮肤柔润通透，发束顺滑，衣料的厚薄、垂坠与叠穿层次细腻可辨。' +
  '材质采用柔化PBR，丝缎、薄纱、珠玉与金属的光泽细小而受控；光影明净，暗部轻盈，画面亲近而有情绪。' +
  '人物、场景与道具保持同一种柔和度和精细度。年龄、身份、时代与贫富依正文，精致指制作水准，不等于人人年轻、处处奢华。'

const REFINED_SOFT_NEGATIVE_PROMPT = negativeList(
  '真人实拍、摄影照片、扫描级毛孔、二维平涂、粗黑描边、低多边形、廉价换装游戏画面、塑料娃娃感',
  '蜡像皮肤、磨皮到没有结构、油亮高光、千人一面、网红锥子脸、长辈年轻化、儿童成人化、塑料发片',
  '满屏粉色滤镜、高光过曝、柔光糊脸、无依据的花瓣与闪粉、珠宝堆砌、时代混搭、暗部脏灰、超广角畸变',
  '多余手指、肢体扭曲、衣物穿模、物体悬浮、照搬参考图人物身份、照搬参考图服装与陈设',
  '乱码文字、字幕、logo、水印、游戏界面、播放按钮',
)

const REFINED_SOFT_SCENE_PROMPT =
  '精致柔润的半写实3D动画场景，空间明净，收边细腻，硬质表面与已有织物形成软硬对比；前中后景疏密有致，为双人对手戏和家庭群戏留出干净的表演区与背景面。' +
  '场所的时代、规模和档次服从正文，普通住处小而妥帖，富贵之家以用料和工艺见长，不擅自添加花海、纱幔与水晶灯。'

export function createRefinedSoftVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: REFINED_SOFT_PRESET_ID,
    name: '精致柔润3D',
    renderMode: 'stylized-3d',
    sharedPrompt: REFINED_SOFT_SHARED_PROMPT,
    negativePrompt: REFINED_SOFT_NEGATIVE_PROMPT,
    scene: {
      prompt: REFINED_SOFT_SCENE_PROMPT,
      lighting:
        '大面积柔和主光配通透的反射补光，细窄的暖色轮廓光勾出发丝与衣缘；中低反差，高光不溢出，夜景同样保持面部清楚，时间与光源依正文。',
      palette:
        '奶油白、暖灰、浅杏与雾蓝铺底，藕粉、青瓷色或香槟色少量点缀，用一处深色稳住画面；明度偏高而层次分明，正文写明的颜色优先。',
      atmosphere: '清润、安静的动画空气感，远景轻柔退后，亮部带极轻的光晕；不以柔焦、光斑或飘落物遮挡人物和空间关系。',
      camera: '16:9横版；35mm建立空间，50mm用于双人关系，85mm用于情绪特写；以平视为主，景深适度，不做超广角拉伸。',
    },
    character: {
      prompt:
        '精致柔润的半写实动画人物，成人约7.5头身，体态舒展，眉眼细腻有神，面部线条柔和而骨相仍在。' +
        '年龄与身份依正文：孩子保持健康的儿童比例和神态，长辈保留年龄特征，配角各有脸型，不统一成少男少女。',
      skin: '柔润通透的动画式皮肤，次表面散射轻柔，面颊与耳缘有自然血色，缎面般的低光泽，无摄影级毛孔与蜡感。',
      hair: '顺滑蓬松的成组发束，鬓边留少量细发，光带宽而柔；盘发、编发与发饰的固定关系清楚。',
      costume:
        '衣层细腻，剪裁合体，丝、纱、针织与毛呢的厚薄和垂感各不相同，刺绣与首饰小而精；款式和档次符合时代、年龄与身份，不添加未写明的结构。',
    },
    propPrompt:
      '精致柔润的3D动画道具，倒角细腻，开合与握持结构可信，珠玉、瓷、织物和金属的光泽柔和受控；' +
      '价位、时代与新旧依正文，信物的辨识特征清楚，不做成电商商品图或塑料玩具。',
  })
}
