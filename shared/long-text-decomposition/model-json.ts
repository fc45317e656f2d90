// Reading a model's JSON. Marks are mended, but nothing is cut: half a card would pass for a whole one.
import { findWholeRecord } from '../ai/extract-json'
import { asRecord, isOneOf, isRecord, parseJson as tryParse } from '../values'
import { ContentValidationError } from './content-errors'

// The document begins with a written line, or endless blank ones would be tried as its beginning one by one.
const FENCED = /^```(?:json)?\s*\n(?=[^\S\n]*\S)([\s\S]*)\n```$/i
const BINDING_KEYS = ['evidenceBindings', 'excludedEntities']

export const INVALID_JSON = 'INVALID_JSON'

/** The reply must be one document, at most in a code fence. A parsed value passes. */
export function parseJson(reply: unknown): unknown {
  if (typeof reply !== 'string') return reply
  const text = reply.trim()
  const document = FENCED.exec(text)?.[1] ?? text
  const value = tryParse(document) ?? (document.startsWith('{') ? soleRecord(document, /\S/) : undefined)
  if (value !== undefined) return value
  throw new ContentValidationError(INVALID_JSON, '模型未返回完整 JSON；保留原响应并局部重试，不猜补正文。')
}

/** Nothing when the text goes on behind the record in a way that makes it doubtful. */
function soleRecord(text: string, doubt: RegExp): unknown {
  const found = findWholeRecord(text)
  return found && !doubt.test(found.rest) ? found.data : undefined
}

/** A model that forgets to close `output` has put its bindings inside it, and is one brace short. */
function closedEnvelope(text: string): unknown {
  const value = tryParse(`${text}}`)
  try {
    const envelope = normalizeIntegrationEnvelope(value)
    return envelope !== value && Array.isArray(asRecord(envelope).evidenceBindings) ? envelope : undefined
  } catch {
    return undefined
  }
}

/** Tolerates prose around one object. A parsed value passes. */
export function parseLongTextModelJson(reply: unknown, { allowIntegrationEnvelopeClosure = false } = {}): unknown {
  if (typeof reply !== 'string') return reply
  const text = reply.trim()
  const whole = tryParse(text)
  if (whole !== undefined) return whole
  const start = text.indexOf('{')
  if (start < 0) throw new ContentValidationError(INVALID_JSON, '模型未返回完整 JSON 对象')
  const mayClose = allowIntegrationEnvelopeClosure && start === 0
  const value = soleRecord(text, /[{}]/) ?? (mayClose ? closedEnvelope(text) : undefined)
  if (value !== undefined) return value
  throw new ContentValidationError(INVALID_JSON, '模型 JSON 对象不完整或有语法错误；不能猜修、截取半张卡')
}

/** Moves the bindings of an asset topic out of `output`. */
export function normalizeIntegrationEnvelope(value: unknown): unknown {
  if (!isRecord(value) || value.type !== 'integration' || !isRecord(value.output)) return value
  if (!isOneOf(value.topic, ['characters', 'scenes', 'props'])) return value
  const members = Object.entries(value.output)
  const misplaced = members.filter(([key]) => BINDING_KEYS.includes(key))
  if (!misplaced.length) return value
  for (const [key, list] of misplaced) {
    if (key in value || !Array.isArray(list)) {
      const message = '整合绑定位置重复或不是完整数组，不能猜测采用哪份'
      throw new ContentValidationError('AMBIGUOUS_INTEGRATION_ENVELOPE', message, [key])
    }
  }
  const output = Object.fromEntries(members.filter(([key]) => !BINDING_KEYS.includes(key)))
  return { ...value, output, ...Object.fromEntries(misplaced) }
}
