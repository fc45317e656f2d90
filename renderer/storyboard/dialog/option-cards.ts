// What the dialog says of each choice for an automatic storyboard.
import type { StoryboardOptions } from '@shared/storyboard/types'

type Value<Field extends keyof StoryboardOptions> = NonNullable<StoryboardOptions[Field]>

interface OptionRow<V> {
  value: V
  label: string
}

export const PRODUCTION_MEDIUM_OPTIONS: (OptionRow<Value<'productionMedium'>> & {
  tag: string
  description: string
})[] = [
  { value: 'auto', tag: '自动', label: '跟随剧情', description: '不限定载体，由剧情和项目画风决定。' },
  { value: 'live-action', tag: '实拍', label: '真人短剧', description: '真实光影与走位，特效克制可执行。' },
  { value: 'comic-3d', tag: '立体', label: '3D 漫剧', description: '立体场景，镜头可穿行，适合大场面。' },
  { value: 'comic-2d', tag: '平面', label: '2D 漫剧', description: '平面动画，夸张与定格都放得开。' },
]

export const ASPECT_RATIO_OPTIONS: (OptionRow<Value<'aspectRatio'>> & { tag: string })[] = [
  { value: 'auto', label: '不限', tag: '按镜头构图' },
  { value: '9:16', label: '竖屏', tag: '9:16' },
  { value: '16:9', label: '横屏', tag: '16:9' },
]

export const STYLE_OPTIONS: (OptionRow<Value<'style'>> & { tag: string })[] = [
  { value: 'native', label: '写实表演', tag: '先忍后动' },
  { value: 'q-expression', label: 'Q版表情', tag: '反应变形一两秒' },
  { value: 'abstract-performance', label: '抽象表演', tag: '用空间说情绪' },
  { value: 'manic-performance', label: '癫狂表演', tag: '极静之后发作' },
]

export const WILD_CAMERA_TIERS: (OptionRow<Value<'wildCameraLevel'>> & {
  shortTag: string
  recommended?: boolean
  /** How many of four bars are filled. */
  densityScore: number
  densityRange: string
})[] = [
  { value: 'off', label: '常规运镜', shortTag: '稳', densityScore: 0, densityRange: '推拉摇移为主' },
  {
    value: 'accent',
    label: '点缀狂野',
    shortTag: '点',
    recommended: true,
    densityScore: 1,
    densityRange: '每段翻转的一镜',
  },
  { value: 'balanced', label: '均衡狂野', shortTag: '匀', densityScore: 2, densityRange: '约三分之一镜头' },
  { value: 'full', label: '全程狂野', shortTag: '满', densityScore: 4, densityRange: '一半以上镜头' },
]

export const EMOTION_IMPACT_TIERS: (OptionRow<Value<'emotionImpactLevel'>> & { hint: string })[] = [
  { value: 'off', label: '跟随剧情', hint: '不额外加码' },
  { value: 'restrained', label: '克制强压', hint: '越痛越收，忍在细处' },
  { value: 'extreme', label: '极端冲击', hint: '核心高潮放大到画面' },
]

export const AUDIO_POLICY_OPTIONS: (OptionRow<Value<'audioPolicy'>> & {
  hint: string
  /** Heights of the five bars of its picture. */
  pulse: readonly number[]
})[] = [
  { value: 'no-bgm', label: '纯拟音无BGM', hint: '对白、动作声、环境声', pulse: [2, 2, 2, 2, 2] },
  { value: 'editor-lyric-bgm', label: '剪映配乐建议', hint: '片段无配乐，附后期卡点', pulse: [4, 7, 4, 7, 4] },
  { value: 'accent-beat', label: '重拍点缀', hint: '只在反转处落一记重拍', pulse: [2, 2, 14, 2, 2] },
  { value: 'full-bgm', label: '全程配乐', hint: '音乐贯穿，随情绪起落', pulse: [8, 12, 14, 11, 8] },
]

export const SHOT_PACING_OPTIONS: (OptionRow<Value<'shotPacing'>> & { tag: string })[] = [
  { value: 'classic', label: '经典节奏', tag: '镜头均匀' },
  { value: 'fast-cut', label: '弹性快剪', tag: '漫剧常用' },
  { value: 'acting-long-take', label: '演技长镜', tag: '真人对手戏' },
]
