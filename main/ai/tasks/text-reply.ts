import type { TextResult } from '@shared/ai/writing-results'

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
