// How prompts are put together. Empty parts drop out, so a block that may be absent needs no branch.

import { scalarText } from '@shared/values'
import type { PromptInput } from './handler'
import type { AiTaskContext, PromptPair, TaskPrompt } from './types'

export type PromptPart = string | false | undefined

/** A context's value as trimmed text; a number gives its digits. */
export const textOf = (value: unknown): string => scalarText(value)

export const lines = (...parts: PromptPart[]): string => parts.filter(Boolean).join('\n')

export const blocks = (...parts: PromptPart[]): string => parts.filter(Boolean).join('\n\n')

/** Label and value on one line, also when the value is empty. */
export const field = (label: string, value: unknown, fallback = ''): string => `${label}：${textOf(value) || fallback}`

export const optionalField = (label: string, value: unknown): string => textOf(value) && field(label, value)

/** A label with its text on the next lines. */
export const block = (label: string, text: string, fallback = '暂无'): string => `${label}：\n${text || fallback}`

export const optionalBlock = (label: string, text: string): string => text && block(label, text)

export const bullets = (items: readonly string[]): string => items.map((item) => `- ${item}`).join('\n')

export function numbered(...items: PromptPart[]): string {
  return items
    .filter(Boolean)
    .map((item, index) => `${index + 1}. ${item}`)
    .join('\n')
}

export const requirements = (...items: PromptPart[]): string => block('要求', numbered(...items))

export const JSON_ONLY = '只返回一个 JSON 对象，不要使用 Markdown，也不要附加任何解释。'

export const replyFormat = (form: object): string => `返回格式：${JSON.stringify(form)}`

/** A request is in simplified characters, and so is its answer unless this is said. */
export const SCRIPT_OF_AUTHOR = '作者用繁体写作时，一律写繁体'

/** The same of names and cards that are read in a text. */
export const KEEP_SCRIPT = '名称、引文和说明都用正文的字形：正文是繁体，就一律写繁体。'

export function withPreamble({ capabilityPreamble }: PromptInput, prompt: TaskPrompt): TaskPrompt {
  const { system, user } = prompt
  return { ...prompt, system: blocks(capabilityPreamble.system, system), user: blocks(capabilityPreamble.user, user) }
}

/** A request that ends with the form of its answer. */
export const askInForm = (input: PromptInput, form: object, { system, user }: PromptPair): TaskPrompt =>
  withPreamble(input, { system, user: blocks(user, replyFormat(form)), form })

export const isShortDrama = (context: AiTaskContext): boolean => context.projectKind === 'short-drama'

export const isOverseasMode = (dramaMode: unknown): boolean => dramaMode === 'overseas'

export function targetWordCountOf(context: AiTaskContext): string {
  return textOf(context.targetWordCount) || textOf(context.chapterWordTarget)
}
