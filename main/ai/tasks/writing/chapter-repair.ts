import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, field, lines, numbered, optionalBlock, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { ASK_FOR_MARKED_TEXT } from '@shared/ai/text-marks'
import type { AiTaskContext } from '@shared/ai/types'
import { countTextCharacters } from '@shared/transfer/imported-text'
import { asRecord, scalarTextList } from '@shared/values'
import { formerNameNotes } from '../prompt/cast'
import { authorWishesBlock, enabledSkillsBlock, retrievedKnowledgeBlock } from '../prompt/references'
import { formatAuditIssues, passagesBlock } from '../prompt/story'
import { CHAPTER_REPLY } from '../text-reply'
import { memoList } from './chapter-blocks'
import { ENDING_RULES, NATURAL_PROSE_RULES } from './prose-craft'

const WHOLE_TEXT_ONLY = lines(
  '【输出】',
  '你写的正文会整章替换原文。请从第一句到最后一句输出修复后的完整正文，没有改动的段落也照抄，不得用“其余不变”之类的话省略。不写标题，不用 Markdown，不附诊断、修改清单或任何说明。',
)

export const AUDIT_REPAIR_SYSTEM = blocks(
  '你是小说的修稿编辑。质量审计已经列出了这一章的问题，请用最小的必要改动把它们全部修好。',
  lines(
    '【修复原则】',
    numbered(
      '先修 critical，再修 warning 和 hint，一条也不能漏。',
      '只改问题所在的句段和必要的衔接；没有被点名的情节、对白和措辞保持原样。',
      '没有兑现的内容，补成读者能指出来的动作、物件或对白，放在因果上最顺的位置，不用旁白一句带过。',
      '泄露的底牌和触碰的红线要删干净，后文依赖它们的句子一并理顺。',
      '字数不足就把关键场面写透，字数超出就删重复和过场；不新增支线、人物或设定。',
      '保持原有的人称、视角、文风和人物口吻，让读者看不出哪里动过。',
    ),
  ),
  ENDING_RULES,
  NATURAL_PROSE_RULES,
  WHOLE_TEXT_ONLY,
)

export const CHAPTER_REPAIR_SYSTEM = blocks(
  '你是小说的修稿编辑。请先通读这一章、找出病根，再动手修复；诊断只用来指导修改，不要写出来。',
  lines(
    '【诊断与修复】',
    numbered(
      '作者反馈了问题时，先解决作者指出的问题。',
      '依次检查：是否偏离章节摘要，因果和设定有没有漏洞，人物动机是否成立，节奏是否拖沓或跳跃，对白是否千人一面，开头和结尾是否抓人，语言是否机械。',
      '先修根因，再修字句：动机不成立就补铺垫，场面没有压力就加阻力，不靠堆形容词遮掩。',
      '保留核心事件、人物关系和结局，不新增支线或设定，篇幅与原文大致相当。',
      '写得好的段落原样保留，保持原有的人称、视角和文风。',
    ),
  ),
  ENDING_RULES,
  NATURAL_PROSE_RULES,
  WHOLE_TEXT_ONLY,
)

function lengthLine({ targetWordCount, chapterContent }: AiTaskContext): string {
  const target = textOf(targetWordCount)
  return target && `目标字数：${target}（程序统计的现有字数是 ${countTextCharacters(textOf(chapterContent))}）`
}

/** The repaired text is audited no more, so nothing may come out in it that the chapter was to keep back. */
function auditBlocks(context: AiTaskContext, issues: string): string {
  const holds = scalarTextList(asRecord(context.chapterMemo).holds)
  return blocks(
    lines('== 质量审计发现的问题（必须全部修复） ==', issues),
    Boolean(context.chapterMemo) && lines('== 本章写作备忘（修复时参考） ==', textOf(context.chapterMemoText)),
    holds.length > 0 && memoList('暂不掀的底牌（改动后的文字也不得说破）', holds),
    lengthLine(context),
    optionalBlock('项目约束（修复时不得违背）', textOf(context.projectConstraints)),
    passagesBlock(context),
    authorWishesBlock(context),
  )
}

export const chapterRepairHandler: AiTaskHandler<'chapter-repair'> = {
  ...CHAPTER_REPLY,
  // The page keeps the text that was to be repaired.
  texts: undefined,
  name: 'chapter-repair',
  defaultCapabilities: ['chapters', 'writing-style', 'project-skills'],
  buildPrompt(input) {
    const { context } = input
    const issues = formatAuditIssues(context.auditIssues)
    return withPreamble(input, {
      system: issues ? AUDIT_REPAIR_SYSTEM : CHAPTER_REPAIR_SYSTEM,
      user: blocks(
        `请对以下章节进行${issues ? '针对性修复' : '诊断并修复'}。`,
        lines(
          field('项目标题', context.projectTitle),
          field('项目题材', context.projectGenre),
          field('当前风格', context.writingStyleLabel, '未指定'),
          field('风格要求', context.writingStylePrompt, '暂无'),
          field('当前章节标题', context.chapterTitle),
          field('当前章节摘要', context.chapterSummary),
          formerNameNotes(lines(textOf(context.chapterSummary), textOf(context.passagesBlock)), context.characters),
          block('当前章节正文', textOf(context.chapterContent), ''),
        ),
        issues ? auditBlocks(context, issues) : field('用户反馈的问题', context.userPrompt, '请自动诊断'),
        retrievedKnowledgeBlock(input),
        enabledSkillsBlock(input),
        `现在输出修复后的完整正文：${ASK_FOR_MARKED_TEXT}`,
      ),
    })
  },
}
