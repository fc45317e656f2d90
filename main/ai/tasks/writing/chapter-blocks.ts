// The blocks of a chapter's prompts: its memo, earlier endings, and the story around it.

import { block, blocks, field, lines, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { toldSummary } from '@shared/chapters/outline-summary'
import { asRecord, isRecord, recordList, scalarTextList } from '@shared/values'
import {
  formatCharacterRelationships,
  formatCharacters,
  formatOrganizationMemberships,
  formatOrganizations,
} from '../prompt/cast'
import {
  formatAdaptation,
  formatEarlierChapterSummaries,
  formatInspirationEntries,
  formatOpenPlotThreads,
  formatOutlineItems,
  formatRelatedChapters,
  formatWorldviewEntries,
  passagesBlock,
  workflowDocumentBlocks,
} from '../prompt/story'

export function memoList(label: string, items: unknown): string {
  return block(label, lines(...scalarTextList(items).map((item) => `  - ${item}`)), '  - 无')
}

export function formatChapterMemo(memo: unknown): string {
  if (!isRecord(memo)) return ''
  return lines(
    '== 本章写作备忘（硬契约，每条都必须在正文里有可定位的兑现） ==',
    field('当前任务', memo.currentTask, '未指定'),
    field('读者此刻在等什么', memo.readerExpectation, '未指定'),
    field('情绪轨迹', memo.emotionArc, '未指定'),
    memoList('该兑现的', memo.payoffs),
    memoList('暂不掀的（必须压住的底牌）', memo.holds),
    field('日常/过渡承担', memo.transitionFunctions, '未指定'),
    memoList('关键抉择三连问（每个关键决定都要过这些问题）', memo.decisionChecks),
    memoList('章尾必须发生的改变（信息/关系/物理/权力）', memo.endingChanges),
    memoList('本章红线（不要做）', memo.doNotDo),
  )
}

export function formatRecentEndingsTrail(trail: unknown): string {
  const endings = recordList(trail)
    .filter(({ chapterTitle, endingLine }) => textOf(chapterTitle) && textOf(endingLine))
    .map(({ chapterTitle, endingLine }) => `- 《${textOf(chapterTitle)}》: ${textOf(endingLine)}`)
  if (endings.length === 0) return ''
  return lines(
    '== 更早章节的结尾末句（仅供参考收尾形式，不要承接这些） ==',
    '（本章不要用与它们相同的方式收尾，例如接连动作定格、接连揭晓或接连静收。）',
    ...endings,
  )
}

export function projectLines(context: AiTaskContext, volume: string): string {
  return lines(
    field('项目标题', context.projectTitle),
    field('项目题材', context.projectGenre),
    optionalField('作品形式', context.workForm),
    optionalField(`当前${volume}`, context.chapterVolumeTitle),
    optionalField(`当前${volume}摘要`, context.chapterVolumeSummary),
  )
}

/** What holds for the whole work. */
export function settingBlocks(context: AiTaskContext): string {
  const { organizations, organizationMemberships, characters } = context
  return blocks(
    workflowDocumentBlocks('项目流程文档（其中尚未写到的情节只作方向）', context),
    optionalBlock('相关世界观', formatWorldviewEntries(context.worldviewEntries)),
    optionalBlock('相关组织', formatOrganizations(organizations)),
    optionalBlock('成员归属', formatOrganizationMemberships(organizationMemberships, organizations, characters)),
  )
}

export function castBlocks(context: AiTaskContext): string {
  const { characters, characterRelationships } = context
  return blocks(
    block('相关角色', formatCharacters(characters)),
    block('角色关系', formatCharacterRelationships(characterRelationships, characters)),
    formatAdaptation(context),
  )
}

/** An episode's outline runs to 900 characters, and the prompt has places of their own for the nearest ones. */
function untoldOutlineItems({ outlineItems, relatedChapters, nextEpisodeBoundary }: AiTaskContext) {
  const told = [...recordList(relatedChapters), asRecord(nextEpisodeBoundary)].map(({ summary }) => textOf(summary))
  return recordList(outlineItems).map((item) =>
    item.isCurrent === true || (textOf(item.summary) && told.includes(textOf(item.summary)))
      ? { ...item, summary: '（内容已另外给出）' }
      : item,
  )
}

/** What has happened so far, and what is planned around this chapter or episode. */
export function storyBlocks(context: AiTaskContext, unit: '章节' | '分集'): string {
  const opener = asRecord(context.novelOpenerSummary)
  const isListed = recordList(context.earlierChapterSummaries).some(({ title }) => title === opener.title)
  return blocks(
    optionalBlock('未收伏笔 / 活跃剧情线', formatOpenPlotThreads(context.plotThreads)),
    !isListed && textOf(opener.summary) && field(`开篇《${textOf(opener.title)}》摘要`, toldSummary(opener)),
    optionalBlock(`更早的${unit}概览`, formatEarlierChapterSummaries(context.earlierChapterSummaries)),
    optionalBlock(`相邻${unit}参考`, formatRelatedChapters(context.relatedChapters, unit)),
    optionalBlock(
      '相关大纲（当前节点之后的内容只作方向，不得提前写入）',
      formatOutlineItems(untoldOutlineItems(context)),
    ),
    optionalBlock('可用灵感（合用才用）', formatInspirationEntries(context.inspirationEntries)),
  )
}

/** What was found for the work at hand, and changes with it. */
export function recordedBlocks(context: AiTaskContext, unit: '章节' | '分集'): string {
  return blocks(
    optionalBlock(
      '当前世界状态（由 AI 从前文读出，不得与之矛盾；作者的资料、大纲或前文原文另有说法时，以它们为准，资料里后来才有的变化除外）',
      textOf(context.storyStateBlock),
    ),
    passagesBlock(context),
    textOf(context.semanticSegmentsBlock) &&
      lines(
        textOf(context.semanticSegmentsBlock),
        `（其中排在当前${unit}之后的片段只用来对齐：那里的事还没有发生，那里揭晓的真相现在谁也不能说破。）`,
      ),
  )
}
