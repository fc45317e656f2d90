// Words that say how a picture is made, not what it shows. They are removed where reference images alone set the style.

const row = (words: string) => words.split(' ')

/** No place or thing has one of these in its name. */
const COMPOUNDS = [
  '真人实拍 真人电影 真人影视 仿真人 摄影级 照片级 照片质感 超写实 半写实 影视级 电影级 电影感 电影质感',
  '3D动画 三维动画 二维动画 动画电影 动画质感 插画风 水墨风 油画风 水彩风 赛璐璐 风格化',
  '次表面散射 全局光照 光线追踪 体积光 轮廓光 胶片颗粒 胶片感 高光滚降',
  '镜头语言 超广角 浅景深 背景虚化 运动模糊 对称构图 居中构图',
  '超高清 高画质 超精细 建筑可视化',
].flatMap(row)

/** These also stand in other words (玉虚真人洞府, 摄影棚, 动漫店), and count only by themselves. */
const SHORT_TERMS = [
  '真人 实拍 摄影 写实 剧照 动漫 国漫 二次元 卡通 厚涂 平涂 画风 3D 2D CG',
  '渲染 PBR 柔光 布光 打光 调色 滤镜 HDR',
  '镜头 广角 长焦 微距 鱼眼 焦段 焦距 光圈 景深 虚化 柔焦 构图 画幅 机位 景别 特写 俯拍 仰拍 航拍',
  '高清 高分辨率 高精度 画质 4K 8K 1080P 效果图',
].flatMap(row)

const BREAK = '[\\s，。；、：,.;:()（）“”"]'
const longestFirst = (words: readonly string[]) => `(?:${[...words].sort((a, b) => b.length - a.length).join('|')})`
const ANY_TERM = longestFirst([...COMPOUNDS, ...SHORT_TERMS])

/** Global, so it is for `replace` and `match`; `test` would remember its position. */
export const VISUAL_STYLE_PATTERN = new RegExp(
  `(?<=^|${BREAK}|的)${ANY_TERM}(?:${ANY_TERM}|风格|质感|效果|画面){0,5}(?:的|(?=$|${BREAK}))|${longestFirst(COMPOUNDS)}`,
  'gi',
)
