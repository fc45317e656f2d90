/*
 * Builds the profile of a stylized 3D preset from long Chinese prompt texts. negativeList joins
 * the banned terms when the module loads, and presetProfile completes the profile on each call.
 * The same profile is what createBuiltInVisualStyleProfile gives for the id 'custom', so a change
 * here also reaches that fallback.
 */
import { negativeList } from '../prompt-text'
import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

export const SEMI_REAL_GUOFENG_PRESET_ID = 'semi-real-guofeng'
export const SEMI_REAL_GUOFENG_PRESET_NAME = '半写实国风3D'

export const SEMI_REAL_GUOFENG_SHARED_PROMPT =
  '国风半写实3D动画CG，动画电影成片级完成度，古风柔光基调。比例与结构可信，形体经过动画化概括，大形清楚，边缘温润。' +
  '材质采用柔化PBR，织物、木、石、陶与金属以低频纹理和粗糙度区分，表面干净，高光宽而柔；暖色柔光与清冷天光相互映衬，色彩淡雅含蓄。' +
  '人物、场景与道具出自同一部动画作品，概括程度、材质软硬与光色一致，不使用照片质感。时代、阶层、服装和器物均以正文为准。'

/**
 * Groups must not end in "、" or "。": negativeList puts "、" between them and one "。" at the very
 * end, and the preset tests accept no other "。" in the text.
 */
export const SEMI_REAL_GUOFENG_NEGATIVE_PROMPT = negativeList(
  '真人实拍、摄影照片、真人古装剧照、照片贴图、扫描级毛孔、二维平涂、低多边形、廉价游戏画面、塑料玩具感',
  '蜡像皮肤、油亮高光、照片式老年斑、网红古偶脸、老人与主角画风不一、满头飞丝、塑料发片',
  '橙黄硬光、高饱和艳色、暗部死黑、过度锐化、脏污噪点、影楼古装、仿古景区感、日式和风、西式魔幻、超广角畸变',
  '多余手指、肢体扭曲、衣物穿模、照搬参考图人物身份、照搬参考图服装与建筑',
  '乱码文字、字幕、logo、水印、播放按钮',
)

export const SEMI_REAL_GUOFENG_SCENE_PROMPT =
  '电影级国风半写实3D动画场景，建筑与地貌以清楚的大形和疏密有致的轮廓组织，木、石、瓦、纸与织物分区明确，表面整洁，细节集中在主表演区。' +
  '前景、中景、背景层层退远，出入口和通路可读，暖色柔光落在主体，远处融入淡淡天青。场所的形制、尺度、阶层与陈设服从正文，不擅自添加宫殿、仙山或装饰物。'

export function createSemiRealGuofengVisualStyleProfile(): VisualStyleProfile {
  // No childHeadRatio is given, so children get the default of 5.5. The camera text has to begin
  // with "16:9", which the tests check for each preset.
  return presetProfile({
    presetId: SEMI_REAL_GUOFENG_PRESET_ID,
    name: SEMI_REAL_GUOFENG_PRESET_NAME,
    renderMode: 'stylized-3d',
    sharedPrompt: SEMI_REAL_GUOFENG_SHARED_PROMPT,
    negativePrompt: SEMI_REAL_GUOFENG_NEGATIVE_PROMPT,
    scene: {
      prompt: SEMI_REAL_GUOFENG_SCENE_PROMPT,
      lighting: '温暖柔和的主光配清冷的天空补光，阴影通透，不使用橙黄色硬光。',
      palette: '天青、雾蓝灰、米灰、暖土色、炭灰和低饱和布料色。',
      atmosphere: '轻微体积光与空气透视，远景淡入薄霭，高光柔和滚降。',
      camera: '16:9横版；35mm建立镜头、50mm中景、85mm特写的镜头语义，避免超广角畸变。',
    },
    character: {
      prompt:
        '国漫半写实人物比例；主角、儿童、老人和普通配角共用同一套动画渲染体系。' +
        '年老通过轮廓、概括的皱纹、体态与灰白头发表现，不使用摄影级毛孔、老年斑或油光。',
      skin: '柔和的动画式次表面散射，干净哑光，无摄影级毛孔与油光。',
      hair: '自然成组的发束，高光宽而柔，不依赖大量单根发丝。',
      costume:
        '先符合时代、阶层与职业，再以清楚的轮廓、完整的层次、均匀的织纹、精确的收边、贴合身份的配色和适度装饰形成可辨认的设计；' +
        '所有服装干净、维护良好、剪裁合体。',
    },
    propPrompt: '国风半写实3D动画CG道具，材质的柔和度、粗糙度与低饱和色彩同人物、场景保持一致。',
  })
}
