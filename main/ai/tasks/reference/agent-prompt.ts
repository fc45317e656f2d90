// What the agents that take reference works apart are all told. Their work is the documents that they save.
import type { PromptInput } from '@shared/ai/handler'
import { block, textOf } from '@shared/ai/prompt-layout'
import { TEXT_REPLY } from '../text-reply'

export const DOCUMENT_AGENT = { ...TEXT_REPLY, defaultCapabilities: ['project-skills'] } as const

/** A kind of document and what it has to say. */
export type Outputs = readonly (readonly [sourceType: string, content: string])[]

export const listOutputs = (outputs: Outputs): string =>
  outputs.map(([sourceType, content]) => `- \`${sourceType}\`：${content}`).join('\n')

export function markdownTable(head: readonly string[], rows: readonly (readonly string[])[]): string {
  return [head, head.map(() => '---'), ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n')
}

export const sourceBlock = (label: string, { context }: PromptInput): string =>
  block(label, textOf(context.sourceText), '（未提供原文文本，请说明无法拆解。）')
