// What each call of an automatic storyboard has to deliver, in the words of the director who asks for it.
import { bullets } from '@shared/ai/prompt-layout'
import { EMOTION_IMPACT_ROUTE, STORYBOARD_MODULES } from '@shared/storyboard/catalog'
import { buildAuthorizedModuleCatalogForPlan } from '@shared/storyboard/focused-catalog'
import { FOCUSED_BATCH_RULES_MARKER } from '@shared/storyboard/focused-prompt'
import { getStoryboardSegmentDialogueCapacity } from '@shared/storyboard/pacing'
import { twoDigits } from '@shared/storyboard/segments'
import type { StoryboardFocusedBatchScope, StoryboardOptions, StoryboardRouteId } from '@shared/storyboard/types'
import { describeSegment } from './rules'

const PLAN_EXAMPLE = {
  segments: [
    {
      video: 1,
      title: '雨夜讨债',
      focus: '林晚把欠条拍在桌上，周叔第一次不敢看她',
      sourceCue: '本段在原文中的起句',
      beatBoundary: '周叔松口之前收住，把答应的一刻留给下一段',
      modules: [],
      useWuxi: false,
      dialogueIds: ['D01', 'D02'],
      estimatedDialogueChars: 15,
    },
  ],
}
const LEDGER_EXAMPLE = [
  { id: 'D01', speaker: '林晚', text: '三年了，该还了。' },
  { id: 'D02', speaker: '周叔', text: '这字是你爸替我签的。' },
]

function segmentCount({ segmentCount: count }: StoryboardOptions): string {
  return count === 'unlimited'
    ? 'segments 的数量不设上限也不凑数：先按剧情动作和台词容量切段，需要几段就列几段。'
    : `segments 恰好 ${count} 段，不增不减；把剧情重量匀到每一段，不要把结局挤进最后十秒。`
}

function segmentBudget({ duration, shotPacing }: StoryboardOptions): string {
  const { targetMinChars, targetMaxChars, heavyEmotionMaxChars, wuxiMaxChars } = getStoryboardSegmentDialogueCapacity(
    duration,
    shotPacing,
  )
  return `每段 ${duration} 秒：普通段规划 ${targetMinChars}–${targetMaxChars} 字台词，重情绪段不超过 ${heavyEmotionMaxChars} 字，武戏段不超过 ${wuxiMaxChars} 字，其余时间留给动作、反应和沉默。`
}

function ledgerRule({ sourceMode, dialogueMode }: StoryboardOptions): string {
  if (sourceMode !== 'screenplay') {
    return 'dialogueLedger 列出成片里真正要说出口的每一句（对白与 OS），从 D01 起按出现顺序编号，能用原文的话就用原文。'
  }
  return dialogueMode === 'verbatim'
    ? 'dialogueLedger 省略不写：宿主已有 screenplay_dialogue_lock。dialogueIds 只用其中的编号，每一条都要分到某一段，不漏、不重、不倒序。'
    : 'dialogueLedger 沿用 screenplay_dialogue_reference 的编号，text 写删改后的台词；删掉的句子不列入，也不要重排编号。'
}

/** The first stage: the director decides what each segment is about, before any shot is written. */
export function planInstructions(options: StoryboardOptions): string {
  const needsLedger = options.sourceMode !== 'screenplay' || options.dialogueMode === 'adapted'
  const example = needsLedger ? { ...PLAN_EXAMPLE, dialogueLedger: LEDGER_EXAMPLE } : PLAN_EXAMPLE
  return [
    '## 逐段规划',
    bullets([
      '先通读全集，找出观众必须记住的一个画面和必须追看下一集的一个悬念（全剧到本集讲完的没有），再决定每段停在哪里。每一段都要有自己的目标、阻力和一次变化；没有变化的段落并入前后段。',
      segmentCount(options),
      segmentBudget(options),
      '切段优先落在动作完成、态度翻转或信息落地的一刻，不在一句话、一个动作的中间。上一段的尾帧必须能直接接到下一段的首帧。',
      '逐段写清 focus（这一段让观众看见什么变化）、sourceCue（原文起句，逐字摘录）和 beatBoundary（收在哪里，什么留给下一段）。',
      'dialogueIds 是本段要说的台词编号，按 D01 的格式，整集只升不降，一条台词只属于一段；没有台词写 []。estimatedDialogueChars 是这些台词的总字数。',
      ledgerRule(options),
      '先写技能要求的文档头部、视觉与连续性锁定、分镜大纲等规划章节，最后另起一行输出唯一一个控制块。控制块内是一行合法 JSON，不含注释，也不出现“-->”。格式如下，内容按本集填写：',
    ]),
    '',
    `<!-- VQ_STORYBOARD_PLAN_JSON\n${JSON.stringify(example)}\n-->`,
    '',
    '## 可用的表现模块',
    buildAuthorizedModuleCatalogForPlan(options),
  ].join('\n')
}

function moduleLabel(id: StoryboardRouteId): string {
  return id === EMOTION_IMPACT_ROUTE
    ? '极致情绪爆发'
    : (STORYBOARD_MODULES.find((module) => module.id === id)?.label ?? id)
}

/** Ends the system text of a batch. Nothing that a model or the author wrote may stand in it. */
export function batchScopeRules(scope: StoryboardFocusedBatchScope): string {
  const { batchIndex, totalBatches, videoNumbers, isFinalBatch, modules, useWuxi } = scope
  const videos = videoNumbers.map(twoDigits)
  return [
    FOCUSED_BATCH_RULES_MARKER,
    '',
    bullets([
      `这是第 ${batchIndex}/${totalBatches} 批。只输出视频 ${videos.join('、')}，依次以“## 视频编号 ${videos[0]}”这样的二级标题开头，编号不多、不少、不跳。本条优先于前文关于总段数和整稿交付的要求。`,
      '每段都从头写完整：段首字段、全部镜头、承接句。batch_scope 给出本段的焦点、台词与收束点，照它落镜；storyboard_plan 的锁定内容只遵守，不复述，不改写。',
      '给出 previous_segment_tail 时，第一镜从那里的人物位置、朝向、手中物件和光线接起；不得重演已经完成的动作，也不得重说已经说过的台词。',
      `本批启用的表现模块：${modules.map(moduleLabel).join('、') || '无'}；武戏增强：${useWuxi ? '启用' : '不启用'}。没有列出的模块一律不用。`,
      isFinalBatch
        ? '这是最后一批：全部视频段之后写一节“## 自检”，格式照技能的规定。所引镜号取自本批，只勾选能在本批镜头里指出来的条目。'
        : '这不是最后一批：写完最后一镜和承接句就停，不写自检、总结或下一批预告。',
    ]),
  ].join('\n')
}

/** Without options the segment keeps the layout that it has. */
export function repairInstructions(video: number, options?: StoryboardOptions): string {
  const number = twoDigits(video)
  return [
    '## 单段重修',
    bullets([
      options ? `本段仍为 ${describeSegment(options)}，时间码首尾相接。` : '镜数与时长照现稿不变。',
      `只输出视频 ${number} 的完整新稿，以“## 视频编号 ${number}”开头，写完承接句就停；不带其他视频段、自检、修改说明或前后对照。`,
      'target_segment 是现稿。逐条解决 segment_issues，并落实 user_request；没有问题的镜头、台词和构图尽量保留原样，不要借机整段改写。',
      '首镜从 previous_segment_tail 接起，尾镜能接到 next_segment_head：人物位置、朝向、手中物件、光线和情绪都不断。',
      '剧情事实、台词原意与发声人以 episode_source 为准；修正不得引入原文没有的人物、物件或结果。',
      '给出 fixed_states 时，那是整份分镜按改动前的原文锁定的状态：在段首字段里写一行“固定状态：”，只列本段此刻仍然成立的（天色、伤痕、手中物件等）。',
    ]),
  ].join('\n')
}
