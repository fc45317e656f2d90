import type { AiTaskContext } from '@shared/ai/types'
import type { TextResult } from '@shared/ai/writing-results'
import { scalarText } from '@shared/values'

const WHOLE_FENCE = /^```[\w-]*[ \t]*\r?\n((?:(?!```)[\s\S])*)```$/

/** The reply as it stands, without a code fence that wraps all of it. */
export function normalizeAssistantText(reply: string): TextResult {
  const text = reply.trim()
  return { content: (WHOLE_FENCE.exec(text)?.[1] ?? text).trim() }
}

/** The members that every plain-text handler shares. The repair pass would answer JSON, so they have none. */
export const TEXT_REPLY = {
  outputType: 'text',
  repairOnValidationFailure: false,
  normalize: normalizeAssistantText,
  validate: ({ content }: TextResult) => content !== '',
} as const

const headingKey = (line: string) => line.replace(/[\s#*：:《》【】]/g, '')

/** A chapter's text. Its title stands above the editor already, so a reply that repeats it loses that line. */
export const CHAPTER_REPLY = {
  ...TEXT_REPLY,
  normalize(reply: string, { context }: { context: AiTaskContext }): TextResult {
    const { content } = normalizeAssistantText(reply)
    const [firstLine = ''] = content.split('\n', 1)
    const title = headingKey(scalarText(context.chapterTitle))
    return { content: title && headingKey(firstLine) === title ? content.slice(firstLine.length).trim() : content }
  },
} as const
