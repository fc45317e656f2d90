import { findJsonObject, findWholeRecord } from '@shared/ai/extract-json'
import { trimmedList, type UnknownRecord } from '@shared/values'
import { normalizeAssistantText } from '../text-reply'

export interface ScreenplayReply {
  /** The reply without its JSON. */
  markdown: string
  json?: UnknownRecord
}

/** A block that the output limit has cut has no closing fence. */
const JSON_BLOCK = /```(?:json\b|\s*(?=\{\s*"))([\s\S]*?)(?:```|$)/gi
/** Some models leave the fence out. */
const BARE_JSON = /^\{\s*"[^"\n]+"\s*:/m
const MEMBERS = [
  ...['profile', 'projectBrief', 'outline', 'draftText', 'revisedText', 'reportMarkdown'],
  ...['specialty', 'dimensions', 'reviewers', 'findings', 'synthesisMarkdown'],
]
/** Another record stands on a screen of the story. */
const isAnswer = (record: UnknownRecord) => MEMBERS.some((name) => name in record)

const joined = (...parts: string[]) => trimmedList(parts).join('\n\n')

/** JSON is looked for only where it is announced: the brackets of a "[音效]" must not cost a screenplay its text. */
export function splitScreenplayReply(reply: string): ScreenplayReply {
  const text = normalizeAssistantText(reply).content
  const whole = text.startsWith('{') ? findJsonObject(text) : undefined
  if (whole) return { markdown: '', json: whole }
  const closing = [...text.matchAll(JSON_BLOCK)].at(-1)
  if (closing) {
    const json = findJsonObject(closing[1] ?? '')
    const after = text.slice(closing.index + closing[0].length)
    const isMeant = json && (/^```json/i.test(closing[0]) || isAnswer(json))
    return isMeant ? { markdown: joined(text.slice(0, closing.index), after), json } : { markdown: text }
  }
  const start = text.search(BARE_JSON)
  const record = start < 0 ? undefined : findWholeRecord(text.slice(start))
  return record && isAnswer(record.data)
    ? { markdown: joined(text.slice(0, start), record.rest), json: record.data }
    : { markdown: text }
}
