// Lines that the author wrote into an episode's outline. The script has to keep them.

import { numbered, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { isScriptFieldLabel } from '@shared/screenplay/speaker'
import { asRecord, recordList, uniqueBy } from '@shared/values'

export interface LockedOutlineDialogue {
  source: string
  text: string
}

export const MAX_LOCKED_DIALOGUES = 12

const QUOTE_PAIRS = ['“”', '「」', '『』', '""', "''"]
// Takes every quoted stretch, so that the closing mark of a very short or long one does not open the next. Other marks
// may stand within a pair; without its pair, a mark is closed by any.
const QUOTED_STRETCH = /“[^“”\r\n]*”|「[^「」\r\n]*」|『[^『』\r\n]*』|"[^"\r\n]*"|[“「『"][^“”「」『』"\r\n]*[”」』"]/g
const DIALOGUE_LINE = /^\s*([^：:]{1,18}?)(?:（[^）]{1,24}）)?(?:OS|VO)?[：:]\s*(\S.*)$/
const FIELD_LABEL =
  /(?:标题|冲突|人物|角色|场景|地点|时间|摘要|集纲|大纲|梗概|概要|简介|剧情|描述|内容|情节|事件|目标|钩子|悬念|伏笔|反转|转折|爽点|看点|卡点|付费点|预告|开场|开头|结尾|承接|节奏|节拍|状态|情绪|关系|变化|增量|字数|备注|说明|道具|字幕|主题|背景|边界|预估|结果)\d*$/
/** Scenes and acts are no speakers either. */
const NUMBERED_UNIT = /^第.{1,6}[集章场幕]|^\d+(?:\s*[-—–]\s*\d+|$)|^△/

export function stripOuterDialogueQuotes(text: string): string {
  const trimmed = text.trim()
  const isQuoted = QUOTE_PAIRS.some((pair) => trimmed.startsWith(pair.charAt(0)) && trimmed.endsWith(pair.charAt(1)))
  return isQuoted ? trimmed.slice(1, -1).trim() : trimmed
}

const normalizeForCompare = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase()

/** A field of the outline, or the start of a narrating sentence, rather than a speaker. */
function looksLikeNonDialogueLabel(label: string): boolean {
  const name = label.replace(/^[\s#*【-]+|[\s*】]+$/g, '')
  return FIELD_LABEL.test(name) || isScriptFieldLabel(name) || NUMBERED_UNIT.test(name) || /[，。；！？]/.test(name)
}

function spokenTextOf(line: string): string {
  const [, label = '', spoken = ''] = DIALOGUE_LINE.exec(line) ?? []
  if (looksLikeNonDialogueLabel(label)) return ''
  // In 林晚：“还钱。”她转身就走 the narration after the quotation is no part of the line.
  const [first] = spoken.match(QUOTED_STRETCH) ?? []
  return first && first.length > 2 && spoken.startsWith(first) ? first : spoken
}

function firstDistinct(found: LockedOutlineDialogue[]): LockedOutlineDialogue[] {
  const spoken = found.filter(({ text }) => normalizeForCompare(text))
  return uniqueBy(spoken, ({ text }) => normalizeForCompare(text)).slice(0, MAX_LOCKED_DIALOGUES)
}

export function extractLockedOutlineDialogues(outline: string, source = '分集集纲'): LockedOutlineDialogue[] {
  const quoted = [...outline.matchAll(QUOTED_STRETCH)]
    .map(([stretch]) => stretch.slice(1, -1))
    .filter(({ length }) => length >= 2 && length <= 140)
  const spoken = outline.split(/\r?\n/).map(spokenTextOf)
  return firstDistinct([...quoted, ...spoken].map((text) => ({ source, text: stripOuterDialogueQuotes(text) })))
}

export function collectLockedOutlineDialogues(context: AiTaskContext): LockedOutlineDialogue[] {
  const from = (outline: unknown, source: string) => extractLockedOutlineDialogues(textOf(outline), source)
  const bound = asRecord(context.currentOutlineItem)
  return firstDistinct([
    ...from(context.chapterSummary, '当前分集集纲'),
    ...from(bound.summary, '当前绑定分集大纲'),
    ...from(bound.conflict, '当前绑定分集大纲/核心冲突'),
    ...recordList(context.outlineItems)
      .filter(({ isCurrent }) => isCurrent === true)
      .flatMap(({ summary, conflict }) => [summary, conflict])
      .flatMap((outline) => from(outline, '相关分集大纲/当前项')),
  ])
}

export function formatLockedOutlineDialogues(dialogues: readonly LockedOutlineDialogue[]): string {
  return numbered(...dialogues.map(({ source, text }) => `【${source}】${text}`))
}
