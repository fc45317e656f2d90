import { findJsonObject } from '@shared/ai/extract-json'
import type { UnknownRecord } from '@shared/values'
import { normalizeAssistantText } from '../text-reply'

export interface ScreenplayReply {
  /** The reply without its JSON. */
  markdown: string
  json?: UnknownRecord
}

/** A block that the output limit has cut has no closing fence. */
const JSON_BLOCK = /```json\b([\s\S]*?)(?:```|$)/gi

/** JSON is looked for only where it is announced: the brackets of a "[音效]" must not cost a screenplay its text. */
export function splitScreenplayReply(reply: string): ScreenplayReply {
  const text = normalizeAssistantText(reply).content
  const whole = text.startsWith('{') ? findJsonObject(text) : undefined
  if (whole) return { markdown: '', json: whole }
  const closing = [...text.matchAll(JSON_BLOCK)].at(-1)
  const json = closing && findJsonObject(closing[1] ?? '')
  if (!closing || !json) return { markdown: text }
  const around = [text.slice(0, closing.index), text.slice(closing.index + closing[0].length)]
  return {
    markdown: around
      .map((part) => part.trim())
      .join('\n\n')
      .trim(),
    json,
  }
}
