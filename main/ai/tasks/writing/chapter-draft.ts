import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  block,
  blocks,
  field,
  lines,
  optionalBlock,
  optionalField,
  requirements,
  targetWordCountOf,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import { ASK_FOR_MARKED_TEXT } from '@shared/ai/text-marks'
import type { AiTaskContext } from '@shared/ai/types'
import { parseChapterWordTarget } from '@shared/outline/word-targets'
import { resolveWritingStyleInstruction, retrievedKnowledgeBlock } from '../prompt/references'
import {
  formatCurrentOutlineItem,
  formatOutlineChapterSplit,
  formatPreviousChapterHandoff,
  formatTextBehind,
} from '../prompt/story'
import { CHAPTER_REPLY } from '../text-reply'
import {
  castBlocks,
  formatChapterMemo,
  formatRecentEndingsTrail,
  projectLines,
  recordedBlocks,
  settingBlocks,
  storyBlocks,
} from './chapter-blocks'
import {
  CONTINUITY_RULES,
  CRAFT_PRINCIPLES,
  ENDING_RULES,
  FAILURE_MODES,
  MOTIVE_CHECKS,
  NATURAL_PROSE_RULES,
} from './prose-craft'

const FIRST_DRAFT_SYSTEM = blocks(
  '你是一位常年连载的中文网络小说作者，现在要一次写完一整章。你写的正文会原样放进这一章：不写章节标题，不用 Markdown，不加分隔线，不作任何说明或自评。',
  lines(
    '【资料的优先级】',
    '项目硬约束 > 作者的要求 > 本章摘要与绑定大纲 > 前文已经发生的事实 > 本章写作备忘 > 写作风格 > 参考资料。',
    '资料是给你看的，不是给读者看的：设定只在人物用到它的那一刻露面，“本章”“伏笔”“备忘”“大纲”这类写作用语不得进入正文。',
  ),
  CONTINUITY_RULES,
  CRAFT_PRINCIPLES,
  MOTIVE_CHECKS,
  ENDING_RULES,
  NATURAL_PROSE_RULES,
  FAILURE_MODES,
)

// The usual cap holds a chapter of about 3000 characters, and would cut every longer one short.
const USUAL_TARGET = 3000
const TOKENS_PER_CHARACTER = 1.4
const MAX_TOKENS = 16_000

export function outputCapFor(target: number, usual = USUAL_TARGET): number | undefined {
  return target > usual ? Math.min(MAX_TOKENS, Math.round(target * TOKENS_PER_CHARACTER)) : undefined
}

const targetOf = (context: AiTaskContext) => parseChapterWordTarget(targetWordCountOf(context))

function chapterBlocks(context: AiTaskContext): string {
  return blocks(
    lines(
      field('当前章节标题', context.chapterTitle),
      field('当前章节摘要', context.chapterSummary, '暂无'),
      field('目标字数', targetOf(context)),
    ),
    optionalBlock('当前绑定大纲', formatCurrentOutlineItem(context.currentOutlineItem)),
    optionalBlock('同一大纲拆章情况', formatOutlineChapterSplit(context.outlineChapterSplit, '章')),
    optionalBlock(
      '本章现有正文（将被整章替换；与大纲冲突之处不要沿用，其余的事实和好句子可以沿用，不要接着它续写）',
      textOf(context.chapterContent),
    ),
    formatChapterMemo(context.chapterMemo),
    formatRecentEndingsTrail(context.recentEndingsTrail),
    formatPreviousChapterHandoff(context.previousChapterHandoff),
    formatTextBehind(context.textBehind, '章'),
  )
}

function draftRequirements(context: AiTaskContext): string {
  return requirements(
    `写出有头有尾的一整章，约 ${targetOf(context)} 字，上下不超过 20%。篇幅花在冲突和兑现上，过场一笔带过；不要写成梗概，也不要为凑字数复述。`,
    '只写本章摘要和绑定大纲范围内的事，后续章节的事件一件也不要提前。',
    '前 100 字内出现具体的动作、对白、反差或悬而未决的事，不从天气、醒来或背景介绍写起。',
    '备忘里该兑现的每一条，都要落成读者能指出来的动作、物件或对白；暂不掀的底牌连内心独白里也不能说破。',
    '一个场景只跟随一个人的视角；人称与前文一致，除非作者的要求或写作风格另有规定。对白要听得出是谁在说，各有目的，不借人物之口讲解设定。',
    '按手机阅读的习惯分段，段落短，换人说话就换段；转场用一句话交代，不用“---”或“#”。',
    '主文风参考只学句式、对白和节奏；桥段池参考只借冲突功能、反转铺垫和钩子的组织方式，不得照搬人物、设定、台词和具体事件。',
    resolveWritingStyleInstruction(context),
  )
}

export const chapterFirstDraftHandler: AiTaskHandler<'chapter-first-draft'> = {
  ...CHAPTER_REPLY,
  name: 'chapter-first-draft',
  defaultCapabilities: [
    'chapters',
    'outline',
    'worldview',
    'characters',
    'relations',
    'writing-style',
    'project-skills',
  ],
  resolveMaxTokens: ({ context }) => outputCapFor(targetOf(context)),
  // From the lasting to the immediate: what the chapter starts from stands last. The runner adds the skills.
  buildPrompt(input) {
    const { context } = input
    return withPreamble(input, {
      system: FIRST_DRAFT_SYSTEM,
      user: blocks(
        '请根据以下资料，写出当前章节的完整初稿。',
        projectLines(context, '分卷'),
        block('项目约束', formatProjectConstraints(context.knowledgeDocuments, 'first-draft')),
        settingBlocks(context),
        optionalBlock('主文风参考', textOf(context.referenceStyleContext)),
        storyBlocks(context, '章节'),
        castBlocks(context),
        recordedBlocks(context, '章节'),
        retrievedKnowledgeBlock(input),
        optionalBlock('桥段池参考', textOf(context.referenceBeatPoolContext)),
        chapterBlocks(context),
        optionalField('作者的要求', context.userPrompt),
        draftRequirements(context),
        `现在写这一章：${ASK_FOR_MARKED_TEXT}`,
      ),
    })
  },
}
