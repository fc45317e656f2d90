// New outline nodes: one at the end of a volume, several for a volume, or the chain that follows a chapter.
import { extractJsonList, extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { field, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { AiTaskContext } from '@shared/ai/types'
import { asRecord } from '@shared/values'
import { jsonListField } from '../story/material'
import {
  areValidOutlineEntries,
  EMPTY_NODE,
  episodeOutputCap,
  isValidOutlineResult,
  MAX_NODES,
  normalizeOutline,
  normalizeOutlineEntries,
  OUTLINE_CAPABILITIES,
} from './nodes'
import { buildOutlinePrompt } from './prompt'
import { outlineWordingOf } from './wording'

const NODE_KEYS = 'title、wordTarget、conflict、summary'
const ENTRIES_KEYS = `对象必须包含 entries 数组，每一项都包含 ${NODE_KEYS}`

function volumeFacts(context: AiTaskContext): string[] {
  const { volume } = outlineWordingOf(context)
  return [field(`当前${volume}`, context.chapterVolumeTitle), field(`当前${volume}摘要`, context.chapterVolumeSummary)]
}

/** What is written goes before what was planned: somebody may have died in it. */
function chapterFacts(context: AiTaskContext, ...others: string[]): string[] {
  const { unit } = outlineWordingOf(context)
  return [
    optionalField(`当前${unit}标题`, context.chapterTitle),
    optionalField(`当前${unit}摘要`, context.chapterSummary),
    ...others,
    optionalBlock(`当前${unit}正文（已经写成，已有节点与它不一致时以它为准）`, textOf(context.chapterContent)),
  ]
}

function functionFirstRule(unit: string): string {
  return `先判断每个情节点的功能：只有完成了的主事件才单独占一个${unit}，动机揭示、情绪场和结尾钩子可以并入相邻的节点。`
}

function beatPoolRuleForAll(context: AiTaskContext, dramaExtras: string): string {
  const { isDrama, beatPoolRule } = outlineWordingOf(context)
  return `${beatPoolRule}此时每个新节点至少承载一个转译后的桥段功能${isDrama ? `，并落实${dramaExtras}` : ''}。`
}

export const outlineItemHandler: AiTaskHandler<'outline-item'> = {
  name: 'outline-item',
  outputType: 'json',
  defaultCapabilities: OUTLINE_CAPABILITIES,
  resolveMaxTokens: ({ context }) => episodeOutputCap(context, 1),
  buildPrompt(input) {
    const { context } = input
    const { work, volume, unit, titleFormat, wordTargetRule, summaryRule, beatPoolRule } = outlineWordingOf(context)
    return buildOutlinePrompt(input, {
      role: `${work}剧情大纲助手`,
      keys: `对象必须包含 ${NODE_KEYS}`,
      task: `请根据以下信息，为当前${work}项目补充 1 个新的${unit}大纲节点。`,
      facts: [
        ...volumeFacts(context),
        ...chapterFacts(context, field(`当前${unit}预估字数`, context.chapterWordTarget)),
        jsonListField('已有大纲', context.outlineTitles),
        jsonListField(`当前${volume}已有节点`, context.currentVolumeOutlineItems),
      ],
      rules: [
        `title 是新${unit}的标题，要体现与前一个节点的承接关系${titleFormat}。`,
        wordTargetRule,
        `conflict 用一句话点出新${unit}的主事件；动机揭示、情绪场和结尾钩子可以写进 summary，但不要把几个已完成的主事件记成流水账。`,
        summaryRule,
        `新节点排在当前${volume}已有节点的最后一个之后，从它的结果往后写，不重复已有节点；一个也没有时，接着当前${unit}写。`,
        `与当前${volume}的目标、已有大纲和当前${unit}的情绪保持连续。`,
        beatPoolRule,
      ],
      template: EMPTY_NODE,
    })
  },
  normalize: (reply) => normalizeOutline(extractJsonObject(reply)),
  texts: textsUnder('conflict', 'summary'),
  validate: isValidOutlineResult,
}

export const outlineBatchHandler: AiTaskHandler<'outline-batch'> = {
  name: 'outline-batch',
  outputType: 'json',
  defaultCapabilities: OUTLINE_CAPABILITIES,
  resolveMaxTokens: ({ context }) => episodeOutputCap(context, MAX_NODES),
  buildPrompt(input) {
    const { context } = input
    const { isDrama, work, volume, unit, titleFormat, wordTargetRule, summaryRule } = outlineWordingOf(context)
    return buildOutlinePrompt(input, {
      role: `${work}${volume}大纲规划助手`,
      keys: ENTRIES_KEYS,
      task: `请根据以下信息，为当前${volume}连续补充 3 到 5 个新的剧情节点。`,
      facts: [
        ...volumeFacts(context),
        field(`当前${volume}目标${isDrama ? '集数' : '字数'}`, context.chapterVolumeWordTarget),
        jsonListField(`当前${volume}已有节点`, context.currentVolumeOutlineItems),
        jsonListField('全局已有大纲标题', context.outlineTitles),
        ...chapterFacts(context),
      ],
      spansNodes: true,
      rules: [
        'entries 按剧情顺序给出 3 到 5 个新节点，从已有节点的结果往后写，不重复已有节点；作品形式注明了最后一集的，到那一集为止。',
        `每一项都必须包含 ${NODE_KEYS}${titleFormat}。`,
        wordTargetRule,
        `每个${unit}的 ${summaryRule}`,
        `节点之间节奏连续，前一个的结果就是后一个的起因。${functionFirstRule(unit)}`,
        beatPoolRuleForAll(context, '信息差和付费点'),
      ],
      template: { entries: [EMPTY_NODE] },
    })
  },
  normalize: (reply) => normalizeOutlineEntries(extractJsonList(reply, 'entries')),
  texts: textsUnder('conflict', 'summary'),
  validate: areValidOutlineEntries,
}

export const outlineChainHandler: AiTaskHandler<'outline-chain'> = {
  ...outlineBatchHandler,
  name: 'outline-chain',
  defaultCapabilities: OUTLINE_CAPABILITIES.flatMap((id) => (id === 'outline' ? [id, 'chapters'] : [id])),
  buildPrompt(input) {
    const { context } = input
    const { work, volume, unit, titleFormat, summaryRule } = outlineWordingOf(context)
    return buildOutlinePrompt(input, {
      role: `${work}剧情链规划助手`,
      keys: ENTRIES_KEYS,
      task: `请根据以下信息，规划当前${unit}之后的 2 到 4 个后续剧情节点。`,
      facts: [
        ...volumeFacts(context),
        ...chapterFacts(context, field(`当前${unit}状态`, context.chapterStatus)),
        field('当前关联大纲节点', JSON.stringify(asRecord(context.currentOutlineItem))),
        jsonListField(`当前${volume}已有节点`, context.currentVolumeOutlineItems),
      ],
      spansNodes: true,
      rules: [
        `entries 给出 2 到 4 个后续节点，严格接在当前${unit}之后${titleFormat}。`,
        `第一个节点直接承接当前${unit}结尾造成的后果。`,
        `节点之间逐级升级。${functionFirstRule(unit)}`,
        `每个节点的 ${summaryRule}`,
        beatPoolRuleForAll(context, '单集反转、付费点和关系爆点'),
      ],
      template: { entries: [EMPTY_NODE] },
    })
  },
}
