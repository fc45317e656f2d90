import { asText, isRecord } from '@shared/values'
import { findJsonObject } from './extract-json'
import type { AiTaskHandler, PromptInput } from './handler'
import { tellsNothing } from './left-out'
import { isMereRefusal, refusalIn, refusedBy } from './refusal'
import type { CutMark } from './types'

interface Judged {
  handler: AiTaskHandler
  input: PromptInput
}

/** An extraction that was cut short is worth keeping, whatever the handler's checks say of it. */
export function isValidResult({ handler, input }: Judged, result: object): boolean {
  if (handler.isPartialExtraction?.(result)) return true
  return handler.validate(result) && handler.validateWithInput?.(result, input) !== false
}

/** What the repair pass is told. */
export function describeResultErrors({ handler, input }: Judged, result: object): string[] {
  return handler.describeValidationErrorsWithInput?.(result, input) ?? handler.describeValidationErrors?.(result) ?? []
}

const partsOf = (value: unknown) => Object.entries(typeof value === 'object' ? { ...value } : {})
const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : partsOf(value).flatMap(([, part]) => textsIn(part))

/** For a handler's `texts`: all that stands under these names, however deep. */
export const textsUnder =
  (...names: string[]) =>
  (value: unknown): string[] =>
    partsOf(value).flatMap(([name, part]) => (names.includes(name) ? textsIn : textsUnder(...names))(part))

/** Where the story is told. In a finding, 同上 speaks of the one above, and …… may be a line of dialogue. */
const STORY = ['summary', 'conflict', 'content', 'screenplay', 'draftText']

/** For a reply without a result. A repair pass would be refused, and paid for, as well. */
export function assertNotRefused(reply: string): void {
  const record = /^\s*(?:```json\s*)?\{/.test(reply) ? findJsonObject(reply) : undefined
  const said = [reply, ...Object.values(record ?? {}).map((part) => asText(part))]
  const [refusal] = said.flatMap((text) => refusalIn(text) ?? [])
  if (refusal) throw refusedBy(refusal)
}

function without(value: unknown, isGone: (text: string, name: string) => boolean, name = ''): unknown {
  if (typeof value === 'string') return isGone(value, name) ? '' : value
  if (Array.isArray(value)) return value.map((part) => without(part, isGone))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, without(part, isGone, key)]))
}

/**
 * The result as it may be stored: what the model has left out is blank, so that it counts as missing, and so is what it has
 * refused in part, which is marked. In doubt a text stays, and is marked. Fails where the model has refused all, or where
 * `reply` says so and nothing else.
 */
export function withoutRefusals<Result extends object>(
  { texts, outputType }: Pick<AiTaskHandler, 'texts' | 'outputType'>,
  given: Result,
  reply: string,
): Result & CutMark {
  if (!texts) return given
  const result = without(given, (text, name) => STORY.includes(name) && tellsNothing(text)) as Result
  const stored = texts(result).filter((text) => text.trim())
  const refused = stored.filter((text) => refusalIn(text))
  const refusal = refusalIn(refused[0] ?? '')
  if (stored.length === 0) assertNotRefused(reply)
  if (!refusal) return result
  // One of many texts may rather begin with what somebody of the story says.
  const gone = outputType === 'text' ? refused : refused.filter(isMereRefusal)
  if (gone.length === stored.length) throw refusedBy(refusal)
  return { ...(without(result, (text) => gone.includes(text)) as Result), refusal }
}
