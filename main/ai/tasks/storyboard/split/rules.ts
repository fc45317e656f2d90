// What the chosen options demand of an automatic storyboard, one rule a line.
import { BLOCKING_CHARACTER_COLORS, MAX_BLOCKING_FURNITURE } from '@shared/storyboard/blocking-map'
import { getStoryboardSegmentDialogueCapacity, getStoryboardShotPacingLimits } from '@shared/storyboard/pacing'
import type { StoryboardOptions } from '@shared/storyboard/types'
import type { SplitStep } from './step'

type SegmentLimits = ReturnType<typeof limitsOf>

function limitsOf({ duration, shotPacing }: StoryboardOptions) {
  const { minShotSec, maxShotSec, step, isLongTake, isFastCut } = getStoryboardShotPacingLimits(duration, shotPacing)
  return {
    ...getStoryboardSegmentDialogueCapacity(duration, shotPacing),
    duration,
    seconds: `${minShotSec}–${maxShotSec} 秒${step ? '（0.5 秒步进）' : ''}`,
    isLongTake,
    isFastCut,
  }
}

export function describeSegment(options: StoryboardOptions): string {
  const { duration, shots, seconds } = limitsOf(options)
  return `${duration} 秒、${shots} 镜，每镜 ${seconds}`
}

const NET_TIME =
  '先扣除严格排在台词前后的独占动作、表演停顿与主观画面变化，得到净表演秒数 netSeconds，台词不超过 floor(netSeconds×4.2) 字'

function speechLimits({ isFastCut }: SegmentLimits): string {
  return [
    isFastCut && '1–1.5 秒镜 ≤ 4–5 字，只放短促感叹，优先改成无声的微表情或冲击画面',
    '2 秒镜 ≤ 8 字',
    '2.5 秒镜 ≤ 10 字',
    '3 秒镜 ≤ 12–13 字',
    '3.5 秒镜 ≤ 14–15 字',
    '4 秒镜 ≤ 16–17 字',
    '任何一镜都不得超过每秒 5 字',
  ]
    .filter(Boolean)
    .join('；')
}

function repairRules(limits: SegmentLimits): string[] {
  const { duration, shots, seconds, isLongTake } = limits
  return [
    '- 只重修目标单段；视频编号与所选时长规则保持不变，不按全片段数输出。',
    isLongTake
      ? `- 【演技长镜】目标段 ${duration} 秒，须有 ${shots} 镜，每镜 ${seconds}；每镜台词按净表演时间核算：${NET_TIME}。`
      : `- 台词按自然语速落镜：${speechLimits(limits)}。起身、开门、放下物件等独占动作，以及严格排在台词前后的主观画面变化、复位或半拍静默，先扣掉 1–1.5 秒，再核算台词。`,
  ]
}

function planRules({ duration, shots, isLongTake }: SegmentLimits): string[] {
  const rules = [
    '- storyboard_options 是宿主冻结的只读制作选项；阶段1只规划，镜头数量、时长和镜头表结构由阶段2按所选技能执行。',
  ]
  if (isLongTake) {
    rules.push(
      `- 【演技长镜】阶段1按每段 ${duration} 秒、${shots} 镜规划声音与画面容量；阶段2再依实际表演，在这个范围内确定镜数。`,
    )
  }
  return rules
}

function pacingRule({ duration, shots, seconds, isLongTake, isFastCut }: SegmentLimits): string {
  if (isLongTake) {
    return `- 【演技长镜】每个视频段 ${duration} 秒、${shots} 镜，每镜 ${seconds}，时间轴连续闭合到 ${duration} 秒。每镜台词按净表演时间核算：${NET_TIME}；不得把镜头标注的时长直接当作净时间。标题与结构遵循技能。`
  }
  if (isFastCut) {
    return `- 【弹性快剪（整段直出）】每个视频段 ${duration} 秒、${shots} 镜，每镜 ${seconds}，各镜时长之和恰为 ${duration} 秒。普通对白与铺垫保持 2.5–4 秒的稳定镜头；1–1.5 秒的快切只用在微表情连锁、动作打击、蒙太奇或反转钩子上，不得把整段切成 1 秒的幻灯片。这一弹性镜数与 1–4 秒的范围优先于技能默认的固定镜数。`
  }
  return `- 每个视频段 ${duration} 秒、固定 ${shots} 镜，每镜 2–4 秒，各镜时长之和恰为 ${duration} 秒。标题、表格与写法遵循技能。`
}

function segmentCountRule({ segmentCount }: StoryboardOptions): string {
  return segmentCount === 'unlimited'
    ? '- 片段数量【无上限】：没有固定总数，没有封顶，也没有至少 5 段的下限；本集的声音与画面需要几段就写几段，一次全部交付。'
    : `- 本集拆为 ${segmentCount} 个视频段，总数固定，不得增加；容量冲突按本轮所载模式参考的办法解决。`
}

function speechRule(limits: SegmentLimits): string {
  return [
    `- 【语速防挤压】中文对白与 OS 连同换气、停顿，自然语速约每秒 3.5–4.2 字。演技长镜的单镜台词不超过 floor(netSeconds×4.2) 字；普通镜头：${speechLimits(limits)}。`,
    '独占动作、严格排在台词前后的主观特效、天色或灯光 1 秒内的骤暗与复位、半拍静默，先扣掉 1–1.5 秒；1 秒的主观变化不得与 14–25 字的台词挤在同一个 3–3.5 秒镜头里。',
    '长镜在净发声时间够用时，把一轮话完整留在一镜；其余情况下超过 14–16 字的台词由同一人在相邻镜头接着说完，后面的镜头可以切反应或动作，但不重复已经说过的字。',
    '小说模式下新加的 OS 压成 6–12 字的钩子，不得连续出现 18–22 字的解释性 OS 镜头。',
  ].join('')
}

function storyboardRules(options: StoryboardOptions, step: SplitStep, limits: SegmentLimits): string[] {
  const selfCheck =
    '- 末尾自检必须含有这两行：“- [x] 剧情重点：视频NN镜NN；状态：”与“- [x] 尾帧：视频NN镜NN；状态：”，冒号后各接一句状态短语，从所引镜头的“画面与动作”里逐字照抄；前者引剧情重点所在的镜头，后者引最后一个视频段的最后一镜。所引镜号必须真实存在；只勾选能对照当前原文与本次交付核实的条目。'
  return [
    '- 本轮制作选项以宿主冻结的 storyboard_options 为准；只执行本轮已加载的功能参考。前次生成方式与素材中的相似词语不改变本轮选择。',
    ...(step === 'batch' ? [] : [selfCheck]),
    '- 画面中的人物一律用“人物”字段里的正式名称，不写“身影”“对方”这类含混的指代。',
    pacingRule(limits),
    segmentCountRule(options),
    speechRule(limits),
  ]
}

function longSegmentRules(step: SplitStep, limits: SegmentLimits): string[] {
  const { shots, seconds, targetMinChars, targetMaxChars, hardWarnChars, heavyHardWarnChars } = limits
  return [
    ...(step === 'document'
      ? ['- 45秒整稿交付须包含逐段编号的分镜大纲，以及全部视频段之后的完整自检。大纲编号与实际视频一一对应。']
      : []),
    `- 45秒格式：每段都单独写明“总时长：45秒”，共 ${shots} 镜，每镜 ${seconds}；方案 A 的镜头时间码与镜内节点时间码各自首尾相接，整段从 0 秒连续走到 45 秒。`,
    limits.isLongTake
      ? '- 长镜先扣除独占动作、特效与停顿，再按 floor(netSeconds×4.2) 核算台词，依实际净表演时间留出余量。'
      : `- 每段台词预算：普通段 ${targetMinChars}–${targetMaxChars} 字，重情绪段 ≤ ${limits.heavyEmotionMaxChars} 字，武戏段 ≤ ${limits.wuxiMaxChars} 字；硬警戒线：普通段 ${hardWarnChars} 字，重情绪或武戏段 ${heavyHardWarnChars} 字。`,
  ]
}

const WARDROBE_RULE =
  '- 【服装基线】服装、发型与常驻配饰以当前原文和人物资产图为准；原文没有写的，该栏填“原文未指定／以角色资产图为准”。不得为了填满服装栏、连续性锁定、承接句、景别或画面与动作而猜测具体的衣物、颜色、版型、面料、花纹、鞋子、发型或配饰；允许衣袂翻飞、下摆晃动这类中性的动态；只有剧情支持时，才写淋湿、破损、染血或换装。'

export function buildStoryboardRules(options: StoryboardOptions, step: SplitStep): string[] {
  const limits = limitsOf(options)
  const own = () => {
    if (step === 'repair') return repairRules(limits)
    return step === 'plan' ? planRules(limits) : storyboardRules(options, step, limits)
  }
  return [...own(), ...(options.duration === '45' ? longSegmentRules(step, limits) : []), WARDROBE_RULE]
}

/** From these two lines the studio draws the plan of the room. */
export const BLOCKING_RULE = [
  '- 【站位坐标】每个视频段的段首字段里都要有下面两行，各占一行，写明开场时谁站在哪里；技能没有规定位置时，紧跟在“人物”一行之后。例：',
  '  站位坐标：林晚（0.30，0.45，朝右）、周叔（0.70，0.50，朝左）',
  '  家具坐标：长桌（0.40，0.40，0.60，0.55）',
  `  坐标是俯视图上的比例，左上角为 0，0，右下角为 1，1；家具写两个对角。朝向只用上、下、左、右、左上、右上、左下、右下。人名与“人物”字段一致，不带括号，最多 ${BLOCKING_CHARACTER_COLORS.length} 人；家具只写原文或场景图里有的，最多 ${MAX_BLOCKING_FURNITURE} 件，没有就写“无”。站位与各镜的走位、视线和轴线必须吻合。`,
].join('\n')
