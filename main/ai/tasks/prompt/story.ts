// Outline, neighbouring chapters and story material, as every prompt shows them.

import { notesWithin, noteWithin } from '@shared/ai/context-budget'
import { block, blocks, bullets, field, lines, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { toldSummary } from '@shared/chapters/outline-summary'
import { rankOfPlan, stateHint, TALK_HINT } from '@shared/knowledge/binding'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, finiteNumber, groupBy, isRecord, recordList, scalarTextList } from '@shared/values'
import { diffArrays } from 'diff'
import { formatTags } from './cast'

export function formatInspirationEntries(entries: unknown): string {
  return recordList(entries)
    .slice(0, 6)
    .map(({ type, title, content, tags }) => {
      const labels = formatTags(tags)
      return `${textOf(type)} / ${textOf(title)}：${textOf(content)}${labels && `（标签：${labels}）`}`
    })
    .join('\n')
}

/** Authors merge the 黑衣人 into the one who wears the mask, and the story must not tell who that is from its beginning. */
export const mergedSelfNote = ({ forbiddenCharacters }: AiTaskContext) =>
  scalarTextList(forbiddenCharacters).some((text) => text.includes('（已合并至')) &&
  '已合并的两人若在原书里本是同一个人（化名、伪装、幼年），他仍按剧情以那个身份出现，该瞒着的真名照样瞒着。'

/** What an adaptation has settled for all its episodes. */
export function formatAdaptation(context: AiTaskContext): string {
  const { adaptationToneProfile, forbiddenCharacters } = context
  return lines(
    isRecord(adaptationToneProfile) && field('全书基调', JSON.stringify(adaptationToneProfile)),
    optionalField('禁止重新出现的角色', scalarTextList(forbiddenCharacters).join('、')),
    mergedSelfNote(context),
  )
}

export function formatWorldviewEntries(entries: unknown): string {
  return lines(...recordList(entries).map(({ title, content }) => field(textOf(title), content, '（还没有写）')))
}

export function formatOpenPlotThreads(threads: unknown): string {
  const open = recordList(threads).filter(({ status }) => (status ?? 'open') === 'open')
  return lines(...open.map(({ title, description }) => field(textOf(title), description)))
}

function rankOfPapers({ workflowDocuments, plotThreads, chapterVolumeSummary }: AiTaskContext): string {
  const documents = recordList(workflowDocuments)
  if (documents.length + recordList(plotThreads).length === 0 && !textOf(chapterVolumeSummary)) return ''
  return rankOfPlan([...new Set(documents.flatMap(({ since }) => scalarTextList(since)))])
}

interface DocumentLayout {
  /** What they have in all: a long one takes the room of those that are short, or not written. */
  characters?: number
  /** Stands where nothing is laid down. Without it, the label goes too. */
  none?: string
}

/**
 * What the author has laid down, under its label, and apart from it how the story stood when it was written. In front,
 * how far it holds.
 */
export function workflowDocumentBlocks(
  label: string,
  context: AiTaskContext,
  { characters = 18_000, none = '' }: DocumentLayout = {},
): string {
  const shown = recordList(context.workflowDocuments)
    .slice(0, 8)
    .map(({ key, title, content, when }) => ({
      title: textOf(title) || textOf(key) || '流程文档',
      content: textOf(content),
      when: textOf(when),
    }))
    .filter((document) => document.content && !isPlaceholderWorkflowDocument(document))
  const byTime = groupBy(notesWithin(shown, characters), ({ when }) => when)
  const textsOf = (when: string) =>
    blocks(...(byTime.get(when) ?? []).map(({ title, content }) => lines(`【${title}】`, content)))
  const settled = textsOf('') || none
  const times = [...byTime.keys()].filter(Boolean)
  return blocks(
    rankOfPapers(context),
    optionalBlock(label, settled),
    ...times.map((when) => block('故事进展', lines(stateHint(when), textsOf(when)))),
  )
}

const SHOWN_ITEMS = 6

/** Stands with whatever asks for a script in Chinese. */
export const OTHER_LANGUAGE_RULE = '作者要求别的语言，或者剧本已经用别的语言或繁体写成时，剧本照那样写。'

/** Most authors plan a few chapters ahead, so the last item of an outline is an end only where somebody says so. */
const WHERE_IT_ENDS =
  '故事在这里讲完时（作品形式注明这是最后一章或最后一集，大纲、摘要、备忘或作者写明是整个故事的结局或尾声，或者短篇的大纲在这里收束；后文只是还没有规划的不算）'

/** Stands with whatever asks a text or a plan to lead on to the next one. */
export const STORY_END_RULE = `${WHERE_IT_ENDS}，不留钩子和悬念，也不为下文铺路：了结主线，兑现许下的，停在结局上。作者要开放式结局或留续集的，照他的写。`

/** The same for whoever judges. */
export const STORY_END_CHECK = `${WHERE_IT_ENDS}，没有钩子不是问题；主线没有了结，或者作者没有要求却另开悬念，才是问题。`

/** Those around the current item. */
export function formatOutlineItems(items: unknown): string {
  const all = recordList(items)
  const current = all.findIndex(({ isCurrent }) => isCurrent === true)
  const start = Math.max(0, Math.min(current - SHOWN_ITEMS / 2, all.length - SHOWN_ITEMS))
  return all
    .slice(start, start + SHOWN_ITEMS)
    .map(({ isCurrent, title, conflict, summary }) => {
      const mark = isCurrent === true ? '【当前】' : ''
      const clash = textOf(conflict) && ` / 冲突：${textOf(conflict)}`
      return `${mark}${textOf(title)}${clash}：${textOf(summary)}`
    })
    .join('\n')
}

export function formatCurrentOutlineItem(item: unknown): string {
  const { title, summary, conflict, wordTarget } = asRecord(item)
  if (![title, summary, conflict].some(textOf)) return ''
  return lines(
    optionalField('标题', title),
    optionalField('大纲预估', wordTarget),
    optionalField('核心冲突', conflict),
    optionalField('剧情边界', summary),
  )
}

export function formatOutlineChapterSplit(split: unknown, unit = '段'): string {
  if (!isRecord(split)) return ''
  const total = Math.max(1, finiteNumber(split.totalParts) ?? 1)
  const part = finiteNumber(split.currentPart) ?? 1
  const header = lines(
    `当前是同一大纲下的第 ${part} / ${total} ${unit}。`,
    part < total && `大纲的剧情由这几${unit}分着写：后面的同纲${unit}要写或已经写成的，本${unit}不写。`,
  )
  const earlier = recordList(split.previousParts).map((part, index) =>
    lines(
      field(`同纲前置${unit}${index + 1}`, part.title),
      field('摘要', toldSummary(part), '暂无摘要'),
      field('正文预览', part.preview, '暂无'),
    ),
  )
  if (earlier.length === 0) return lines(header, `前面还没有同纲${unit}；本${unit}从该大纲节点的起点展开。`)
  return lines(
    header,
    `本${unit}必须承接下列同纲前置${unit}，已经写过的事件不要重复，只展开该大纲余下的部分。`,
    blocks(...earlier),
  )
}

/** Whoever writes ahead has planned what happens until then. Where nothing is planned, a number may only be skipped. */
export function formatMissingChapters(missing: unknown, unit: '章' | '集'): string {
  if (!isRecord(missing)) return ''
  const { first, last } = missing
  const between = `第${first === last ? first : `${first}-${last}`}${unit}`
  return `这与本${unit}之间的${between}还没有写：大纲里${between}的事都已经发生，本${unit}从那以后的处境写起；大纲没有写到它们时，才从这段结尾接起。`
}

export function formatPreviousChapterHandoff(handoff: unknown): string {
  const { title, endingText, missing } = asRecord(handoff)
  if (!textOf(endingText)) return ''
  if (missing)
    return lines(
      '== 前文已经写到的地方 ==',
      `《${textOf(title)}》结尾原文：`,
      textOf(endingText),
      formatMissingChapters(missing, '章'),
    )
  return blocks(
    lines(
      '== 上一章结尾（本章必须从这里自然接续；按大纲另讲一个故事、换线或换视角的章节除外） ==',
      `上一章《${textOf(title)}》结尾原文：`,
      textOf(endingText),
    ),
    lines(
      '接续要求：',
      bullets([
        '本章开头在时间、地点、在场人物和情绪上自然接住这段结尾。',
        '如果切换场景、时间或地点，必须在正文里交代清楚；没有铺垫的人和事不能凭空出现。',
        '结尾悬着的动作、对话或紧张局面，要在开头得到回应或推进。',
        '本章按大纲另讲一个故事，或换到另一条线、另一个视角时，不接这一幕：开头写明是谁、何时、何地，悬着的事留给它自己的那条线。',
      ]),
    ),
  )
}

/** Who writes between two chapters leads on to the later one, unless its author is just changing the plot. */
export function formatTextBehind(behind: unknown, unit: '章' | '集'): string {
  const { title, openingText } = asRecord(behind)
  if (!textOf(openingText)) return ''
  return lines(
    `== 下一${unit}已经写成（本${unit}的大纲和作者的要求与它不一致时，以大纲和要求为准） ==`,
    `《${textOf(title)}》开头原文：`,
    textOf(openingText),
    `那里当作已经发生的事，到本${unit}结尾必须已经成立；那里才发生或才揭晓的事留给它，本${unit}不得提前写。`,
  )
}

/** Where the text tells of whom the request is about. Its author may be just changing that. */
export const passagesBlock = (context: AiTaskContext): string =>
  optionalBlock(
    '正文里已经写到的（以此为准，不得与之矛盾；作者在表单或要求里写明改掉的，照他的）',
    textOf(context.passagesBlock),
  )

export function formatRelatedChapters(chapters: unknown, unit = '内容'): string {
  return recordList(chapters)
    .slice(0, 4)
    .map((chapter, index) =>
      lines(
        field(`关联${unit}${index + 1}`, chapter.title),
        field('摘要', toldSummary(chapter)),
        field('正文预览', chapter.preview),
      ),
    )
    .join('\n\n')
}

/** By their titles alone: with a prologue in front, the first of the list is not 第1章. */
export function formatEarlierChapterSummaries(chapters: unknown): string {
  return recordList(chapters)
    .map(({ title, preview, ...told }) => {
      const ends = textOf(preview) && `（还没有摘要，这是正文的首尾）${textOf(preview)}`
      return lines(field('标题', title), field('  摘要', toldSummary(told) || ends, '暂无摘要'))
    })
    .join('\n\n')
}

export function formatAuditIssues(issues: unknown): string {
  return recordList(issues)
    .map(({ severity, category, ref, hint }) => {
      const advice = textOf(hint) && `（建议：${textOf(hint)}）`
      return `[${textOf(severity)}] ${textOf(category)}：${textOf(ref)}${advice}`
    })
    .join('\n')
}

const SAID_ELSEWHERE = '注明了章节的话是在那里说的，其中的“本章”“这一集”“这段”也都指那里。'

function formatSaidEdits(edits: unknown): string {
  const told = recordList(edits).map(({ old, text }) =>
    textOf(old) ? `把“${textOf(old)}”改成“${textOf(text)}”` : `写入“${textOf(text)}”`,
  )
  return told.length > 0 ? `（这次提交的修改：${told.join('；')}。采纳了才在正文里。）` : ''
}

/** The paragraphs as they would get into the text now, whenever they were asked for. */
export function formatWaitingEdits(edits: unknown): string {
  const paragraphsOf = (body: unknown) => getPlainTextFromEditorContent(body).split('\n')
  const changes = recordList(edits).flatMap((edit) =>
    diffArrays(paragraphsOf(edit.oldContent), paragraphsOf(edit.newContent)).filter(({ added }) => added),
  )
  return noteWithin(changes.map(({ value }) => value.join('\n')).join('\n\n'), 8000)
}

export function formatRecentMessages(messages: unknown): string {
  const said = recordList(messages)
  const told = said.map(({ role, content, saidIn, edits }) => {
    const place = textOf(saidIn) && `（在《${textOf(saidIn)}》里）`
    return field((role === 'user' ? '作者' : '助理') + place, lines(textOf(content), formatSaidEdits(edits)))
  })
  const hint = TALK_HINT + (said.some(({ saidIn }) => textOf(saidIn)) ? SAID_ELSEWHERE : '')
  return lines(told.length > 0 && hint, ...told)
}
