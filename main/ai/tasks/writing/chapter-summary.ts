import type { AiTaskHandler } from '@shared/ai/handler'
import { readManuscript } from '@shared/ai/manuscript'
import {
  block,
  blocks,
  field,
  isOverseasMode,
  isShortDrama,
  lines,
  requirements,
  SCRIPT_OF_AUTHOR,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { buildShortDramaOutlineDialogueContext } from '../outline/drama-rules'
import { dramaSkillBlock } from '../prompt/references'
import { TEXT_REPLY } from '../text-reply'

const NOVEL = {
  unit: '章节',
  work: '小说章节',
  product: '结构化摘要',
  dimensions: '核心事件、信息增量、状态变化、留存悬念',
}
const DRAMA = {
  unit: '分集',
  work: '微短剧剧本',
  product: '完整分集集纲',
  dimensions: '本集事件、信息增量、状态变化、结尾承接',
}

const NOVEL_RULES = [
  '每个维度 1 到 2 句，合计 80 到 150 字；写出人名和结果，不作评价。',
  '直接以“核心事件：”开头，不要加“摘要：”前缀。',
  '只输出摘要正文，不要解释。',
]

function dramaRules({ dramaMode }: AiTaskContext): string[] {
  const overseas = isOverseasMode(dramaMode)
  return [
    `写成一篇可以直接回填到分集集纲的连续叙事，${overseas ? '450 到 700' : '600 到 900'} 个中文字，把四个维度融在叙述里，不要拆成表格或短条目。`,
    `不要加“摘要：”前缀，也不要压缩成${overseas ? '一两句' : '两三句'}短句。`,
    `只输出${overseas ? '简体中文的' : ''}集纲正文，不要解释。`,
    overseas
      ? '突出能延续到后续分集的事件闭环，以及付费驱动或带进下一集的压力，保留海外平台的快冲突和强钩子；不要写成小说式的心理总结。'
      : '突出能延续到后续分集的事件闭环，以及付费点或带进下一集的压力；不要写成小说式的心理总结。',
    `剧本里的关键对白、OS 或 VO 压缩进集纲时，要${overseas ? '' : '保持角色自己的声线，'}保留它的信息、情绪、攻击性或关系动作，不能变成谁说都一样的剧情陈述。`,
  ]
}

export const chapterSummarizeHandler: AiTaskHandler<'chapter-summarize'> = {
  ...TEXT_REPLY,
  name: 'chapter-summarize',
  normalize: (reply) => ({ content: readManuscript(reply).replace(/^(?:摘要|集纲)[：:]\s*/, '') }),
  defaultCapabilities: ['chapters'],
  buildPrompt(input) {
    const { context } = input
    const isDrama = isShortDrama(context)
    const { unit, work, product, dimensions } = isDrama ? DRAMA : NOVEL
    return withPreamble(input, {
      system: `你是${work}摘要助手。请按给定的四个维度写出纯文本摘要，只记正文里确实发生的事。始终使用简体中文（${SCRIPT_OF_AUTHOR}），海外模式也不得使用英文；不要使用 Markdown 或 JSON，不要附加解释。`,
      user: blocks(
        `请为下面的${unit}写出${product}。`,
        lines(field(`${unit}标题`, context.chapterTitle), block(`${unit}正文`, textOf(context.chapterContent), '')),
        isDrama && buildShortDramaOutlineDialogueContext(context),
        dramaSkillBlock(input),
        requirements(`内容依次覆盖四个维度：${dimensions}。`, ...(isDrama ? dramaRules(context) : NOVEL_RULES)),
      ),
    })
  },
}
