import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { chapterWithin } from '@shared/ai/context-budget'
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  bullets,
  field,
  JSON_ONLY,
  lines,
  numbered,
  optionalBlock,
  optionalField,
  targetWordCountOf,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { AiTaskContext } from '@shared/ai/types'
import { normalizeMemo } from '@shared/ai/writing-results'
import { isRecord, recordList } from '@shared/values'
import { formatOrganizations, UNTOLD_TRUTHS_RULE } from '../prompt/cast'
import {
  formatCurrentOutlineItem,
  formatEarlierChapterSummaries,
  formatOpenPlotThreads,
  formatOutlineChapterSplit,
  formatOutlineItems,
  formatPreviousChapterHandoff,
  formatRelatedChapters,
  formatTextBehind,
  formatWorldviewEntries,
  passagesBlock,
  STORY_END_RULE,
  workflowDocumentBlocks,
} from '../prompt/story'
import { castBlocks } from './chapter-blocks'

const MEMO_SYSTEM = blocks(
  '你是小说写作的章节备忘规划师。请严格依据当前章节摘要，写出这一章的写作备忘。它是下一步写手必须执行的硬指令，不是泛泛的写作建议。',
  lines(
    '【重要约束】',
    numbered(
      '只规划当前这一章，不规划之后的任何章节。',
      '当前章节摘要是这份备忘唯一的剧情边界。',
      '分卷摘要只提供方向，本卷其他章节的事件不得写进这份备忘。',
      '如果这是第一章（没有相邻章节可供参考），就按开篇来规划：尽快立住主角、困境和追读的理由。',
      UNTOLD_TRUTHS_RULE,
      // The later stages know the chapter by its memo.
      `${STORY_END_RULE}这时 currentTask 以“故事完结：”开头，holds 留空。`,
    ),
  ),
  `${JSON_ONLY}每个字段都要具体、可执行：写“沈砚当众把假账本摔到二叔面前”，不要写“推进家族线”。`,
  block(
    '字段含义',
    bullets([
      'currentTask：本章必须完成的具体事情，一句话，以动词开头。',
      'readerExpectation：读者此刻在等什么，一句话；它决定本章怎样偿还情绪缺口。',
      'payoffs：本章必须兑现的内容，0 到 3 条，每条是一个具体的动作或揭示。',
      'holds：本章必须压住不掀的底牌，0 到 3 条。',
      'transitionFunctions：每个非冲突段落各起什么作用，1 到 3 句。',
      'decisionChecks：关键人物的选择必须经得起的检查问题，2 到 3 条。',
      'endingChanges：章尾必须已经发生的具体改变，1 到 3 条，每条属于“信息变化”“关系变化”“物理变化”“权力变化”之一。',
      'doNotDo：本章的红线，1 到 3 条，每条是针对本章的具体禁令，不写通用建议。',
      'emotionArc：本章的情绪线，写成“起点情绪→转折→终点情绪”。',
    ]),
  ),
)

/** Begins with its own blank line, so that an absent journal adds nothing. */
export function formatWritingJournals(journals: unknown): string {
  const entries = recordList(journals).map(({ title, content }) => field(textOf(title), content))
  return entries.length > 0 ? `\n\n${block('近期写作日志（参考前几章的经验）', bullets(entries))}` : ''
}

const SHOWN_TEXT_LENGTH = 6000
const DOCUMENTS_LENGTH = 6000

/** What bounds the plot of a chapter whose author has written no summary. */
function boundsWithoutSummary({ chapterSummary, chapterContent }: AiTaskContext): string {
  if (textOf(chapterSummary)) return ''
  const text = textOf(chapterContent)
  return text
    ? block('本章没有摘要，剧情以现有正文为界（它将被整章重写）', chapterWithin(text, SHOWN_TEXT_LENGTH))
    : '本章没有摘要。请从上一章的结尾、相关大纲和作者的要求推出本章要做的事，只向前推进一步，不另起新线。'
}

/** What stays the same from chapter to chapter comes first, so that a model server need not read it again. */
function memoRequest(context: AiTaskContext): string {
  return blocks(
    '请为一章写出写作备忘。先是整部作品的资料，后面是这一章。',
    lines(field('项目题材', context.projectGenre), optionalField('作品形式', context.workForm)),
    optionalBlock('项目约束（备忘不得与之冲突）', formatProjectConstraints(context.knowledgeDocuments, 'first-draft')),
    block('相关世界观', formatWorldviewEntries(context.worldviewEntries)),
    optionalBlock('相关组织', formatOrganizations(context.organizations)),
    workflowDocumentBlocks('项目流程文档（其中尚未写到的情节只作方向）', context, {
      characters: DOCUMENTS_LENGTH,
    }),
    block('未收伏笔 / 活跃剧情线', formatOpenPlotThreads(context.plotThreads)),
    lines(field('当前分卷', context.chapterVolumeTitle), field('当前分卷摘要', context.chapterVolumeSummary)),
    block('更早章节概览', formatEarlierChapterSummaries(context.earlierChapterSummaries)),
    castBlocks(context),
    block('相关大纲', formatOutlineItems(context.outlineItems)) + formatWritingJournals(context.recentWritingJournals),
    block('相邻章节参考', formatRelatedChapters(context.relatedChapters)),
    formatPreviousChapterHandoff(context.previousChapterHandoff),
    formatTextBehind(context.textBehind, '章'),
    lines(
      field('当前章节标题', context.chapterTitle),
      field('当前章节摘要', context.chapterSummary),
      field('目标字数', targetWordCountOf(context)),
    ),
    boundsWithoutSummary(context),
    block('当前绑定大纲', formatCurrentOutlineItem(context.currentOutlineItem)),
    block('同一大纲拆章情况', formatOutlineChapterSplit(context.outlineChapterSplit), '未拆分或暂无前置同纲章节'),
    passagesBlock(context),
    optionalBlock(
      '作者对本章的要求（备忘不得与之冲突，其中的禁令写进 holds 或 doNotDo）',
      textOf(context.authorWishes),
    ),
  )
}

export const chapterMemoHandler: AiTaskHandler<'chapter-memo'> = {
  name: 'chapter-memo',
  outputType: 'json',
  defaultCapabilities: ['chapters', 'outline', 'characters'],
  buildPrompt: (input) =>
    askInForm(input, { memo: normalizeMemo({}) }, { system: MEMO_SYSTEM, user: memoRequest(input.context) }),
  normalize(reply) {
    const data = extractJsonObject(reply)
    return { memo: normalizeMemo(isRecord(data.memo) ? data.memo : data) }
  },
  texts: textsUnder('memo'),
  validate: ({ memo }) => memo.currentTask !== '',
  describeValidationErrors: () => ['memo.currentTask 缺失'],
}
