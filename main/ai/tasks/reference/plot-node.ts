// One range of a reference work, told as nothing but its plot.

import { extractJsonObject } from '@shared/ai/extract-json'
import { unusableAnswer } from '@shared/ai/fate'
import type { AiTaskHandler } from '@shared/ai/handler'
import { tellsNothing } from '@shared/ai/left-out'
import { block, blocks, field, JSON_ONLY, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import {
  formatPlotGranularityTitle,
  PLOT_GROUP_SIZES,
  PLOT_NODE_LENGTHS,
  type PlotGranularity,
} from '@shared/reference-library/plot-nodes'
import { trimmedList } from '@shared/values'
import { normalizeAssistantText } from '../text-reply'

const TASK = 'reference-plot-deconstruct'

const ROLE = lines(
  '你是资深网文拆书编辑，这一次只做“拆情节”：从给定的章节或分集范围里提炼剧情是怎样推进的。不分析文笔、人物塑造、主题，也不评价设定的好坏。',
  `先分清主次：找到这一段里真正改变局面的事，其余的经过只在它引出或挡住这件事时才写。${JSON_ONLY}`,
)

/** What a node of this size must tell. */
const CONTENT: Record<PlotGranularity, (unit: string) => string> = {
  single: (unit) =>
    `依次交代：本${unit}的核心事件由谁为了什么发动，冲突怎样变化、卡在哪里，结果使谁的处境变好或变坏，以及留给下一${unit}的钩子是哪一个没有解决的问题（全书到此完结的没有，写结局）。`,
  ten: (unit) =>
    `依次交代：这一段的阶段目标，一环引出下一环的冲突链，局面翻转的关键转折，阶段结果使谁得到或失去了什么，以及下一阶段从哪里接手。按因果串起来写，不要逐${unit}报流水账。`,
}

const SHORTEST_PROSE = 100

/** There is but one text to read. A reply that is nothing else says what was asked, and no book should stop at it. */
function readNodeText(reply: string): unknown {
  const { content } = normalizeAssistantText(reply)
  const isProse = (text: unknown) => typeof text === 'string' && text.length >= SHORTEST_PROSE
  if (!content.includes('{') && isProse(content)) return content
  const record = extractJsonObject(reply)
  return record.nodeText ?? Object.values(record).find(isProse)
}

const FORM = { nodeText: '' }

export const plotNodeHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'json',
  maxSkills: 0,
  defaultCapabilities: ['project-skills'],
  buildPrompt(input) {
    const { context } = input
    const isTen = context.plotGranularity === 'ten' || Number(context.plotGroupSize) === PLOT_GROUP_SIZES.ten
    const granularity = isTen ? 'ten' : 'single'
    const unit = textOf(context.unitLabel) || '章'
    return withPreamble(input, {
      system: ROLE,
      user: blocks(
        '请把下面的小说或剧本片段整理成一个“情节节点”。',
        lines(
          field('参考作品', context.sourceTitle, '未命名参考作品'),
          field('节点范围', context.nodeLabel, '未指定'),
          field('拆解粒度', formatPlotGranularityTitle(granularity, unit)),
          field('章节/分集标题', trimmedList(context.chapterTitles).join('、')),
        ),
        block(
          '拆情节要求',
          numbered(
            `写成一段完整连贯的情节，${PLOT_NODE_LENGTHS[granularity]} 字。${CONTENT[granularity](unit)}`,
            '只写情节推进本身。不分点，不写读后感，不分析文笔、人物、主题或设定。',
            '严格依据原文，不补写、不猜测；原文没有交代清楚的地方写“原文未明确”。原文太短、撑不到要求的字数时，说清为止，不凑字数。',
            '用自己的话概括，不照抄原文的连续句子，不引用台词。',
          ),
        ),
        block('小说/剧本片段', textOf(context.sourceText), '（未提供正文。）'),
        `返回 JSON 格式：${JSON.stringify(FORM)}`,
      ),
      form: FORM,
    })
  },
  normalize(reply) {
    const nodeText = readNodeText(reply)
    if (typeof nodeText !== 'string') throw unusableAnswer('没有情节节点')
    return { nodeText: tellsNothing(nodeText) ? '' : nodeText.trim() }
  },
  texts: textsUnder('nodeText'),
  // The page names the range that has come back empty.
  validate: () => true,
}
