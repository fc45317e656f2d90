// Suggestions for the form of an outline item or a volume. The author picks from them field by field.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { field } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { AiTaskContext } from '@shared/ai/types'
import { asRecord } from '@shared/values'
import { jsonListField } from '../story/material'
import { EMPTY_NODE, OUTLINE_CAPABILITIES, readNodeField } from './nodes'
import { buildOutlinePrompt, type OutlineRequest } from './prompt'
import { outlineWordingOf } from './wording'

const KEEP_INTENT =
  '表单里已有的内容是作者的意图：保留其中的人物、事件和结局，只把含糊的地方写具体；空着的字段依据上下文补全；已经写得好的字段原样返回。'

const isVolume = (context: AiTaskContext) => context.mode === 'volume'
const formField = (context: AiTaskContext) => field('当前表单', JSON.stringify(asRecord(context.currentForm)))

function itemRequest(context: AiTaskContext): OutlineRequest {
  const { work, volume, unit, titleFormat, wordTargetRule, summaryRule, beatPoolRule } = outlineWordingOf(context)
  return {
    role: `${work}大纲编辑`,
    keys: '对象必须包含 title、wordTarget、conflict、summary',
    task: `请补充或优化作者正在编辑的这个${unit}大纲节点。`,
    facts: [
      field(`当前${volume}`, context.volumeTitle),
      field(`当前${volume}摘要`, context.volumeSummary),
      jsonListField(`当前${volume}已有节点`, context.currentVolumeOutlineItems),
      jsonListField('全局已有大纲标题', context.outlineTitles),
      formField(context),
    ],
    rules: [
      KEEP_INTENT,
      `title 点出本${unit}最有看头的事，原有的序号不要改${titleFormat}。`,
      `表单已填写 wordTarget 时沿用原值，否则 ${wordTargetRule}`,
      'conflict 用一句话写清谁要什么、被谁挡住、输了会失去什么。',
      summaryRule,
      '接住前一个节点的结果，为后一个节点留出起因；不重复、也不提前写掉其他节点的主事件。',
      beatPoolRule,
    ],
    template: EMPTY_NODE,
  }
}

function volumeRequest(context: AiTaskContext): OutlineRequest {
  const { isDrama, work, volume, beatPoolRule } = outlineWordingOf(context)
  return {
    role: `${work}${volume}规划编辑`,
    keys: '对象必须包含 title、wordTarget、summary',
    task: `请补充或优化作者正在编辑的这个${volume}规划。`,
    facts: [jsonListField(`已有${volume}`, context.volumeTitles), formField(context)],
    spansNodes: true,
    rules: [
      KEEP_INTENT,
      `title 概括这一阶段的核心较量，原有的序号不要改，也不要与其他${volume}重名。`,
      `表单已填写 wordTarget 时沿用原值，否则写成${isDrama ? '“10集”这样的集数' : '“目标 5万字”这样的总字数'}。`,
      `summary 用 150 到 300 字写清本${volume}的起点处境、阶段目标、主要对手、两三次升级、高潮的兑现，以及留给下一${volume}的${isDrama ? '付费点和承接压力' : '悬念'}。`,
      beatPoolRule.replace('conflict 和 ', ''),
    ],
    template: { title: '', wordTarget: '', summary: '' },
  }
}

export const outlineEnhanceHandler: AiTaskHandler<'outline-enhance'> = {
  name: 'outline-enhance',
  outputType: 'json',
  defaultCapabilities: OUTLINE_CAPABILITIES,
  buildPrompt: (input) =>
    buildOutlinePrompt(input, isVolume(input.context) ? volumeRequest(input.context) : itemRequest(input.context)),
  // Without default texts: one would be offered in place of what the author wrote.
  normalize(reply, { context }) {
    const form = extractJsonObject(reply)
    return {
      title: readNodeField(form, 'title'),
      wordTarget: readNodeField(form, 'wordTarget'),
      ...(isVolume(context) ? {} : { conflict: readNodeField(form, 'conflict') }),
      summary: readNodeField(form, 'summary'),
    }
  },
  texts: textsUnder('conflict', 'summary'),
  validate: ({ title, conflict, summary }) => Boolean(title || conflict || summary),
  describeValidationErrors: () => ['title 缺失', 'summary 缺失'],
}
