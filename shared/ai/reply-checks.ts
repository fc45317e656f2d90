import { asText, isRecord } from '@shared/values'
import { findJsonObject } from './extract-json'
import type { AiTaskHandler, PromptInput } from './handler'
import { refusalIn, refusedBy } from './refusal'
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

/** For a reply without a result. A repair pass would be refused, and paid for, as well. */
export function assertNotRefused(reply: string): void {
  const record = /^\s*(?:```json\s*)?\{/.test(reply) ? findJsonObject(reply) : undefined
  const said = [reply, ...Object.values(record ?? {}).map((part) => asText(part))]
  const [refusal] = said.flatMap((text) => refusalIn(text) ?? [])
  if (refusal) throw refusedBy(refusal)
}

function without(value: unknown, texts: readonly unknown[]): unknown {
  if (Array.isArray(value)) return value.map((part) => without(part, texts))
  if (isRecord(value))
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, without(part, texts)]))
  return texts.includes(value) ? '' : value
}

/**
 * The result as it may be stored: what the model has refused in part is blank, and marked. Fails where it has refused all,
 * or where `reply` says so and nothing else.
 */
export function withoutRefusals<Result extends object>(
  { texts }: Pick<AiTaskHandler, 'texts'>,
  result: Result,
  reply: string,
): Result & CutMark {
  if (!texts) return result
  const stored = texts(result).filter((text) => text.trim())
  const refused = stored.filter((text) => refusalIn(text))
  const refusal = refusalIn(refused[0] ?? '')
  if (stored.length === 0) assertNotRefused(reply)
  if (!refusal) return result
  if (refused.length === stored.length) throw refusedBy(refusal)
  return { ...(without(result, refused) as Result), refusal }
}
