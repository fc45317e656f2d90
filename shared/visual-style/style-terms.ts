/**
 * Words that say how a picture is made, not what it shows. They are removed where reference images alone set the
 * style. Words that also name things in a scene (电影 in 电影院, 油画, 海报) stand only in compounds.
 */
export const VISUAL_STYLE_TERMS: readonly string[] = [
  '真人实拍 真人电影 真人影视 仿真人 真人 实拍 摄影级 摄影 照片级 照片质感 超写实 半写实 写实 影视级 电影级 电影感 电影质感 剧照',
  '3D动画 三维动画 二维动画 动画电影 动画质感 动漫 国漫 二次元 卡通 插画风 水墨风 油画风 水彩风 赛璐璐 厚涂 平涂 风格化 画风 3D 2D CG',
  '渲染 PBR 次表面散射 全局光照 光线追踪 体积光 轮廓光 柔光 布光 打光 调色 滤镜 胶片颗粒 胶片感 高光滚降 HDR',
  '镜头语言 镜头 超广角 广角 长焦 微距 鱼眼 焦段 焦距 光圈 浅景深 景深 背景虚化 虚化 柔焦 运动模糊',
  '对称构图 居中构图 构图 画幅 机位 景别 特写 俯拍 仰拍 航拍',
  '超高清 高清 高分辨率 高精度 高画质 画质 超精细 4K 8K 1080P 样板间 效果图 建筑可视化',
].flatMap((row) => row.split(' '))

/** Global, so it is for `replace` and `match`; `test` would remember its position. */
export const VISUAL_STYLE_PATTERN = new RegExp(
  [...VISUAL_STYLE_TERMS].sort((a, b) => b.length - a.length).join('|'),
  'gi',
)
