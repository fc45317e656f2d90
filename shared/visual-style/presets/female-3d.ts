import type { VisualStyleProfile } from '../types'
import { presetProfile } from './preset-profile'

export const FEMALE_3D_PRESET_ID = 'female-3d'
export const FEMALE_3D_PRESET_NAME = '女频3D'
export const FEMALE_3D_SHARED_PROMPT = '女频3D。'
const FEMALE_3D_NEGATIVE_PROMPT = '真人实拍、摄影照片、二维平涂、低多边形、塑料玩具感、乱码文字、logo、字幕、水印。'
export const FEMALE_3D_SCENE_PROMPT = '半写实二次元3D 动漫渲染'
export const FEMALE_3D_CHARACTER_PROMPT = '恋与深空风格。'
export const FEMALE_3D_PROP_PROMPT = FEMALE_3D_SCENE_PROMPT

export function createFemale3DVisualStyleProfile(): VisualStyleProfile {
  return presetProfile({
    presetId: FEMALE_3D_PRESET_ID,
    name: FEMALE_3D_PRESET_NAME,
    renderMode: 'stylized-3d',
    sharedPrompt: FEMALE_3D_SHARED_PROMPT,
    negativePrompt: FEMALE_3D_NEGATIVE_PROMPT,
    scene: {
      prompt: FEMALE_3D_SCENE_PROMPT,
      lighting: '柔和电影光影，主体清晰，暗部可读。',
      palette: '综合色彩协调、冷暖关系清楚，避免单一高饱和主色。',
      atmosphere: '细腻通透的动画空气感，适度景深，不遮挡主体和空间关系。',
      camera: '16:9横版构图，保持自然透视和稳定空间比例。',
    },
    character: {
      prompt: FEMALE_3D_CHARACTER_PROMPT,
      skin: '细腻柔和的动画式皮肤质感，肤色自然。',
      hair: '清晰成组发束与柔和高光，发型结构完整。',
      costume: '服装设计完整、剪裁合体、材质清楚，符合角色身份与时代。',
    },
    propPrompt: FEMALE_3D_PROP_PROMPT,
  })
}

export const APOCALYPSE_ROAD_SURVIVAL_PRESET_ID = 'apocalypse-road-survival'
export const APOCALYPSE_ROAD_SURVIVAL_PRESET_NAME = '末日公路求生3D'

const APOCALYPSE_ROAD_SURVIVAL_SHARED_PROMPT =
  '半写实二次元3D 动漫渲染，动画电影成片级风格化CG，细腻造型、柔化PBR、清楚材质分区与克制高光。'

const APOCALYPSE_ROAD_SURVIVAL_SCENE_PROMPT =
  `${FEMALE_3D_SCENE_PROMPT}。整体荒凉、压抑、孤立，危机正在逼近；求生张力来自已有空间的纵深、遮挡与疏密。` +
  '按正文细化已有沥青、混凝土、金属、玻璃、橡胶和织物中适用的材质，这些只是可选项，不是必须出现的清单。' +
  '保持场所类型、时代、尺度、布局与构件；损毁、废弃、侵蚀和修补只按已确认的事实呈现，不自行添加废墟、车辆、怪物、路障、武器、散落物资或事件残留。'

/** The female-audience style with scenes of its own; characters and props stay as they are there. */
export function createApocalypseRoadSurvivalVisualStyleProfile(): VisualStyleProfile {
  const base = createFemale3DVisualStyleProfile()
  return {
    ...base,
    presetId: APOCALYPSE_ROAD_SURVIVAL_PRESET_ID,
    name: APOCALYPSE_ROAD_SURVIVAL_PRESET_NAME,
    sharedPrompt: APOCALYPSE_ROAD_SURVIVAL_SHARED_PROMPT,
    scene: {
      ...base.scene,
      prompt: APOCALYPSE_ROAD_SURVIVAL_SCENE_PROMPT,
      lighting:
        '有方向的电影光配克制的环境补光，以明暗面积和遮挡形成压迫感，保留阴影层次与可通行的路线，不把画面均匀照亮。' +
        '时间、天气、光源与方向依正文，已有的局部暖光可与环境形成对比；不强制夜景、下雨或增设灯具。',
      palette:
        '默认以低饱和的钢蓝灰、灰绿与中性褐构成清楚的大色区，已有暖光处用少量琥珀色形成冷暖张力；' +
        '正文写明的材质颜色、天气与光源色温优先，不加全局脏黄滤镜，不强套青橙调色。',
      atmosphere:
        '荒凉、压抑、寂静的孤立感与持续的危机感；细腻的动画空气透视让远方难以预料，近处轮廓和空间关系保持清楚。' +
        '白天与暖灯下同样保留求生压力，用户指定的温暖安全场所氛围优先；不自行添加雾、沙暴、烟尘或粒子。',
      camera:
        '16:9横版，透视自然，比例稳定，前景、中景、背景分明；借已有的道路、走廊或窗外视野把视线引向深处，并在近处形成压迫，室内保持实际尺度。' +
        '不改变道路走向、出入口与布局，各视角保持同一空间和材质锚点；不做超广角拉伸或运动模糊。',
    },
  }
}
