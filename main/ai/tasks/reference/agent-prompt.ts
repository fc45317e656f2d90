// What the agents that take reference works apart have in common.
import type { PromptInput } from '@shared/ai/handler'
import { block, textOf } from '@shared/ai/prompt-layout'
import { TEXT_REPLY } from '../text-reply'

export const DOCUMENT_AGENT = { ...TEXT_REPLY, texts: undefined, defaultCapabilities: ['project-skills'] } as const

/** Prompts that lend from a work mostly show a document's summary alone. */
export const SUMMARY_RULE =
  'summary 是以后写作时最先进入提示词的一段：用 200 字以内写最要紧的做法本身，不写“本文分析了……”这样的简介。'

/** A run ends after so many rounds of tool calls, whatever is still missing. */
export const ROUNDS_RULE = '工具最多来回十几轮：先保存必须的文档，再做可选的；几份都已写好时，可以在同一轮里一起保存。'

export function markdownTable(head: readonly string[], rows: readonly (readonly string[])[]): string {
  return [head, head.map(() => '---'), ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n')
}

export const sourceBlock = (label: string, { context }: PromptInput): string =>
  block(label, textOf(context.sourceText), '（未提供原文文本，请说明无法拆解。）')
