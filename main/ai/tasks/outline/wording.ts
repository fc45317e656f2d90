// The words and rules in which the outline prompts of a novel and of a short drama differ.

import { isOverseasMode, isShortDrama, SCRIPT_OF_AUTHOR } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'

interface OutlineWording {
  isDrama: boolean
  work: string
  volume: string
  unit: string
  languageRule: string
  /** Continues a sentence; empty where titles are free. */
  titleFormat: string
  wordTargetRule: string
  summaryRule: string
  beatPoolRule: string
}

const CHINESE_ONLY = `所有可读字段必须使用简体中文（${SCRIPT_OF_AUTHOR}）`

const NOVEL: OutlineWording = {
  isDrama: false,
  work: '小说',
  volume: '分卷',
  unit: '章节',
  languageRule: `${CHINESE_ONLY}。`,
  titleFormat: '',
  wordTargetRule: 'wordTarget 使用“预估 xxxx字”的格式，篇幅与已有节点一致。',
  summaryRule: 'summary 用中文描述剧情推进，80 到 180 字，写清谁为了什么做了什么、遇到什么阻力、局面因此怎样改变。',
  beatPoolRule: '提供了桥段池时，把它的桥段功能写进 conflict 和 summary，转译成本项目自己的新情节。',
}

function episodeSummaryRule(length: string, shortcut: string): string {
  return `summary 是 ${length} 个中文字的高密度叙事集纲：可以直接改写成剧本的半成品蓝图，但还不是剧本。写成连续的剧情段落，可以换行，不要表格或分栏。必须包含开场地点或处境、主角的本集目标、3 到 6 个具体动作节拍、带声线的关键对白或 OS/VO、新信息、关系的拉扯或变化、资源或筹码的变化、一次反转，以及带进下一集的压力；不得缩成${shortcut}的摘要。`
}

const DOMESTIC: OutlineWording = {
  isDrama: true,
  work: '微短剧剧本',
  volume: '分集组',
  unit: '分集',
  languageRule: `${CHINESE_ONLY}。`,
  titleFormat: '；标题优先使用“第N集：标题”的格式',
  wordTargetRule: 'wordTarget 写纯数字，与已有节点一致，没有就写“1000”；不要写“约1集”。',
  summaryRule: episodeSummaryRule('600 到 900', '两三句话'),
  beatPoolRule:
    '提供了桥段池时，把它的桥段功能转译成本项目自己的连续事件链，落到具体动作、台词、筹码变化、反转铺垫和结尾承接压力上；只抽象地借一种冲突或钩子不算完成，也不得照搬任何具体桥段。',
}

const OVERSEAS: OutlineWording = {
  ...DOMESTIC,
  languageRule: `${CHINESE_ONLY}，海外模式也不得输出英文标题或英文集纲。`,
  titleFormat: '；标题必须使用“第N集：中文标题”的格式',
  wordTargetRule: 'wordTarget 写纯数字，与已有节点一致，没有就写“1000”。',
  summaryRule: `${episodeSummaryRule('450 到 700', '一两句话')}保持海外平台的快冲突、强钩子和付费节奏。`,
}

export function outlineWordingOf(context: AiTaskContext): OutlineWording {
  if (!isShortDrama(context)) return NOVEL
  return isOverseasMode(context.dramaMode) ? OVERSEAS : DOMESTIC
}
